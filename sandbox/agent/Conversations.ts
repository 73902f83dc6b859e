import type { AgentMessage } from '../../src/services/agent/agentRecords.ts'
import type { Canvas, LaunchItem, Run } from '../canvas/records.ts'
import type { ServiceEvent } from '../eventStream.ts'
import { everyField } from '../everyField.ts'
import type { Task, TaskPlan, User } from '../records.ts'
import { Refusal, type ServiceLanguage } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'

interface TaskProposal {
  row: AgentMessage
  plan: TaskPlan
  task?: Task
  /** What the chat was told of the task's end, and after which attempt. */
  outcome?: AgentMessage
  reportedAttempt?: number
}

export interface PlanProposal {
  row: AgentMessage
  canvas: Canvas
  item: LaunchItem
  steps: { stepKey: string; label: string }[]
  /** The first run, then its redos. */
  runs: Run[]
}

export interface Conversation {
  id: string
  user: User
  title: string
  /** That of the user's last message. */
  language: ServiceLanguage
  archived: boolean
  updatedAt: number
  rows: AgentMessage[]
  tasks: Map<string, TaskProposal>
  plans: Map<string, PlanProposal>
  /** The launch that each operation id of a redo has led to. */
  operations: Map<string, object>
  /** What happened outside the turns, for whoever listens. */
  news: ServiceEvent[]
  /** The next reply, where a test has named one. */
  scripted?: string
}

export function addRow({ rows }: Conversation, row: Omit<AgentMessage, 'seq'>) {
  return rows[rows.push({ seq: rows.length + 1, ...row }) - 1]!
}

export const addToolRow = (
  conversation: Conversation,
  toolName: string,
  result: object,
  proposalStatus?: string,
) =>
  addRow(conversation, {
    role: 'tool',
    content: '',
    toolName,
    toolResult: JSON.stringify(result, everyField),
    proposalStatus,
  })

/** The users' conversations with the agent. */
export class Conversations {
  readonly #all = new Map<string, Conversation>()

  constructor(private readonly sandbox: Sandbox) {}

  of(user: User) {
    return [...this.#all.values()]
      .filter((own) => own.user === user)
      .toReversed()
      .toSorted((a, b) => b.updatedAt - a.updatedAt)
  }

  create(user: User) {
    const conversation: Conversation = {
      id: `c-${this.sandbox.nextId()}`,
      user,
      title: '',
      language: 'zh',
      archived: false,
      updatedAt: Date.now(),
      rows: [],
      tasks: new Map(),
      plans: new Map(),
      operations: new Map(),
      news: [],
    }
    this.#all.set(conversation.id, conversation)
    return conversation
  }

  get(user: User, id: string) {
    const conversation = this.#all.get(id)
    if (conversation?.user !== user) throw new Refusal('notFound')
    this.report(conversation)
    return conversation
  }

  /** Tells of the tasks that have ended since the last look, also of one that was run again. */
  report(conversation: Conversation) {
    for (const proposal of conversation.tasks.values()) {
      const { task } = proposal
      if (!task?.status || proposal.reportedAttempt === task.attempts) continue
      proposal.reportedAttempt = task.attempts
      const status = task.status === 1 ? 'SUCCESS' : 'FAILED'
      const errorMessage = task.failure?.[conversation.language === 'en' ? 'messageEn' : 'message']
      const outcome = { taskId: task.id, status, result: { errorMessage } }
      proposal.outcome ??= addToolRow(conversation, 'task.completed', outcome)
      proposal.outcome.toolResult = JSON.stringify(outcome, everyField)
      conversation.news.push(['task_completed', outcome])
    }
  }

  usage({ user, tasks, plans }: Conversation) {
    const ofTasks = [...tasks.values()].map(({ task }) => (task && task.status !== 2 ? task.plan.cost : 0))
    const nodes = [...plans.values()].flatMap(({ runs }) => runs).flatMap(({ items }) => items[0]!.nodes)
    const spent = [...ofTasks, ...nodes.map(({ charge, cost }) => (charge ? cost : 0))]
    return {
      conversationSubtotal: spent.reduce((sum, credits) => sum + credits, 0),
      balanceCredits: this.sandbox.credits.balance(user).total,
    }
  }
}
