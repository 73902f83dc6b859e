import type { CanvasRun } from '@/services/canvas/canvasRecords'
import { Latest } from '@/session/Latest'
import type { WorkRecord } from '@/session/records'
import { idText, stepsOf, type AgentItem, type AgentItemState } from './agentRecords'
import type { AgentSession } from './AgentSession'
import { applyEvent } from './applyEvent'

const POLL_MS = 5000
const TASK_ENDS: Record<number, string> = { 1: 'SUCCESS', 2: 'FAILED' }
const RUN_ENDS: Record<string, AgentItemState> = {
  SUCCESS: 'success',
  PARTIAL_FAILED: 'failed',
  FAILED: 'failed',
  CANCELLED: 'failed',
}

/** Keeps the cards of launched tasks and plans up to date. A read that fails is made up for by the next. */
export class Outcomes {
  readonly #latestPoll = new Latest()
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly agent: AgentSession) {}

  async syncResults() {
    const { agent } = this
    const current = agent.follow()
    const open = agent.items.filter(
      ({ taskId, state }) => taskId && (state === 'submitted' || state === 'running'),
    )
    for (const taskId of new Set(open.map((item) => item.taskId))) {
      if (!agent.visible) return
      const task = await agent.api<WorkRecord>(`/task/${encodeURIComponent(taskId)}`).catch(() => undefined)
      if (!current()) return
      const status = task && TASK_ENDS[task.status]
      if (status)
        applyEvent(agent, 'task_completed', { taskId, status, result: { errorMessage: task.errorMessage } })
    }
  }

  /** Reads the runs of the running plans, and again every few seconds while one goes on. */
  async refreshPlans() {
    const { agent } = this
    this.stopPlanPolling()
    if (!agent.visible || !agent.activeId || !agent.authenticated) return
    const [shown, latest] = [agent.follow(), this.#latestPoll.follow()]
    const read = async (plan: AgentItem) => {
      const run = await agent.api<CanvasRun>(
        `/canvas/runs/${encodeURIComponent(idText(plan.data.canvasRunId))}`,
      )
      if (!latest() || idText(run.canvasId) !== idText(plan.data.canvasId)) return
      showRun(plan, run)
      agent.revision++
    }
    await Promise.allSettled(this.#running.map(read))
    if (shown() && latest() && this.#running.length)
      this.#timer = setTimeout(() => void this.refreshPlans(), POLL_MS)
  }

  stopPlanPolling() {
    this.#latestPoll.drop()
    clearTimeout(this.#timer)
  }

  get #running() {
    return this.agent.items.filter(
      ({ kind, state, data }) => kind === 'plan_group' && state === 'running' && data.canvasRunId,
    )
  }
}

function showRun(plan: AgentItem, { items, status }: CanvasRun) {
  const steps = stepsOf(plan).map((step) => {
    const node = items?.[0]?.nodes.find(({ nodeKey }) => nodeKey === step.stepKey)
    if (!node) return step
    const { state, taskId, errorMsg, failureInfo, coverUrl } = node
    return { ...step, state, taskId: taskId ?? step.taskId, errorMsg, failureInfo, coverUrl }
  })
  plan.data = { ...plan.data, steps, runStatus: status }
  plan.state = RUN_ENDS[status] ?? 'running'
}
