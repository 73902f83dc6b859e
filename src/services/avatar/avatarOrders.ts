import type { AccountLibrary } from '@/session/AccountLibrary'
import { OpenOrder } from '@/session/OpenOrder'
import { speechOrder } from '@/session/pendingSpeech'
import { orderKey, taskIdOf } from '@/session/SentOrders'
import { isFilledText } from '@/session/valueChecks'
import type { AvatarSpeechSubmission, AvatarSubmission } from './avatarRecords'

/** The paid speech of an avatar. Its record stays until the sound is in the library. */
export const avatarSpeechOrder = (library: AccountLibrary) =>
  new OpenOrder<AvatarSpeechSubmission>(library, {
    draftKey: () => 'avatar-audio',
    isWhole: (speech, owner) =>
      speech.owner === owner &&
      Number.isInteger(speech.credits) &&
      isFilledText(speech.requestId) &&
      isFilledText(speech.input?.text),
    idOf: (speech) => speech.requestId,
    paid: ({ input, credits }) => speechOrder(library, input, credits),
  })

/** The paid video of an avatar. The service can't be asked for it, but makes one task of a key however often it comes. */
export const avatarVideoOrder = (library: AccountLibrary) =>
  new OpenOrder<AvatarSubmission>(library, {
    draftKey: () => 'avatar',
    isWhole: (video, owner) =>
      video.owner === owner &&
      [video.imageAssetId, video.audioAssetId, video.maxAuthorizedCredits].every(Number.isInteger) &&
      isFilledText(video.idempotencyKey),
    idOf: (video) => video.idempotencyKey,
    paid(video) {
      const { imageAssetId, audioAssetId, aspectRatio, prompt } = video
      return {
        key: orderKey('avatar', imageAssetId, audioAssetId, aspectRatio, prompt),
        async send(idempotencyKey) {
          return taskIdOf(await library.api('/avatar', 'POST', { ...video, idempotencyKey }))
        },
      }
    },
  })
