import { ServiceError } from '@/platform/ServiceError'
import type { PlatformAdapter, StreamEvent, TransferHandle } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { isUserCancelled } from '@/session/isUserCancelled'
import { parseJsonObject } from '@/session/jsonValues'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { SupportFaq, SupportMessage, SupportSession } from './supportRecords'

const GUEST_ID = /^[\w-]{20,128}$/
const IMAGE = { bytes: 5_242_880, formats: ['jpg', 'jpeg', 'png', 'webp', 'gif'] }
const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000

interface Sent {
  message: SupportMessage
  autoReplyMessage?: SupportMessage | null
}

/** The chat with the support desk, for guests and users alike. */
export class SupportChat extends Model {
  session: SupportSession | undefined = undefined
  /** By rising id, each once. */
  messages: SupportMessage[] = []
  faqs: SupportFaq[] = []
  loading = false
  /** Something is on its way to the desk; one thing at a time. */
  sending = false
  /** The desk's stream has greeted and has not ended since. */
  connected = false
  error = ''
  /** Outlives the screen and a sign-in, but not the session. */
  draft = ''
  guestId = ''
  groupQr = ''
  groupLoading = false
  groupError = ''

  readonly #latestOpening = new Latest()
  readonly #latestStream = new Latest()
  readonly #latestSending = new Latest()
  #sendingPicture = false
  #sessionOwner = -1
  #guestSetup: Promise<string> | undefined
  #stream: TransferHandle | undefined
  #retryTimer: ReturnType<typeof setTimeout> | undefined
  #retryDelay = FIRST_RETRY_MS
  #readMessageId = 0
  #paused = false

  constructor(
    readonly platform: PlatformAdapter,
    readonly library: AccountLibrary,
  ) {
    super()
  }

  /** The desk has ended the session. */
  get closed() {
    return this.session?.status === 'closed'
  }

  async open() {
    const { owner } = this.library.session()
    this.close()
    const current = this.#latestOpening.follow()
    this.loading = true
    try {
      const guestId = await this.#guest()
      const page = { source: 'studio', guestId, pagePath: '/app/support', pageTitle: 'Support' }
      const [session, faqs] = await Promise.all([
        this.library.browse<SupportSession>('/customer-service/session/current', 'POST', page),
        this.library.browse<SupportFaq[]>('/customer-service/faqs?source=studio'),
      ])
      if (!current()) return
      Object.assign(this, { session, faqs })
      this.#sessionOwner = owner
      await this.reloadMessages()
      if (current() && !this.#paused) this.connect()
    } catch (error) {
      if (current()) this.error = messageOf(error)
    } finally {
      if (current()) this.loading = false
    }
  }

  /**
   * Ends the chat here. What is being sent goes on, and the draft stays. A text keeps the chat until it is answered, so that
   * nobody sends the draft twice; a picture doesn't.
   */
  close() {
    if (this.#sendingPicture) this.#release()
    this.#latestOpening.drop()
    this.#disconnect()
    this.#paused = false
    this.#sessionOwner = -1
    this.#readMessageId = 0
    Object.assign(this, { loading: false, session: undefined, messages: [], faqs: [], error: '' })
  }

  /** Closes the chat for somebody else to come. */
  clear() {
    this.close()
    this.#release()
    this.draft = ''
  }

  #release() {
    this.#latestSending.drop()
    this.sending = false
  }

  async reloadMessages() {
    if (!this.#own) return
    const current = this.#latestOpening.follow()
    const messages = await this.library.browse<SupportMessage[]>(
      `${this.#path('messages')}${this.#guestQuery}&markRead=false`,
    )
    if (current()) this.#merge(messages)
  }

  connect() {
    const { stream } = this.platform
    this.#disconnect()
    this.#paused = false
    if (!this.#own || !stream) return
    const current = this.#latestStream.follow()
    const path = this.#path('events') + this.#guestQuery
    this.#stream = stream(path, 'GET', undefined, this.library.session().token, (event) => {
      if (current() && this.#own) this.#receive(event)
    })
    const ended = () => {
      if (!current()) return
      this.connected = false
      if (this.closed) return
      this.#retryTimer = setTimeout(() => this.connect(), this.#retryDelay)
      this.#retryDelay = Math.min(2 * this.#retryDelay, LONGEST_RETRY_MS)
    }
    this.#stream.done.then(ended, ended)
  }

  /** Gives the stream back until the next `connect`, also when the chat is still being opened. */
  pause() {
    this.#paused = true
    this.#disconnect()
  }

  #disconnect() {
    this.#latestStream.drop()
    clearTimeout(this.#retryTimer)
    this.#stream?.cancel()
    this.#stream = undefined
    this.connected = false
  }

  async markRead() {
    const last = this.messages.at(-1)?.id ?? 0
    if (!this.#own || last <= this.#readMessageId) return
    const current = this.#latestOpening.follow()
    this.#readMessageId = last
    await this.#post('read').catch(() => {
      if (current() && this.#readMessageId === last) this.#readMessageId = 0
    })
  }

  /** Sends a text or asks a common question; true when it went into the chat that is still open. */
  async send(text: string, faqId?: number) {
    const content = text.trim()
    if (!this.#free || this.closed || (faqId === undefined && !content)) return false
    const current = this.#latestOpening.follow()
    await this.#reporting(async () => {
      const path = faqId === undefined ? 'messages' : `faqs/${faqId}`
      const { message, autoReplyMessage } = await this.#post<Sent>(path, { content })
      if (faqId === undefined && this.draft.trim() === content) this.draft = ''
      // The same session may have been opened again meanwhile.
      const shown = this.#own && (current() || this.session?.id === message.sessionId)
      if (shown) this.#merge([message, autoReplyMessage])
    })
    return current()
  }

  /** Asks for a person. */
  async human() {
    if (!this.#free || this.closed) return
    const current = this.#latestOpening.follow()
    await this.#reporting(async () => {
      const { session, message } = await this.#post<{ session: SupportSession; message?: SupportMessage }>(
        'request-human',
      )
      if (!current()) return
      this.session = session
      this.#merge([message])
    }).catch(() => {})
  }

  async contact(email: string, phone: string) {
    if (!this.#own) throw new Error('SESSION_CHANGED')
    if (this.sending) return
    const current = this.#latestOpening.follow()
    await this.#exclusively(async () => {
      const session = await this.#post<SupportSession>('contact', { email, phone })
      if (current()) this.session = session
    })
  }

  /** Sends a picture that the user picks. */
  async image() {
    const { chooseImage, supportImage } = this.platform
    if (!this.#free || !chooseImage || !supportImage) return
    const { token } = this.library.session()
    const opened = this.#latestOpening.follow()
    const current = () => opened() && this.#own && this.library.session().token === token
    await this.#reporting(async () => {
      this.#sendingPicture = true
      const { path, size, format } = await chooseImage()
      if (size > IMAGE.bytes || !IMAGE.formats.includes(format)) throw new Error('SUPPORT_IMAGE_INVALID')
      if (!current()) return
      const { code, message, result } = await supportImage(
        String(this.session!.id),
        path,
        this.guestId,
        token,
      )
      if (!current()) return
      // The upload goes past the guard of the session, so this request shows it the dead token.
      if (code === 201 && token) await this.library.browse('/user/getUserInfo')
      if (code !== 0) throw new ServiceError(code, message)
      this.#merge([result as SupportMessage])
    }).catch(() => {})
  }

  async loadGroupQr() {
    this.groupLoading = true
    this.groupError = ''
    try {
      this.groupQr = await this.library.browse<string>('/join/group/get/qr/code/url')
    } catch (error) {
      this.groupError = messageOf(error)
    } finally {
      this.groupLoading = false
    }
  }

  /** There is a session, and it is that of whoever is here now. */
  get #own() {
    return this.session !== undefined && this.#sessionOwner === this.library.session().owner
  }

  get #free() {
    return this.#own && !this.sending
  }

  get #guestQuery() {
    return `?guestId=${encodeURIComponent(this.guestId)}`
  }

  #path(part: string) {
    return `/customer-service/session/${this.session!.id}/${part}`
  }

  #post<T>(part: string, body: object = {}) {
    return this.library.browse<T>(this.#path(part), 'POST', { ...body, guestId: this.guestId })
  }

  /** The one id that the desk knows this device by. */
  async #guest() {
    const { supportGuestId, supportGuestVault: vault } = this.platform
    const setUp = async () => {
      const stored = (await vault?.read()) ?? ''
      const guestId = GUEST_ID.test(stored) ? stored : await supportGuestId?.()
      if (!guestId) throw new Error('SUPPORT_GUEST_ID_UNAVAILABLE')
      await vault?.write(guestId)
      return guestId
    }
    this.guestId ||= await (this.#guestSetup ??= setUp().finally(() => (this.#guestSetup = undefined)))
    return this.guestId
  }

  async #exclusively(work: () => Promise<void>) {
    const latest = this.#latestSending.begin()
    this.sending = true
    this.#sendingPicture = false
    try {
      await work()
    } finally {
      if (latest()) this.sending = false
    }
  }

  /** Sends one thing, and shows its failure in the chat. */
  async #reporting(work: () => Promise<void>) {
    const current = this.#latestOpening.follow()
    this.error = ''
    try {
      await this.#exclusively(work)
    } catch (error) {
      if (current() && !isUserCancelled(error)) this.error = messageOf(error)
      throw error
    }
  }

  #receive({ event, data }: StreamEvent) {
    const { message, session } = parseJsonObject(data) as {
      message?: SupportMessage
      session?: SupportSession
    }
    if (event === 'CONNECTED') {
      this.connected = true
      this.#retryDelay = FIRST_RETRY_MS
      this.reloadMessages().catch(() => {})
    }
    this.#merge([message])
    if (session?.id) this.session = session
  }

  #merge(arrived: (SupportMessage | null | undefined)[]) {
    const byId = new Map(this.messages.map((message) => [message.id, message]))
    for (const message of arrived) if (typeof message?.id === 'number') byId.set(message.id, message)
    this.messages = [...byId.values()].toSorted((a, b) => a.id - b.id)
  }
}
