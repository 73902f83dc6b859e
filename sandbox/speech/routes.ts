import { Hono } from 'hono'
import type { Input } from '../Input.ts'
import type { TaskPlan } from '../records.ts'
import { bodyOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'

const LONGEST_TEXT = 10_000
const SPEECH = 2
const TRANSLATED_SPEECH = 23

const speechPrice = (text: string) => Math.max(1, Math.ceil(text.trim().length / 10))

/** Speech from a text: quoted and submitted apart from the video tools. */
export function speechRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.post('/task/text-dubbing/quote', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const credits = speechPrice(body.text('translateText', { max: LONGEST_TEXT }))
    const availableCredits = sandbox.credits.balance(user).total
    return ok(context, { canSubmit: credits <= availableCredits, credits, availableCredits })
  })

  routes.post('/task/text-dubbing/submissions', async (context) => {
    const user = userOf(context)
    const order = await bodyOf(context)
    return ok(
      context,
      sandbox.tasks.submit(user, order, () => speechPlan(order)),
    )
  })

  return routes
}

function speechPlan(order: Input): TaskPlan {
  const text = order.text('text', { max: LONGEST_TEXT })
  const taskType = order.optionalWhole('taskType') ?? SPEECH
  if (taskType !== SPEECH && taskType !== TRANSLATED_SPEECH) return order.refuse('taskType')
  order.text('timbre', { pattern: /^[1-9]\d{0,18}$/ })
  order.text('language', { max: 32 })
  order.whole('rate', { min: 25, max: 100 })
  return { taskType, name: text.trim().slice(0, 24), text, cost: speechPrice(text), params: order.fields }
}
