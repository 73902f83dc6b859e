import { Canvases } from '../canvas/Canvases.ts'
import type { PartialRunRequest, Run } from '../canvas/records.ts'
import type { ServiceEvent } from '../eventStream.ts'
import { Input } from '../Input.ts'
import { Refusal, type Reason } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import type { Conversation } from './Conversations.ts'

const USED: Reason = [18001, '这个方案已经确认过了', 'This proposal was confirmed already.']

/** What starts paid work in a conversation, and the event that tells of it. */
type Launch = (sandbox: Sandbox, conversation: Conversation, body: Input) => ServiceEvent

export const confirmTask: Launch = ({ tasks }, { user, tasks: proposals }, body) => {
  const requestId = body.text('proposalId')
  const proposal = proposals.get(requestId)
  if (!proposal) throw new Refusal('notFound')
  if (proposal.task) throw new Refusal(USED)
  const taskId = tasks.submit(
    user,
    new Input({ requestId, authorizedCredits: proposal.plan.cost }),
    () => proposal.plan,
  )
  proposal.task = tasks.get(user, taskId)
  Object.assign(proposal.row, { proposalStatus: 'CONSUMED', taskId })
  return ['task_submitted', { taskId, sync: false }]
}

export const confirmPlan: Launch = (sandbox, conversation, body) => {
  const canvases = sandbox.part(Canvases)
  const [planId, plan] = planOf(conversation, body)
  if (plan.runs.length) throw new Refusal(USED)
  const run = canvases.start(conversation.user, plan.canvas, { items: [plan.item] })
  canvases.keep(plan.canvas)
  return ['plan_launched', launched(conversation, planId, run)]
}

export const rerunStep: Launch = (sandbox, conversation, body) => {
  const { user, operations, rows } = conversation
  const operationId = body.text('operationId', { max: 64 })
  if (!operations.has(operationId)) {
    const canvases = sandbox.part(Canvases)
    const [planId, plan] = planOf(conversation, body)
    const mode = body.text('mode', { pattern: /^(WITH_DOWNSTREAM|NODE_ONLY|REPAIR_FAILED)$/ })
    const run = canvases.start(user, canvases.get(user, plan.canvas.id), redoOf(body.text('stepKey'), mode))
    operations.set(operationId, launched(conversation, planId, run))
    // A redo that was proposed must not be offered again.
    for (const row of rows.filter(({ toolName }) => toolName === 'plan_rerun_step')) {
      const card = JSON.parse(row.toolResult!)
      if (card.planId === planId) row.toolResult = JSON.stringify({ ...card, status: 'LAUNCHED' })
    }
  }
  return ['plan_rerun_launched', operations.get(operationId)!]
}

/** Goes on from the inputs and results that the canvas has by now. */
export const redoOf = (startNodeKey: string, mode: string): PartialRunRequest => ({
  startNodeKey,
  mode: mode === 'NODE_ONLY' ? mode : 'WITH_DOWNSTREAM',
  item: { inputAssetIds: {} },
})

function planOf({ plans }: Conversation, body: Input) {
  const planId = body.text('planId')
  const plan = plans.get(planId)
  if (!plan) throw new Refusal('notFound')
  return [planId, plan] as const
}

/** Puts a run on the plan's record, and tells the user's other tabs of it. */
function launched({ plans, news }: Conversation, planId: string, run: Run) {
  const { row, runs, canvas } = plans.get(planId)!
  runs.push(run)
  Object.assign(row, { proposalStatus: 'CONSUMED', planCanvasId: canvas.id, planCanvasRunId: run.id })
  const launch = { planId, canvasId: canvas.id, canvasRunId: run.id }
  news.push(['plan_launched', launch])
  return launch
}
