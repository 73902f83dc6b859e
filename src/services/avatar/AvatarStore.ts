import type { PickedMedia, PlatformAdapter } from '@/platform/types'
import type { SpeechFlow } from '@/services/speech/SpeechDraft'
import { MediaImport } from '@/services/tasks/MediaImport'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Choices } from '@/session/Choices'
import { MEGABYTE } from '@/session/format'
import { isRefusal } from '@/session/isRefusal'
import { isRunning } from '@/session/isRunning'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { SpeechInput } from '@/session/pendingSpeech'
import { readLatest } from '@/session/readLatest'
import type { AssetRecord, SessionCredential, WorkRecord } from '@/session/records'
import { WorkFailure } from '@/session/WorkFailure'
import { whileBusy } from '@/session/writeAlone'
import { avatarSpeechOrder, avatarVideoOrder } from './avatarOrders'
import type { AvatarConfig, AvatarInput, AvatarQuote } from './avatarRecords'
import { checkImage, imageShape, nearestRatio, withShownSize } from './avatarRules'

export type AvatarMedia = 'image' | 'audio'

const PROMPT_KEY = 'avatar-prompt'

/** A talking video in the making: a character image, one piece of speech, and the price of the two. */
export class AvatarStore extends Model implements SpeechFlow {
  config: AvatarConfig | undefined = undefined
  /** The speech is generated from a script, or is a sound of the user's. */
  mode: 'text' | 'audio' = 'text'
  promptMode: 'default' | 'custom' = 'default'
  prompt = ''
  image: AssetRecord | undefined = undefined
  imageUrl = ''
  audio: AssetRecord | undefined = undefined
  /** The last speech that was made, and the signature of the draft that it was made from. */
  generatedAudio: AssetRecord | undefined = undefined
  speechFingerprint = ''
  ratio = '3:4'
  /** The user picked the ratio, so it no longer follows the image. */
  ratioChosen = false
  quote: AvatarQuote | undefined = undefined
  /** The input that the quote was made for, as JSON text. */
  quotedInput = ''
  loading = false
  quoting = false
  /** Why the last load or quote failed. */
  error = ''
  /** The picture and the sound that are on their way. */
  readonly choices = new Choices()
  readonly media: MediaImport
  readonly speech: ReturnType<typeof avatarSpeechOrder>
  readonly video: ReturnType<typeof avatarVideoOrder>
  readonly #latestLoad = new Latest()
  readonly #latestQuote = new Latest()

  constructor(
    private readonly platform: PlatformAdapter,
    private readonly library: AccountLibrary,
    private readonly session: () => SessionCredential,
    private readonly speechSignature: () => string,
  ) {
    super()
    this.media = new MediaImport(platform, library)
    this.speech = avatarSpeechOrder(library)
    this.video = avatarVideoOrder(library)
  }

  get owner() {
    return this.session().owner
  }

  /** Something is being sent. */
  get busy() {
    return this.video.busy || this.speech.busy || this.media.locked
  }

  get locked() {
    return this.busy || Boolean(this.video.pending ?? this.speech.pending)
  }

  /** Holds back the next speech until this one is settled. */
  get recovery() {
    return this.speech.pending && { submitStarted: true }
  }

  /** The service refused to tell of the speech or to hand out its sound, so waiting may lead nowhere. */
  get speechLost() {
    return Boolean(this.speech.pending?.taskId) && this.speech.mayGiveUp
  }

  /** Generated speech counts only while script, voice and settings are those that it was made from. */
  get effectiveAudio() {
    if (this.mode === 'audio') return this.audio
    return this.speechFingerprint === this.speechSignature() ? this.generatedAudio : undefined
  }

  get input(): AvatarInput {
    const audioAssetId = this.effectiveAudio?.id ?? 0
    return { imageAssetId: this.image?.id ?? 0, audioAssetId, aspectRatio: this.ratio }
  }

  /** The quote, while it fits the input and no other picture or sound is on its way. */
  get currentQuote() {
    const fits = !this.choices.waiting && JSON.stringify(this.input) === this.quotedInput
    return fits ? this.quote : undefined
  }

  get maxPromptCharacters() {
    return this.config?.maxPromptCharacters ?? 8000
  }

  get maxTextCharacters() {
    return this.config?.maxTextCharacters
  }

  get maxAudioSizeMB() {
    return this.config?.maxAudioSizeMB ?? 50
  }

  /** The user's own instruction is longer than the service takes. */
  get promptTooLong() {
    return this.promptMode === 'custom' && this.prompt.trim().length > this.maxPromptCharacters
  }

  get ready() {
    const complete = Boolean(this.config?.enabled && this.currentQuote)
    // New speech that is on its way would come too late for the video.
    const awaitsSpeech = this.mode === 'text' && this.speech.pending !== undefined
    return complete && !this.promptTooLong && !awaitsSpeech && !this.busy && !this.video.pending
  }

  defaultPrompt(locale: string) {
    const prompts = this.config?.defaultPrompts
    return prompts?.[locale] ?? prompts?.['en-US'] ?? ''
  }

  /** Guests may read the configuration too. */
  async load() {
    await readLatest(this, this.#latestLoad, async (current) => {
      const config = await this.library.browse<AvatarConfig>('/avatar/config')
      if (!current()) return
      this.config = config
      if (!this.config.aspectRatios.includes(this.ratio)) this.ratio = this.config.aspectRatios[0] ?? ''
      this.#fitRatio()
      await this.restore()
      // What was chosen before the configuration was here has no price yet.
      await this.ensureQuote()
    })
  }

  /** Takes up the stored instruction and open submissions; the form then shows what awaits its confirmation. */
  async restore() {
    const { owner } = this
    if (!owner) return
    // An instruction that was typed before signing in, or found no room on the phone, is the newer one.
    if (this.prompt) this.rememberPrompt()
    else this.#loadPrompt(owner)
    this.speech.restore()
    this.video.restore()
    if (this.speech.pending) this.mode = 'text'
    await this.#showPendingVideo()
  }

  async select(asset: AssetRecord, kind: AvatarMedia) {
    if (asset.kind !== kind) throw new Error('INVALID_ASSET')
    this.#check(kind, asset)
    await this.#fill(kind, async () => asset)
  }

  /** Picks a file of the phone, brings it into the library and selects it. */
  async upload(kind: AvatarMedia) {
    if (this.locked) throw new Error('BUSY')
    let picked: PickedMedia
    const upload = await this.media.pickOne(kind, (file) => {
      this.#check(kind, file)
      picked = file
    })
    await this.#fill(kind, async () => withShownSize(await this.library.asset(await upload()), picked))
  }

  /** The picture is on the screen, so its shape is known. What was ordered keeps its ratio. */
  async measureImage(width: number, height: number) {
    if (!this.image) return
    const { ratio } = this
    this.image = withShownSize(this.image, { width, height })
    if (!this.video.busy && !this.video.pending) this.#fitRatio()
    if (this.ratio !== ratio) await this.prepareQuote()
  }

  async clearImage() {
    if (this.locked) return
    this.choices.drop('image')
    this.image = undefined
    this.imageUrl = ''
    await this.prepareQuote()
  }

  async chooseMode(mode: AvatarStore['mode']) {
    this.mode = mode
    await this.prepareQuote()
  }

  /** The ticked ratio may be the image's, and then goes on following it. */
  async chooseRatio(ratio: string) {
    if (this.locked || ratio === this.ratio) return
    this.ratio = ratio
    this.ratioChosen = true
    await this.prepareQuote()
  }

  setPromptMode(mode: AvatarStore['promptMode']) {
    if (this.video.pending) return
    this.promptMode = mode
    this.rememberPrompt()
  }

  setPrompt(text: string) {
    if (this.video.pending) return
    this.prompt = text
    this.rememberPrompt()
  }

  rememberPrompt() {
    const { owner, prompt, promptMode: mode } = this
    try {
      if (owner) this.platform.storeDraft?.(owner, PROMPT_KEY, { prompt, mode })
    } catch {
      // Without room on the phone the instruction lasts as long as the screen.
    }
  }

  /** The temporary address of the speech that counts. */
  async audioUrl() {
    return this.effectiveAudio ? this.#addressOf(this.effectiveAudio) : ''
  }

  async prepareQuote() {
    const current = this.#latestQuote.begin()
    const { input } = this
    this.quote = undefined
    this.quotedInput = JSON.stringify(input)
    this.error = ''
    this.quoting = Boolean(this.config?.enabled && input.imageAssetId && input.audioAssetId)
    if (!this.quoting) return
    try {
      const quote = await this.library.api<AvatarQuote>('/avatar/quote', 'POST', input)
      if (current()) this.quote = quote
    } catch (error) {
      if (current()) this.error = messageOf(error)
    } finally {
      if (current()) this.quoting = false
    }
  }

  /** Asks for the price of a form that has none, unless that is under way. */
  async ensureQuote() {
    if (!this.currentQuote && !this.quoting && !this.video.pending) await this.prepareQuote()
  }

  async submitSpeech(input: SpeechInput, credits: number) {
    const speech = { owner: this.owner, input, credits, taskId: 0, fingerprint: this.speechSignature() }
    // The very same speech that exists since an earlier attempt is simply used.
    const taskId = await this.speech.submit((requestId) => ({ ...speech, requestId }), false)
    this.speech.update({ taskId })
    await this.refreshSpeech()
  }

  /** Sends or finds the pending speech, and asks how far it is. */
  async sendAudio() {
    const { busy, pending } = this.speech
    if (busy) return
    if (pending && !pending.taskId) this.speech.update({ taskId: await this.speech.sendAgain() })
    await whileBusy(this.speech, this.speech.follow(), () => this.refreshSpeech())
  }

  /** Asks how far the speech is, and takes its sound once there is one. */
  async refreshSpeech() {
    const { pending } = this.speech
    if (!pending?.taskId) return
    const current = this.speech.follow()
    try {
      const task = await this.library.api<WorkRecord>(`/task/${pending.taskId}`)
      const audio = current() && task.status === 1 ? await this.#soundOf(pending.taskId) : undefined
      if (!current()) return
      this.speech.mayGiveUp = false
      if (isRunning(task)) return
      this.speech.drop()
      if (!audio) throw new WorkFailure(task, 'SPEECH_FAILED')
      this.generatedAudio = audio
      this.speechFingerprint = pending.fingerprint
    } catch (error) {
      if (current() && isRefusal(error)) this.speech.mayGiveUp = true
      throw error
    }
    await this.prepareQuote()
  }

  /** Pays for the video and gives the id of its task. */
  async submit() {
    if (!this.ready || !this.quote) throw new Error('QUOTE_CHANGED')
    this.video.restore()
    if (this.video.pending) {
      await this.#showPendingVideo()
      throw new Error('SUBMIT_UNKNOWN')
    }
    const prompt = this.promptMode === 'custom' && this.prompt.trim()
    const { credits: maxAuthorizedCredits } = this.quote
    const video = { owner: this.owner, ...this.input, ...(prompt && { prompt }), maxAuthorizedCredits }
    try {
      return await this.#settle(await this.video.submit((idempotencyKey) => ({ ...video, idempotencyKey })))
    } catch (error) {
      // The price may be what has changed.
      if (!this.video.pending) void this.prepareQuote()
      throw error
    }
  }

  async sendPending() {
    return this.#settle(await this.video.sendAgain())
  }

  /** Gives up a video that could not be sent again either; gives its task when another tab has got one meanwhile. */
  async giveUpVideo() {
    const { pending } = this.video
    this.video.giveUp()
    await this.prepareQuote()
    return this.library.paid.taskOf(pending?.idempotencyKey)
  }

  /** The configuration stays, and the records on the device. */
  clear() {
    for (const latest of [this.#latestLoad, this.#latestQuote]) latest.drop()
    this.choices.clear()
    for (const part of [this.media, this.speech, this.video]) part.clear()
    this.mode = 'text'
    this.promptMode = 'default'
    this.ratio = '3:4'
    this.ratioChosen = false
    this.prompt = this.imageUrl = this.speechFingerprint = this.error = ''
    this.image = this.audio = this.generatedAudio = undefined
    this.quote = undefined
    this.loading = this.quoting = false
  }

  /** The form stays locked until the video can be shown; it is paid whether or not the new balance can be read. */
  async #settle(taskId: number) {
    const current = this.video.follow()
    await this.library.account().catch(() => undefined)
    if (!current()) throw new Error('SESSION_CHANGED')
    this.video.drop()
    // Since a reload the form holds what was sent, but not its price.
    void this.ensureQuote()
    return taskId
  }

  #loadPrompt(owner: number) {
    const { prompt, mode } = Object(this.platform.loadDraft?.(owner, PROMPT_KEY))
    this.prompt = typeof prompt === 'string' ? prompt : ''
    this.promptMode = mode === 'custom' ? 'custom' : 'default'
  }

  async #showPendingVideo() {
    const { pending } = this.video
    if (!pending) return
    // An instruction that it was made without stays for the next one.
    this.prompt = pending.prompt ?? this.prompt
    this.promptMode = pending.prompt ? 'custom' : 'default'
    const [image, audio] = await Promise.all([
      this.library.asset(pending.imageAssetId),
      this.library.asset(pending.audioAssetId),
    ])
    const imageUrl = await this.#addressOf(image)
    if (this.video.pending?.idempotencyKey !== pending.idempotencyKey) return
    this.choices.clear()
    Object.assign(this, { image, imageUrl, audio, mode: 'audio', ratio: pending.aspectRatio })
  }

  /** Fills a place as soon as its new picture, with the address that shows it, or its new sound has arrived. */
  async #fill(kind: AvatarMedia, load: () => Promise<AssetRecord>) {
    if (this.video.pending || this.speech.busy) throw new Error('BUSY')
    if (kind === 'audio') this.mode = 'audio'
    const chosen = await this.choices.fetch(kind, async () => {
      const asset = await load()
      return { asset, url: kind === 'image' ? await this.#addressOf(asset) : '' }
    })
    if (!chosen) return
    this[kind] = chosen.asset
    if (kind === 'image') {
      this.imageUrl = chosen.url
      this.#fitRatio()
    }
    await this.prepareQuote()
  }

  #fitRatio() {
    const shape = imageShape(this.image)
    if (shape && !this.ratioChosen)
      this.ratio = nearestRatio(this.config?.aspectRatios ?? [], shape) ?? this.ratio
  }

  #check(kind: AvatarMedia, file: { format: string; size: number }) {
    if (kind === 'image') checkImage(file)
    else if (file.size > this.maxAudioSizeMB * MEGABYTE) throw new Error('INVALID_AUDIO')
  }

  async #soundOf(taskId: number) {
    return this.library.asset(await this.library.api<number>(`/task/${taskId}/to-asset`, 'POST'))
  }

  async #addressOf({ originalFileS3Id }: AssetRecord) {
    return (await this.library.mediaUrls([originalFileS3Id]))[originalFileS3Id] ?? ''
  }
}
