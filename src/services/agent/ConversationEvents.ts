import { ServiceError } from '@/platform/ServiceError'
import type { TransferHandle } from '@/platform/types'
import { Latest } from '@/session/Latest'
import { parseAgentEvent } from './agentRecords'
import type { AgentSession } from './AgentSession'
import { applyEvent } from './applyEvent'

const FIRST_RETRY_MS = 3000
const LONGEST_RETRY_MS = 30_000
const STALLED_MS = 15_000

/** The stream that tells what happens in the open conversation between its turns. It comes back by itself. */
export class ConversationEvents {
  readonly #latest = new Latest()
  #stream: TransferHandle | undefined
  #retryTimer: ReturnType<typeof setTimeout> | undefined
  #retryCount = 0
  /** When the stream was lost, in milliseconds since 1970; 0 while it stands. */
  #failedSince = 0

  constructor(private readonly agent: AgentSession) {}

  connect() {
    const { agent } = this
    const { stream } = agent.platform
    this.#stop()
    if (!agent.visible || !agent.activeId || !agent.authenticated || !stream) return
    const [shown, latest] = [agent.follow(), this.#latest.follow()]
    const live = () => shown() && latest()
    this.#stream = stream(
      `${agent.path}/events`,
      'GET',
      undefined,
      agent.library.session().token,
      ({ event, data }) => {
        if (live()) applyEvent(agent, event, parseAgentEvent(data))
      },
    )
    const ended = (error: unknown) => {
      if (!live()) return
      if (error instanceof ServiceError && error.code === 201) agent.expired()
      else this.#retryLater()
    }
    this.#stream.done.then(ended, ended)
  }

  /** Catches up on what was missed, and listens again. */
  reconnect() {
    void this.agent.outcomes.syncResults()
    this.connect()
  }

  greeted() {
    this.agent.eventsStalled = false
    this.#failedSince = 0
    this.#retryCount = 0
  }

  /** Stops listening; the next stream starts afresh. */
  close() {
    this.#stop()
    this.greeted()
  }

  #retryLater() {
    this.#failedSince ||= Date.now()
    if (Date.now() - this.#failedSince >= STALLED_MS) this.agent.eventsStalled = true
    const delay = Math.min(FIRST_RETRY_MS * 2 ** this.#retryCount++, LONGEST_RETRY_MS)
    this.#retryTimer = setTimeout(() => this.reconnect(), delay)
  }

  #stop() {
    this.#latest.drop()
    clearTimeout(this.#retryTimer)
    this.#stream?.cancel()
    this.#stream = undefined
  }
}
