import type { AccountLibrary } from '@/session/AccountLibrary'
import { OpenOrder } from '@/session/OpenOrder'
import { orderKey, taskIdOf } from '@/session/SentOrders'
import { isVideoSubmission, type AvatarSubmission } from './avatarRecords'

/** The paid video of an avatar. The service can't be asked for it, but makes one task of a key however often it comes. */
export const avatarVideoOrder = (library: AccountLibrary) =>
  new OpenOrder<AvatarSubmission>(library, {
    draftKey: () => 'avatar',
    isWhole: (record, owner) => record.owner === owner && isVideoSubmission(record),
    idOf: (record) => record.idempotencyKey,
    paid(submission) {
      const { imageAssetId, audioAssetId, aspectRatio, prompt } = submission
      return {
        key: orderKey('avatar', imageAssetId, audioAssetId, aspectRatio, prompt),
        async send(idempotencyKey) {
          return taskIdOf(await library.api('/avatar', 'POST', { ...submission, idempotencyKey }))
        },
      }
    },
  })
