import { uuid4 } from '@/platform/uuid4'
import { jsonObjectOrEmpty } from '@/session/jsonValues'
import { runsPath } from '../canvas/CanvasDrafts'
import type { CanvasRunSummary } from '../canvas/canvasRecords'
import { idText, stepsOf, type AgentItem } from './agentRecords'
import type { AgentSession } from './AgentSession'

const RERUN_MODES = ['WITH_DOWNSTREAM', 'NODE_ONLY', 'REPAIR_FAILED']

/** The credits that a proposal is quoted at, where the service has said so. */
export function quotedCredits({ kind, data }: AgentItem) {
  const credits =
    kind === 'plan_group'
      ? (data.knownCredits ?? data.totalEstCredits ?? data.estimatedCredits)
      : data.costCredits
  return typeof credits === 'number' ? credits : undefined
}

/** Whether the credits cover a proposal. What it says itself dates from the day it was made; more may have been bought. */
export function isAffordable({ balance = 0 }: AgentSession, item: AgentItem) {
  return item.data.affordable !== false || (quotedCredits(item) ?? Infinity) <= balance
}

/** Starts a proposed task or plan. The service uses a proposal up, so it can't be paid twice. */
export async function confirmProposal(agent: AgentSession, item: AgentItem) {
  const { actionId, kind, state } = item
  const open = (kind === 'plan' || kind === 'plan_group') && state === 'pending' && actionId
  if (!open || !mayAct(agent, item) || agent.needsRefresh) return
  if (!isAffordable(agent, item)) throw new Error('INSUFFICIENT_CREDITS')
  await agent.turns.act(async (current) => {
    item.state = 'confirming'
    if (kind === 'plan') await agent.turns.run('confirm', { proposalId: actionId }, current, item)
    else await agent.turns.run('confirm-plan', { planId: actionId }, current, item)
  })
  await agent.outcomes.refreshPlans()
}

/** Runs a step of a finished plan again. Its operation id stays on the device until the service has told of the launch. */
export async function rerunStep(agent: AgentSession, item: AgentItem, stepKey: string, mode: string) {
  const { actionId: planId, kind, state } = item
  const finished = kind === 'plan_group' && (state === 'success' || state === 'failed')
  const known = RERUN_MODES.includes(mode) && stepsOf(item).some((step) => step.stepKey === stepKey)
  if (!finished || !known || !mayAct(agent, item)) return

  const { platform } = agent
  const { owner } = agent.library.session()
  const key = ['agent-rerun', agent.activeId, planId, stepKey, mode].join(':')
  const shown = agent.follow()
  let ranAlready = false
  await agent.turns.act(async (current) => {
    item.state = 'confirming'
    const sentId = idText(jsonObjectOrEmpty(platform.loadDraft?.(owner, key)).operationId)
    const earlierRuns = sentId ? await runsOf(agent, item) : []
    if (!current()) return
    const operationId = sentId || uuid4()
    platform.storeDraft?.(owner, key, { operationId })
    const ending = await agent.turns.run('rerun-step', { planId, stepKey, mode, operationId }, current, item)
    if (!ending.endsWith('_launched')) return
    platform.removeDraft?.(owner, key)
    ranAlready = earlierRuns.includes(idText(item.data.canvasRunId))
  })
  if (ranAlready && shown()) {
    // Other steps may have run since: the history knows the newest run.
    await agent.refresh()
    if (shown()) agent.actionError = 'REDO_RAN_ALREADY'
    return
  }
  if (!agent.busy && ['confirming', 'unknown'].includes(item.state)) item.state = state
  await agent.outcomes.refreshPlans()
}

/** The ids of the runs that a plan's canvas has had. */
async function runsOf(agent: AgentSession, { data }: AgentItem) {
  const runs = await agent.api<CanvasRunSummary[] | null>(runsPath(idText(data.canvasId)))
  return (runs ?? []).map(({ id }) => idText(id))
}

function mayAct(agent: AgentSession, { id }: AgentItem) {
  return !agent.busy && !agent.uploading && agent.items.some((item) => item.id === id)
}
