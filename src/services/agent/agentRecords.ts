import { isJsonObject, jsonObjectOrEmpty, type JsonObject } from '@/session/jsonValues'

export interface AgentConversation {
  conversationId: string
  title: string
  projectId?: number | null
  updatedAt: string
}

/** An asset of the library that goes with a message. */
export interface AgentAttachment {
  assetId: number
  name: string
}

/** One row of a conversation's history. */
export interface AgentMessage {
  seq: number
  /** "system", "user", "assistant" or "tool". */
  role: string
  content: string
  toolName?: string | null
  /** JSON text. */
  toolArgs?: string | null
  /** JSON text. */
  toolResult?: string | null
  /** "PENDING", "CONSUMED", or another one for a proposal that has run out. */
  proposalStatus?: string | null
  taskId?: number | null
  planCanvasId?: number | null
  planCanvasRunId?: number | null
}

export type AgentItemState =
  | 'complete'
  | 'streaming'
  | 'interrupted'
  | 'pending'
  | 'confirming'
  | 'submitted'
  | 'running'
  | 'success'
  | 'failed'
  | 'expired'
  /** Its canvas is gone, and with it how it ended. */
  | 'history'
  | 'unknown'

/** One entry of the chat. */
export interface AgentItem {
  id: string
  /** "user", "assistant", "plan", "plan_group", "rerun_proposal", "result"; any other is something looked up. */
  kind: string
  text: string
  state: AgentItemState
  /** What the service said of it. */
  data: JsonObject
  /** Decimal, or empty. */
  taskId: string
  /** The proposal or plan that it stands for, or empty. */
  actionId: string
  attachments: AgentAttachment[]
}

export function makeItem(kind: string, fields: Partial<AgentItem> = {}): AgentItem {
  const id = `${kind}:${Date.now()}:${Math.random()}`
  return {
    id,
    kind,
    text: '',
    state: 'complete',
    data: {},
    taskId: '',
    actionId: '',
    attachments: [],
    ...fields,
  }
}

/** The steps of a plan. */
export function stepsOf({ data }: AgentItem) {
  return Array.isArray(data.steps) ? data.steps.map(jsonObjectOrEmpty) : []
}

/** The payload of a streamed event, which has to be a JSON object. */
export function parseAgentEvent(text: string) {
  try {
    const payload: unknown = JSON.parse(text)
    if (isJsonObject(payload)) return payload
  } catch {
    // Told below, like any other event that can't be read.
  }
  throw new Error('INVALID_AGENT_EVENT')
}

export function idText(value: unknown) {
  if (typeof value === 'string') return value
  return Number.isSafeInteger(value) ? String(value) : ''
}
