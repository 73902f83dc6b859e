import { jsonObjectOrEmpty, parseJsonObject } from '@/session/jsonValues'
import { isId } from '@/session/valueChecks'
import {
  idText,
  makeItem,
  type AgentAttachment,
  type AgentItem,
  type AgentItemState,
  type AgentMessage,
} from './agentRecords'

/** What the service appends to a message for each of its assets. */
const UPLOAD_MARKER = /\n\n\[已上传素材 assetId=(\d+) 文件名=([^\]]*)\]/g

/** A conversation's history as the chat shows it. */
export function historyItems(rows: AgentMessage[]) {
  const items = rows.flatMap((row) => itemOf(row) ?? [])
  for (const plan of items.filter(({ kind, taskId }) => kind === 'plan' && taskId)) {
    plan.state =
      items.find(({ kind, taskId }) => kind === 'result' && taskId === plan.taskId)?.state ?? plan.state
  }
  return items
}

/** How many entries of a kind a history would hold. The service may store one answer in several parts. */
const countOf = (items: AgentItem[], kind: string) =>
  items.filter((item) => item.kind === kind && (kind !== 'assistant' || item.text.trim())).length
/** The id of the task or run that was last started from a plan; 0 for none. The newer one has the higher id. */
const startedBy = ({ data, kind, taskId }: AgentItem) =>
  Number(kind === 'plan' ? taskId : data.canvasRunId) || 0

/** Whether a plan stands where it stood before another task or run was started from it. */
export function hasOlderRun(items: AgentItem[], others: AgentItem[]) {
  const started = others.filter(startedBy)
  return items.some((item) =>
    started.some(
      (other) =>
        other.kind === item.kind && other.actionId === item.actionId && startedBy(item) < startedBy(other),
    ),
  )
}

/** Whether a chat lacks a question, an answer or a plan that another state of it holds, or what a plan has started. */
export function isBehind(items: AgentItem[], others: AgentItem[]) {
  const lacks = (kind: string) => countOf(items, kind) < countOf(others, kind)
  return ['user', 'assistant', 'plan', 'plan_group'].some(lacks) || hasOlderRun(items, others)
}

function itemOf(row: AgentMessage) {
  const item = makeItem(row.role, { id: `history:${row.seq}`, text: row.content ?? '' })
  if (row.role === 'system' || (row.role === 'assistant' && !item.text.trim())) return undefined
  if (row.role === 'user') return { ...item, ...userMessage(item.text, row.toolArgs) }
  if (row.role !== 'tool') return item
  const card = toolCard(row)
  return card && { ...item, text: '', ...card }
}

function userMessage(content: string, toolArgs: unknown) {
  const { attachments, attachment } = parseJsonObject(toolArgs)
  const given = (Array.isArray(attachments) ? attachments : [attachment])
    .map(jsonObjectOrEmpty)
    .map(({ assetId, name }) => ({ assetId, name }))
    .filter((entry): entry is AgentAttachment => isId(entry.assetId) && typeof entry.name === 'string')
  const markers = [...content.matchAll(UPLOAD_MARKER)]
  const marked = markers
    .map(([, id, name = '']) => ({ assetId: Number(id), name }))
    .filter(({ assetId }) => Number.isSafeInteger(assetId))
  return {
    text: markers[0] ? content.slice(0, markers[0].index).trimEnd() : content,
    attachments: given.length ? given : marked,
  }
}

function toolCard(row: AgentMessage): Partial<AgentItem> | undefined {
  const data = parseJsonObject(row.toolResult)
  const proposal = (actionId: string, consumed: AgentItemState) => {
    const open = row.proposalStatus === 'PENDING' && actionId ? 'pending' : 'expired'
    const state = row.proposalStatus === 'CONSUMED' ? consumed : open
    return { taskId: idText(row.taskId), actionId, data, state }
  }
  switch (row.toolName) {
    case 'propose_task':
      return { kind: 'plan', ...proposal(idText(data.proposalId), 'submitted') }
    case 'propose_plan':
      data.canvasId = row.planCanvasId ?? data.canvasId
      data.canvasRunId = row.planCanvasRunId ?? data.canvasRunId
      return { kind: 'plan_group', ...proposal(idText(data.planId), 'running') }
    case 'plan_rerun_step': {
      const actionId = idText(data.planId)
      const open = data.status === 'AWAITING_CONFIRM' && actionId && typeof data.stepKey === 'string'
      return open ? { kind: 'rerun_proposal', actionId, data, state: 'pending' } : undefined
    }
    case 'task.completed':
    case 'sync.completed':
      return {
        kind: 'result',
        data,
        taskId: idText(data.taskId),
        state: data.status === 'FAILED' ? 'failed' : 'success',
      }
    default:
      return { kind: 'tool', data: { ...data, name: row.toolName ?? '' } }
  }
}
