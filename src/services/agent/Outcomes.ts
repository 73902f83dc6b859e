import type { CanvasRun, CanvasSummary } from '@/services/canvas/canvasRecords'
import { Latest } from '@/session/Latest'
import { isSettled } from '@/session/readList'
import type { WorkRecord } from '@/session/records'
import { idText, stepsOf, type AgentItem, type AgentItemState } from './agentRecords'
import type { AgentSession } from './AgentSession'
import { applyEvent } from './applyEvent'

const POLL_MS = 5000
const TASK_STATES: Record<number, AgentItemState> = { 0: 'submitted', 1: 'success', 2: 'failed' }
const RUN_ENDS: Record<string, AgentItemState> = {
  SUCCESS: 'success',
  PARTIAL_FAILED: 'failed',
  FAILED: 'failed',
  CANCELLED: 'failed',
}

/** Keeps the cards of launched tasks and plans up to date. A read that fails is made up for by the next. */
export class Outcomes {
  /** The runs that the service has told of. */
  readonly #known = new Set<string>()
  readonly #latestPoll = new Latest()
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly agent: AgentSession) {}

  async syncResults() {
    const { agent } = this
    const current = agent.follow()
    // One that has failed may have been run again elsewhere.
    const open = agent.items.filter(({ taskId, state }) => taskId && state !== 'success')
    for (const taskId of new Set(open.map((item) => item.taskId))) {
      if (!agent.visible) return
      const task = await agent.api<WorkRecord>(`/task/${encodeURIComponent(taskId)}`).catch(() => undefined)
      if (!current()) return
      const state = task && TASK_STATES[task.status]
      const outdated = agent.items.filter((item) => item.taskId === taskId && item.state !== state)
      if (!state || !outdated.length) continue
      if (state === 'submitted') for (const item of outdated) item.state = state
      else {
        const status = state === 'success' ? 'SUCCESS' : 'FAILED'
        applyEvent(agent, 'task_completed', { taskId, status, result: { errorMessage: task.errorMessage } })
      }
    }
  }

  /** Reads the runs of the running plans, and again every few seconds while one goes on. */
  async refreshPlans() {
    const { agent } = this
    this.stopPlanPolling()
    if (!agent.visible || !agent.activeId || !agent.authenticated) return
    const [shown, latest] = [agent.follow(), this.#latestPoll.follow()]
    const read = async (plan: AgentItem) => {
      const { canvasId } = plan.data
      const runId = idText(plan.data.canvasRunId)
      const run = await agent
        .api<CanvasRun | null>(`/canvas/runs/${encodeURIComponent(runId)}`)
        .catch(() => undefined)
      if (run) this.#known.add(runId)
      // A run that was just launched may not be told of yet, nor its canvas.
      const isTold = this.#known.has(runId) || isSettled(agent.library)
      const gone = !run && isTold && !(await this.#hasCanvas(canvasId))
      if (!latest()) return
      if (gone)
        Object.assign(plan, { state: 'history', data: { ...plan.data, canvasId: '', canvasRunId: '' } })
      else if (run && idText(run.canvasId) === idText(canvasId)) showRun(plan, run)
      agent.revision++
    }
    const running = this.#running
    await Promise.allSettled(running.map(read))
    if (!shown() || !latest()) return
    // What a run did not deliver has been given back.
    if (running.some(({ state }) => state !== 'running')) void agent.refreshUsage()
    if (agent.answerDue || this.#running.length)
      this.#timer = setTimeout(() => void this.#lookAgain(), POLL_MS)
  }

  /** The history brings an answer that is due. Without a line, or while the chat is busy, it is asked for the next time. */
  async #lookAgain() {
    if (this.agent.answerDue) await this.agent.refresh()
    await this.refreshPlans()
  }

  stopPlanPolling() {
    this.#latestPoll.drop()
    clearTimeout(this.#timer)
  }

  /** Whether the user still has a canvas. Fails where that can't be told. */
  async #hasCanvas(canvasId: unknown) {
    const canvases = await this.agent.api<CanvasSummary[] | null>('/canvas')
    return (canvases ?? []).some(({ id }) => idText(id) === idText(canvasId))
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
