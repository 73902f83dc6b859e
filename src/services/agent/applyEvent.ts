import { type JsonObject, parseJsonObject } from '@/session/jsonValues'
import { noteWrite } from '@/session/readList'
import { idText, makeItem, type AgentItem } from './agentRecords'
import type { AgentSession } from './AgentSession'

/** What an event does to the chat; `target` is the item that its turn confirms or redoes. */
type Effect = (agent: AgentSession, payload: JsonObject, target?: AgentItem) => void

const propose =
  (kind: string, idField: string): Effect =>
  (agent, payload) => {
    const actionId = idText(payload[idField])
    if (!actionId || agent.items.some((item) => item.kind === kind && item.actionId === actionId)) return
    agent.turns.finishAssistant('complete')
    agent.items.push(makeItem(kind, { actionId, data: payload, state: 'pending' }))
  }

const launched: Effect = (agent, payload, target) => {
  agent.outdateHistory()
  const planId = idText(payload.planId)
  const plan =
    target ?? agent.items.find(({ kind, actionId }) => kind === 'plan_group' && actionId === planId)
  if (!plan) return
  // Whichever tab asked for it: a new run settles the redo that was proposed, which must not be offered again.
  if (payload.canvasRunId !== plan.data.canvasRunId) {
    for (const item of agent.items) {
      if (item.kind === 'rerun_proposal' && item.actionId === plan.actionId) item.state = 'submitted'
    }
  }
  agent.needsRefresh = false
  plan.state = 'running'
  plan.data = { ...plan.data, ...payload }
  noteWrite(agent.library)
  void agent.outcomes.refreshPlans()
}

const EFFECTS: Record<string, Effect> = {
  plan: propose('plan', 'proposalId'),
  plan_group: propose('plan_group', 'planId'),
  plan_launched: launched,
  plan_rerun_launched: launched,

  rerun_proposal({ items }, payload) {
    items.push(
      makeItem('rerun_proposal', { actionId: idText(payload.planId), data: payload, state: 'pending' }),
    )
  },

  tool_result({ items }, { name, result }) {
    items.push(makeItem('tool', { data: { ...parseJsonObject(result), name } }))
  },

  task_submitted(agent, payload, target) {
    agent.outdateHistory()
    const result = resultOf(agent, idText(payload.taskId))
    if (result.state !== 'success' && result.state !== 'failed') {
      result.data = payload
      result.state = payload.sync === true ? 'success' : 'submitted'
    }
    if (target) Object.assign(target, { taskId: result.taskId, state: result.state })
    void agent.refreshUsage()
  },

  task_completed(agent, payload) {
    agent.outdateHistory()
    const taskId = idText(payload.taskId)
    if (!taskId) return
    const state = payload.status === 'SUCCESS' ? 'success' : 'failed'
    Object.assign(resultOf(agent, taskId), { data: payload, state })
    for (const item of agent.items) if (item.kind === 'plan' && item.taskId === taskId) item.state = state
    void agent.refreshUsage()
  },

  done(agent, { conversationSubtotal, balanceAfter }) {
    agent.outdateHistory()
    agent.takeUsage(conversationSubtotal, balanceAfter)
  },

  error(agent, { code, message }, target) {
    if (code === 201) return agent.expired()
    agent.actionError = typeof message === 'string' ? message : 'AGENT_ERROR'
    agent.needsRefresh = Boolean(target)
    if (target) target.state = 'unknown'
  },

  connected: ({ events }) => events.greeted(),
}

export function applyEvent(agent: AgentSession, type: string, payload: JsonObject, target?: AgentItem) {
  if (type === 'token' || type === 'thinking') {
    if (typeof payload.delta === 'string') agent.turns.write(type, payload.delta)
    return
  }
  // Text that came before the event stands before its card.
  agent.turns.flushText()
  if (Object.hasOwn(EFFECTS, type)) EFFECTS[type]!(agent, payload, target)
  agent.revision++
}

/** The card of a task's outcome, added where there is none yet. */
function resultOf({ items }: AgentSession, taskId: string) {
  const known = taskId && items.find((item) => item.kind === 'result' && item.taskId === taskId)
  return known || items[items.push(makeItem('result', { taskId })) - 1]!
}
