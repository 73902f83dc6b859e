import { Hono } from 'hono'
import { HEAD_SWAP, PERSON_SWAP } from '../../src/session/taskTypes.ts'
import type { Input } from '../Input.ts'
import type { TaskPlan, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { submissionRoute } from '../submissionRoute.ts'
import { isPricedVideoTask, SWAP_MODEL, swapPrice, videoPrice } from './prices.ts'
import { videoToolPlan } from './videoToolPlan.ts'

const MINUTE = 60_000

/** What a source video may measure and how many make a batch, by task type. */
const LIMITS = {
  1: { size: 1024, duration: 60 * MINUTE, batchLimit: 20 },
  10: { size: 500, duration: 5 * MINUTE, batchLimit: 10 },
  12: { size: 1024, duration: 60 * MINUTE, batchLimit: 20 },
  13: { size: 1024, duration: 60 * MINUTE, batchLimit: 20 },
  15: { size: 500, duration: 10 * MINUTE, batchLimit: 10 },
  17: { size: 1024, duration: 60 * MINUTE, batchLimit: 20 },
  25: { size: 200, duration: 10 * MINUTE, batchLimit: 10 },
  26: { size: 200, duration: 10 * MINUTE, batchLimit: 10 },
}

const SWAPS: Record<string, number> = { HEAD_SWAP, PERSON_SWAP }

/** The limits, prices and submissions of the video tools. */
export function videoToolRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.post('/user/right/take/off/right/describe', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const taskType = body.whole('videoModelType')
    if (!isPricedVideoTask(taskType)) return body.refuse('videoModelType')
    const price = videoPrice({
      taskType,
      seconds: body.number('timeSpan'),
      subtitleRemoval: body.fields.selectSubtitleRemove === true,
      lipSync: body.fields.selectLipSync === true,
    })
    return ok(context, { ...price, remaining: sandbox.credits.balance(user).total })
  })

  routes.post(
    '/task/submissions',
    submissionRoute(sandbox, (user, order) => videoToolPlan(sandbox, user, order.record('task'))),
  )

  routes.get('/task/erase/free-quota', (context) => {
    const remaining = sandbox.tasks.erasesLeft(userOf(context))
    return ok(context, { needPay: remaining === 0, enabled: true, remaining })
  })

  routes.get('/user/right/video/param/limit', (context) => {
    userOf(context)
    return ok(context, { limits: LIMITS, defaultLimit: null })
  })

  function swapPlan(user: User, task: Input): TaskPlan {
    const product = task.text('product')
    const taskType = SWAPS[product] ?? task.refuse('product')
    if (task.text('genModel') !== SWAP_MODEL) return task.refuse('genModel')
    task.text('prompt', { max: 2000 })
    const asset = sandbox.library.asset(user, task.id('sourceVideoAssetId'))
    if (asset.kind !== 'video') return task.refuse('sourceVideoAssetId')
    const portraits = task.ids('referenceImageAssetIds').map((id) => sandbox.library.asset(user, id))
    if (portraits.length !== 1 || portraits[0]!.kind !== 'image') return task.refuse('referenceImageAssetIds')
    const cost = swapPrice(Number(asset.timeSpan))
    if (!cost) throw new Refusal('videoTooLong')
    return { taskType, name: task.text('name'), cost, asset, params: task.fields, product, workMode: product }
  }

  routes.post(
    '/video/generation/edit/submissions',
    submissionRoute(sandbox, (user, order) => swapPlan(user, order.record('task'))),
  )

  return routes
}
