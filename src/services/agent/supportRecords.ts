export interface SupportSession {
  id: number
  /** "closed" once the desk has ended it; every other value is open. */
  status: string
  humanRequestedAt?: string | null
  contactEmail?: string | null
  contactPhone?: string | null
}

/** The sender of the notice that a person has joined the chat. */
export const AGENT_JOINED = 'system:agent-joined'

export interface SupportMessage {
  /** Rises with the transcript. */
  id: number
  sessionId: number
  /** "user" or "guest" for the person here, "system" for notices, anything else for the desk's people. */
  senderType: string
  /** "faq:" and an id for an answer to a common question, "system:…" for a notice. */
  senderId?: string | null
  content: string
  messageType?: string | null
  imageUrl?: string | null
  /** "YYYY-MM-DD HH:MM:SS". */
  createTime: string
}

export interface SupportFaq {
  id: number
  question: string
  answer: string
  questionEn?: string | null
  answerEn?: string | null
}
