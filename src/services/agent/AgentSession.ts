import { markRaw } from 'vue'
import type { HttpMethod, PlatformAdapter, RequestBody } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { OwnChanges } from '@/session/OwnChanges'
import { isSettled, readList } from '@/session/readList'
import { isId } from '@/session/valueChecks'
import type { AgentAttachment, AgentConversation, AgentItem, AgentMessage } from './agentRecords'
import { ConversationEvents } from './ConversationEvents'
import { hasOlderRun, historyItems, isBehind } from './historyItems'
import { Outcomes } from './Outcomes'
import { confirmProposal, rerunStep } from './proposals'
import { Turns } from './Turns'

export const MAX_ATTACHMENTS = 10
export const MAX_TITLE = 60
/** An answer that takes longer has failed. */
const ANSWER_MS = 10 * 60_000

const LIST = '/agent/conversations'
const pathOf = (conversationId: string) => `${LIST}/${encodeURIComponent(conversationId)}`

type AgentList = 'conversations' | 'archived'

interface Usage {
  conversationSubtotal: number
  balanceCredits: number
}

/** The chat with the service's agent: its conversations, the one that is open, and the message being written. */
export class AgentSession extends Model {
  conversations: AgentConversation[] = []
  archived: AgentConversation[] = []
  /** Empty for a new conversation, which the first message creates. */
  activeId = ''
  items: AgentItem[] = []
  draft = ''
  attachments: AgentAttachment[] = []
  /** The history is being read. */
  loading = false
  /** The history has not been read since the conversation was opened. */
  unread = false
  /** The lists that are being read. */
  readonly listsLoading = new Set<AgentList>()
  uploading = false
  /** A message, a confirmation or a redo is under way. */
  busy = false
  /** Why the history could not be read. */
  error = ''
  listError = ''
  actionError = ''
  /** The outcome of the last turn is not known, so nothing is sent until the history was read again. */
  needsRefresh = false
  /** The history doesn't hold all of the last turn yet, such as the answer of one that was cut short here. */
  answerDue = false
  /** The credits spent in this conversation. */
  subtotal = 0
  balance: number | undefined = undefined
  eventsStalled = false
  visible = false
  /** Raised whenever what the items show has changed. */
  revision = 0
  /** Raised whenever another conversation is shown. */
  generation = 0

  readonly turns = markRaw(new Turns(this))
  readonly events = markRaw(new ConversationEvents(this))
  readonly outcomes = markRaw(new Outcomes(this))
  /** By conversation, what it showed and the message that was being written when another one was opened. */
  readonly #left = new Map<string, Pick<AgentSession, 'items' | 'draft' | 'attachments'>>()
  /** What the open conversation showed when it was left, until its history has been read. */
  #earlier: AgentItem[] = []
  readonly #latestConversation = new Latest(() => this.library.session())
  readonly #latestLists = {
    conversations: new Latest(() => this.library.session()),
    archived: new Latest(() => this.library.session()),
  }
  readonly #listChanges = {
    conversations: new OwnChanges<AgentConversation>(({ conversationId }) => conversationId),
    archived: new OwnChanges<AgentConversation>(({ conversationId }) => conversationId),
  }
  readonly #latestHistory = new Latest()
  readonly #latestUsage = new Latest()
  /** Runs until a turn or an event says something newer than a history that is on its way. */
  readonly #latestNews = new Latest()
  /** The rows that the items were made from, as JSON text; empty once something newer has come in. */
  #shownHistory = ''

  constructor(
    readonly platform: PlatformAdapter,
    readonly library: AccountLibrary,
    readonly expired: () => void,
  ) {
    super()
  }

  get authenticated() {
    return this.library.session().owner > 0
  }

  /** Where the service keeps the open conversation. */
  get path() {
    return pathOf(this.activeId)
  }

  send = () => this.turns.send()
  stop = () => this.turns.stop()
  confirm = (item: AgentItem) => confirmProposal(this, item)
  rerun = (item: AgentItem, stepKey: string, mode = 'WITH_DOWNSTREAM') => rerunStep(this, item, stepKey, mode)
  reconnect = () => this.events.reconnect()

  /** A test that is true while the same user looks at the same conversation. */
  follow() {
    return this.#latestConversation.follow()
  }

  /** Fails when another conversation is shown by the time of the answer. */
  async api<T>(path: string, method?: HttpMethod, body?: RequestBody) {
    const current = this.follow()
    const result = await this.library.api<T>(path, method, body)
    if (!current()) throw new Error('SESSION_CHANGED')
    return result
  }

  async loadList(archived = false) {
    const name: AgentList = archived ? 'archived' : 'conversations'
    const current = this.#latestLists[name].begin()
    this.listsLoading.add(name)
    this.listError = ''
    try {
      const read = () => this.library.api<AgentConversation[]>(archived ? `${LIST}?archived=true` : LIST)
      await readList(this.library, current, read, (list) => {
        this[name] = this.#listChanges[name].applyTo(list)
      })
    } catch (error) {
      if (current()) this.listError = messageOf(error)
    } finally {
      if (current()) this.listsLoading.delete(name)
    }
  }

  async select(conversationId: string) {
    this.#show(conversationId)
    const current = this.follow()
    await this.refresh()
    if (current()) this.events.connect()
  }

  newDraft() {
    this.#show('')
  }

  #show(conversationId: string) {
    const { activeId, draft, attachments } = this
    this.#left.set(activeId, { items: this.#known, draft, attachments })
    const { items, ...unsent } = this.#left.get(conversationId) ?? { items: [], draft: '', attachments: [] }
    this.#left.delete(conversationId)
    this.turns.stop()
    this.#rest()
    this.#latestConversation.drop()
    this.generation++
    this.#earlier = items
    Object.assign(this, { activeId: conversationId, items: [], ...unsent, error: '', actionError: '' })
    Object.assign(this, {
      loading: false,
      unread: conversationId !== '',
      uploading: false,
      needsRefresh: false,
      answerDue: false,
      subtotal: 0,
      balance: undefined,
    })
  }

  /** Creates the conversation that the first message goes into. */
  async create() {
    return (await this.api<AgentConversation>(LIST, 'POST', {})).conversationId
  }

  async refresh(): Promise<void> {
    if (!this.activeId || this.busy) return
    const [shown, latest, fresh] = [this.follow(), this.#latestHistory.begin(), this.#latestNews.follow()]
    const current = () => shown() && latest()
    // Whoever waits for an answer can write on, and read what else was said.
    const unasked = this.answerDue
    this.loading = !unasked
    try {
      const [rows, usage] = await Promise.all([this.#readHistory(), this.api<Usage>(`${this.path}/usage`)])
      if (!current() || this.busy) return
      if (!fresh()) return await this.refresh()
      Object.assign(this, { subtotal: usage.conversationSubtotal, balance: usage.balanceCredits })
      Object.assign(this, { unread: false, error: '' })
      if (!unasked) this.actionError = ''
      const taken = this.#take(rows)
      this.#readOn(rows, current)
      await taken
    } catch (error) {
      if (!current()) return
      this.error = messageOf(error)
      this.needsRefresh ||= this.turns.inDoubt
    } finally {
      if (current()) this.loading = false
    }
  }

  #readHistory() {
    return this.api<AgentMessage[]>(`${this.path}/messages`)
  }

  /** What was done a moment ago may be missing, though nothing that is shown tells so: the history is read again, unseen. */
  #readOn(rows: AgentMessage[], current: () => boolean) {
    const inSight = () => current() && this.visible && !this.answerDue
    const readAgain = async () => {
      const sameNews = this.#latestNews.follow()
      const newest = await this.#readHistory()
      // The next look makes up for one that a turn has overtaken.
      if (this.busy || !sameNews()) throw new Error('OUTDATED')
      return newest
    }
    const show = (newest: AgentMessage[]) => {
      if (!isBehind(this.items, historyItems(newest))) return
      void this.#take(newest)
      void this.refreshUsage()
    }
    void readList(this.library, inSight, async () => rows, show, readAgain)
  }

  /** All that is known to stand in the open conversation. */
  get #known() {
    return [...this.#earlier, ...this.items]
  }

  /** Shows a history, and how its tasks and plans stand by now. */
  async #take(rows: AgentMessage[]) {
    const [history, items, known] = [JSON.stringify(rows), historyItems(rows), this.#known]
    // What has just come in may be missing yet. What is in doubt is for the history to tell, and so is a newer run.
    const lacksSome = isBehind(items, this.turns.certain(known)) && !hasOlderRun(known, items)
    const isLate = lacksSome && !isSettled(this.library)
    if (isLate) this.items = known
    // While an answer is awaited, plans keep what is known of their runs until the history tells something new.
    else if (!this.answerDue || history !== this.#shownHistory) {
      this.items = items
      this.#shownHistory = history
    }
    this.#earlier = []
    // A task may have ended since the question.
    const unanswered = this.items.findLast(({ kind }) => kind !== 'result')?.kind === 'user'
    const cutAt = this.turns.cutAt.get(this.activeId) ?? 0
    this.answerDue = isLate || (unanswered && Date.now() - cutAt < ANSWER_MS)
    this.revision++
    const inDoubt = isLate && this.turns.inDoubt
    if (this.needsRefresh && !inDoubt) Object.assign(this, { needsRefresh: false, actionError: '' })
    if (!isLate) this.turns.giveBackLost()
    await this.outcomes.syncResults()
    await this.outcomes.refreshPlans()
  }

  /** Reads again whatever has failed. */
  async retry() {
    this.actionError = ''
    await Promise.all([this.listError && this.loadList(), this.refresh()])
  }

  /** What has just come in is newer than a history that is still on its way. */
  outdateHistory() {
    this.#latestNews.drop()
    this.#shownHistory = ''
    this.loading = false
  }

  async refreshUsage() {
    if (!this.activeId) return
    const current = this.#latestUsage.begin()
    const usage = await this.api<Usage>(`${this.path}/usage`).catch(() => undefined)
    if (usage && current()) this.takeUsage(usage.conversationSubtotal, usage.balanceCredits)
  }

  takeUsage(subtotal: unknown, balance: unknown) {
    this.#latestUsage.drop()
    if (Number.isSafeInteger(subtotal)) this.subtotal = Number(subtotal)
    if (Number.isSafeInteger(balance)) this.balance = Number(balance)
  }

  attach({ assetId, name }: AgentAttachment) {
    const usable = isId(assetId) && name !== ''
    if (this.busy || !usable || this.attachments.some((held) => held.assetId === assetId)) return
    if (this.attachments.length < MAX_ATTACHMENTS) this.attachments.push({ assetId, name })
    else this.actionError = 'ATTACHMENT_LIMIT'
  }

  removeAttachment(assetId: number) {
    if (!this.busy) this.attachments = this.attachments.filter((held) => held.assetId !== assetId)
  }

  async rename(conversationId: string, typed: string) {
    const title = typed.trim()
    if (this.busy || !title || title.length > MAX_TITLE) return
    await this.api(pathOf(conversationId), 'PATCH', { title })
    this.#listChanges.conversations.change(conversationId, { title })
    await this.loadList()
  }

  async archive(conversationId: string, unarchive = false) {
    if (this.busy) return
    await this.api(`${pathOf(conversationId)}/${unarchive ? 'unarchive' : 'archive'}`, 'POST')
    const { conversations, archived } = this.#listChanges
    const [left, entered] = unarchive ? [archived, conversations] : [conversations, archived]
    left.remove(conversationId)
    entered.change(conversationId, {})
    if (!unarchive && conversationId === this.activeId) this.newDraft()
    await this.loadList()
    if (unarchive) await this.loadList(true)
  }

  async resume() {
    this.visible = true
    if (!this.authenticated) return
    await this.loadList()
    if (this.visible) await this.refresh()
    this.events.connect()
  }

  pause() {
    this.visible = false
    // A confirmation goes on: cut short, it might never reach the service, and nobody would say so.
    if (!this.items.some(({ state }) => state === 'confirming')) this.turns.stop()
    this.#rest()
  }

  clear() {
    this.newDraft()
    this.#left.clear()
    this.turns.forget()
    for (const latest of Object.values(this.#latestLists)) latest.drop()
    this.listsLoading.clear()
    Object.assign(this, { conversations: [], archived: [], listError: '', draft: '', attachments: [] })
  }

  /** Stops listening to what happens between the turns. */
  #rest() {
    this.events.close()
    this.outcomes.stopPlanPolling()
  }
}
