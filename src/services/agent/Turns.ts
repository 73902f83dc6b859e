import { ServiceError } from '@/platform/ServiceError'
import type { StreamEvent, TransferHandle } from '@/platform/types'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { noteWrite } from '@/session/readList'
import { idText, makeItem, parseAgentEvent, type AgentItem, type AgentItemState } from './agentRecords'
import type { AgentSession } from './AgentSession'
import { applyEvent } from './applyEvent'

type TurnKind = 'messages' | 'confirm' | 'confirm-plan' | 'rerun-step'

const MAX_MESSAGE = 8000
const PAINT_MS = 32
/** A turn that ends without one of these was interrupted. */
const ENDINGS = ['done', 'task_submitted', 'plan_launched', 'plan_rerun_launched', 'error']

/** The streamed exchanges with the agent, one at a time, and the reply while it grows. */
export class Turns {
  /** By conversation, when its last turn was cut short, in milliseconds since 1970; 0 for one that ended. */
  readonly cutAt = new Map<string, number>()
  readonly #latestAction = new Latest()
  #turn: TransferHandle | undefined
  #assistant: AgentItem | undefined
  #unpainted = { token: '', thinking: '' }
  #paintTimer: ReturnType<typeof setTimeout> | undefined
  /**
   * By conversation, the last message and how many the user had sent before, until it is known whether it arrived. Without
   * a history nobody can count them.
   */
  readonly #sent = new Map<string, { message: AgentItem; earlier?: number }>()

  constructor(private readonly agent: AgentSession) {}

  /** Whether the last message of the open conversation has arrived is not known. */
  get inDoubt() {
    return this.#sent.has(this.agent.activeId)
  }

  /** The entries before a message that may not have arrived. */
  certain(items: AgentItem[]) {
    const sent = this.#sent.get(this.agent.activeId)
    const index = items.findIndex(({ id }) => id === sent?.message.id)
    return index < 0 ? items : items.slice(0, index)
  }

  async send() {
    const { agent } = this
    const text = agent.draft.trim()
    const attachments = [...agent.attachments]
    if (agent.busy || agent.uploading || agent.loading || agent.needsRefresh) return
    if (!text && !attachments.length) return
    if (!agent.authenticated) throw new Error('LOGIN_REQUIRED')
    if (text.length > MAX_MESSAGE) throw new Error('MESSAGE_TOO_LONG')
    await this.act(async (current) => {
      if (!agent.activeId) {
        const conversationId = await agent.create()
        if (!current()) return
        agent.activeId = conversationId
        agent.events.connect()
      }
      const message = makeItem('user', { text, attachments })
      const earlier = agent.unread ? undefined : userMessages(agent).length
      this.#sent.set(agent.activeId, { message, earlier })
      agent.items.push(message)
      agent.draft = ''
      agent.attachments = []
      const assetIds = attachments.map(({ assetId }) => assetId)
      const body = { message: text, assetId: assetIds[0] ?? null, assetIds }
      await this.run('messages', body, current)
    })
  }

  /** Runs what the user asked for; the chat is busy until it ends or is stopped. */
  async act(action: (current: () => boolean) => Promise<void>) {
    const { agent } = this
    if (!agent.platform.stream) throw new Error('STREAM_UNAVAILABLE')
    const [shown, latest] = [agent.follow(), this.#latestAction.begin()]
    const current = () => shown() && latest()
    agent.busy = true
    agent.actionError = ''
    try {
      await action(current)
    } catch (error) {
      if (current()) agent.actionError = messageOf(error)
    } finally {
      if (latest()) agent.busy = false
    }
  }

  /** Streams one turn of an action and gives the event that ended it; `target` is what is confirmed or redone. */
  async run(kind: TurnKind, body: object, current: () => boolean, target?: AgentItem) {
    const { agent } = this
    let ending = ''
    const receive = ({ event, data }: StreamEvent) => {
      if (!current()) return
      const payload = parseAgentEvent(data)
      const type = event === 'message' ? idText(payload.type) : event
      if (ENDINGS.includes(type) && (type !== 'done' || !ending)) ending = type
      // Whatever is answered has arrived.
      if (kind === 'messages' && type !== 'error') this.#sent.delete(agent.activeId)
      applyEvent(agent, type, payload, target)
    }
    agent.outdateHistory()
    // It may start work, and no other request tells of that. Whoever leaves the chat meanwhile is to see it too.
    noteWrite(agent.library)
    try {
      this.#turn = agent.platform.stream!(
        `${agent.path}/${kind}`,
        'POST',
        body,
        agent.library.session().token,
        receive,
      )
      await this.#turn.done
    } catch (error) {
      if (!current()) return ending
      if (error instanceof ServiceError && error.code === 201) agent.expired()
      else agent.actionError = messageOf(error)
    }
    if (!current()) return ending
    // What it has started last may be as new as its end.
    noteWrite(agent.library)
    this.#end(ending ? 'complete' : 'interrupted')
    // The service names a conversation after its first turn.
    void agent.loadList()
    return ending
  }

  /** Stops receiving; the service may go on with the turn. */
  stop() {
    this.#latestAction.drop()
    this.agent.busy = false
    if (!this.#turn) return
    this.#turn.cancel()
    this.#end('interrupted')
  }

  /** Adds to the growing reply. It is painted in beats, however fast it comes. */
  write(part: 'token' | 'thinking', delta: string) {
    const { items } = this.agent
    // Read back from the list, it is the item that the screen follows.
    this.#assistant ??= items[items.push(makeItem('assistant', { state: 'streaming' })) - 1]
    this.#unpainted[part] += delta
    this.#paintTimer ??= setTimeout(() => this.flushText(), PAINT_MS)
  }

  flushText() {
    const { token, thinking } = this.#unpainted
    const assistant = this.#assistant
    clearTimeout(this.#paintTimer)
    this.#paintTimer = undefined
    this.#unpainted = { token: '', thinking: '' }
    if (!assistant || !(token || thinking)) return
    assistant.text += token
    if (thinking) assistant.data.thinking = idText(assistant.data.thinking) + thinking
    this.agent.revision++
  }

  /** Ends the growing reply; later text starts a new one. */
  finishAssistant(state: AgentItemState) {
    this.flushText()
    if (this.#assistant) this.#assistant.state = state
    this.#assistant = undefined
  }

  /** A message that the history just read doesn't hold goes back into the composer, above what was written since. */
  giveBackLost() {
    const { agent } = this
    const sent = this.#sent.get(agent.activeId)
    this.#sent.delete(agent.activeId)
    if (!sent) return
    const { text, attachments } = sent.message
    const arrived = userMessages(agent)
    if (sent.earlier === undefined ? arrived.at(-1)?.text === text : arrived.length > sent.earlier) return
    agent.draft = [text, agent.draft].filter(Boolean).join('\n')
    for (const attachment of attachments) agent.attach(attachment)
  }

  forget() {
    this.#sent.clear()
    this.cutAt.clear()
  }

  #end(state: 'complete' | 'interrupted') {
    this.#turn = undefined
    this.finishAssistant(state)
    this.cutAt.set(this.agent.activeId, state === 'complete' ? 0 : Date.now())
    if (state === 'complete') return
    this.agent.needsRefresh = true
    for (const item of this.agent.items) if (item.state === 'confirming') item.state = 'unknown'
  }
}

function userMessages({ items }: AgentSession) {
  return items.filter(({ kind }) => kind === 'user')
}
