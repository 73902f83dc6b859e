import { Hono } from 'hono'
import { AVATAR } from '../../src/session/taskTypes.ts'
import { Input } from '../Input.ts'
import type { User } from '../records.ts'
import { type Reason, Refusal } from '../refusals.ts'
import { bodyOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import type { AvatarOrder } from './talkingClip.ts'

const CONFIG = {
  enabled: true,
  minDurationSeconds: 1,
  maxDurationSeconds: 600,
  aspectRatios: ['9:16', '3:4', '1:1', '16:9'],
  maxAudioSizeMB: 50,
  maxTextCharacters: 10_000,
  maxPromptCharacters: 2000,
  defaultPrompts: {
    'zh-CN': '人物面对镜头自然说话，口型与声音一致，表情放松，镜头保持稳定。',
    'en-US': 'The character speaks naturally to a steady camera, relaxed and in sync with the audio.',
  },
}
const CREDITS_A_MINUTE = 120

const AUDIO_LENGTH: Reason = [
  24001,
  '音频时长需要在 1 秒到 10 分钟之间',
  'The audio has to last between 1 second and 10 minutes.',
]

/** Talking videos from a picture and a sound, priced by the sound's length. */
export function avatarRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  function priced(user: User, order: Input) {
    const image = sandbox.library.asset(user, order.id('imageAssetId'))
    const audio = sandbox.library.asset(user, order.id('audioAssetId'))
    if (image.kind !== 'image') order.refuse('imageAssetId')
    if (audio.kind !== 'audio') order.refuse('audioAssetId')
    if (!CONFIG.aspectRatios.includes(order.text('aspectRatio'))) order.refuse('aspectRatio')
    const seconds = Number(audio.timeSpan)
    if (seconds < CONFIG.minDurationSeconds || seconds > CONFIG.maxDurationSeconds)
      throw new Refusal(AUDIO_LENGTH)
    const duration = Math.ceil(seconds)
    return { image, audio, seconds, duration, credits: Math.ceil((CREDITS_A_MINUTE * duration) / 60) }
  }

  routes.get('/avatar/config', (context) => ok(context, CONFIG))

  routes.post('/avatar/quote', async (context) => {
    const { credits, duration } = priced(userOf(context), await bodyOf(context))
    return ok(context, { credits, duration, resolution: '720p' })
  })

  routes.post('/avatar', async (context) => {
    const user = userOf(context)
    const order = await bodyOf(context)
    const { idempotencyKey: requestId, maxAuthorizedCredits: authorizedCredits } = order.fields
    const taskId = sandbox.tasks.submit(user, new Input({ requestId, authorizedCredits }), () => {
      const { image, audio, seconds, credits } = priced(user, order)
      const text = order.optionalText('prompt', { max: CONFIG.maxPromptCharacters }) || undefined
      const params = {
        soundFileId: audio.fileId,
        seconds,
        aspectRatio: order.text('aspectRatio'),
      } satisfies AvatarOrder
      return { taskType: AVATAR, name: image.name.replace(/\.\w+$/, ''), text, cost: credits, params }
    })
    return ok(context, taskId)
  })

  return routes
}
