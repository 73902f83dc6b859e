import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { VoiceRecord } from '@/session/records'
import { isCredits } from '@/session/valueChecks'
import {
  buildPayload,
  cloneSamplesOf,
  excludeIdsForRole,
  resolveRole,
  roleByKey,
  roleHasVoice,
  usedRoles,
} from './castDerived'
import { castDraftStore } from './castDraftStore'
import { CLONE_MS, LONGEST_ROLE_NAME, NEW_CLONE, roleFromServer, totalMs, voiceOfRole } from './castRoles'
import type { CastDetail, CastEdits, CastPayload, CastQuote, CastRole } from './records'

const AWAITING = 0
export const CONFIRMED = 1
const VOICE_ID = /^[1-9]\d{0,18}$/

/** The step of a dubbing with several speakers in which they get roles, and the roles voices. */
export class CastModel extends Model implements CastEdits {
  detail: CastDetail | undefined = undefined
  taskId = 0
  roles: CastRole[] = []
  bindings: CastEdits['bindings'] = {}
  overrides: CastEdits['overrides'] = {}
  loading = false
  busy = false
  /** Why the last load or confirmation failed. */
  error = ''
  /** A confirmation failed, and whether the service has started the dubbing is open. */
  uncertain = false
  quote: CastQuote | undefined = undefined
  /** What `quote` is the price of. */
  #quoted: CastPayload | undefined
  #ownerAtOpen = 0
  /** The draft as this tab last read or wrote it. */
  #knownDraft = ''
  readonly #latest = new Latest(() => ({ owner: this.owner(), token: '' }))

  constructor(
    private readonly library: AccountLibrary,
    private readonly platform: PlatformAdapter,
    private readonly owner: () => number,
  ) {
    super()
  }

  get segments() {
    return this.detail?.segments ?? []
  }

  get clusters() {
    return this.detail?.clusters ?? []
  }

  get destLang() {
    return this.detail?.destLang ?? ''
  }

  get editable() {
    return !this.loading && !this.busy && !this.uncertain && this.detail?.castStatus === AWAITING
  }

  get canConfirm() {
    return (
      this.editable && this.segments.length > 0 && !this.unassignedCount && !this.usedRolesMissingVoice.length
    )
  }

  get unassignedCount() {
    return this.#unassigned.length
  }

  get assignedCount() {
    return this.segments.length - this.unassignedCount
  }

  get unassignedSpeakers() {
    return [...new Set(this.#unassigned.map(({ speaker }) => speaker))]
  }

  get usedRolesMissingVoice() {
    return usedRoles(this).filter((role) => !roleHasVoice(this, role))
  }

  get newCloneCount() {
    return usedRoles(this).filter(({ voiceMode }) => voiceMode === 'CLONE_THIS').length
  }

  get #unassigned() {
    return this.segments.filter((segment) => !resolveRole(this, segment))
  }

  get #revision() {
    return this.detail?.castRevision ?? ''
  }

  get #draft() {
    return castDraftStore(this.platform, this.#ownerAtOpen, this.taskId)
  }

  buildPayload() {
    return buildPayload(this, this.#revision)
  }

  clear() {
    this.#latest.drop()
    this.detail = this.quote = this.#quoted = undefined
    this.taskId = this.#ownerAtOpen = 0
    this.roles = []
    this.bindings = {}
    this.overrides = {}
    this.loading = this.busy = this.uncertain = false
    this.error = ''
  }

  async open(taskId: number) {
    this.clear()
    if (!this.owner()) throw new Error('LOGIN_REQUIRED')
    const current = this.#latest.follow()
    this.taskId = taskId
    this.#ownerAtOpen = this.owner()
    this.loading = true
    try {
      const detail = await this.library.api<CastDetail>(`/task/${taskId}/cast`)
      if (current()) this.#take(detail)
    } catch (error) {
      if (current()) this.error = messageOf(error)
    } finally {
      if (current()) this.loading = false
    }
  }

  /** Follows every edit: the price no longer holds, and the device keeps the work. */
  changed() {
    this.quote = this.#quoted = undefined
    if (!this.editable || this.owner() !== this.#ownerAtOpen) return
    this.#draft.save(this, this.#revision)
    this.#knownDraft = this.#draft.text()
  }

  /** Opens the cast anew when another tab has worked on it, so that nothing here writes over that work or pays without it. */
  async catchUp() {
    if (this.editable && this.#draft.text() !== this.#knownDraft) await this.open(this.taskId)
  }

  /** Asks again for what runs out while the roles are given: the addresses of the episode and its clips, and the time for it. */
  async renew() {
    const current = this.#latest.follow()
    const path = `/task/${this.taskId}/cast`
    const { castStatus, clusters, videoUrl } = await this.library.api<CastDetail>(path)
    if (current() && this.editable) Object.assign(this.detail!, { castStatus, clusters, videoUrl })
  }

  bind(speaker: string, key: string | null) {
    this.#edit(() => (this.bindings[speaker] = key))
  }

  /** Without a key the sentence follows its speaker again. */
  assign(index: number, key: string | null) {
    this.#edit(() => (this.overrides[index] = key))
  }

  editText(index: number, text: string) {
    const segment = this.segments.find((each) => each.index === index)
    if (segment) this.#edit(() => (segment.text = text))
  }

  addRole(typedName: string, gender: number | null) {
    const name = typedName.trim()
    if (!name || name.length > LONGEST_ROLE_NAME) return
    this.#edit(() => this.roles.push(roleFromServer({ id: null, name, gender, timbreSource: 0 })))
  }

  /** Only a voice that is shared on purpose, as "EXISTING", may be that of another role. */
  selectVoice(key: string, voice: VoiceRecord, voiceMode: 'SYSTEM' | 'EXISTING' = 'SYSTEM') {
    this.#editRole(key, () => {
      const timbreId = voice.id
      const languages = voice.supportedLanguages?.length ? voice.supportedLanguages : [voice.lang ?? '']
      if (!languages.includes(this.destLang)) throw new Error('INVALID_VOICE_LANGUAGE')
      if (voiceMode !== 'EXISTING' && excludeIdsForRole(this, key).includes(timbreId)) {
        throw new Error('VOICE_ALREADY_ASSIGNED')
      }
      if (!VOICE_ID.test(timbreId)) throw new Error('INVALID_VOICE')
      return {
        voiceMode,
        timbreId,
        timbreName: voice.name,
        timbreNameEn: voice.nameEn ?? null,
        auditionUrl: voice.auditionUrl ?? null,
        timbreSource: voice.type ?? 0,
        usableForDestLang: true,
        cloneSampleIndices: [],
        chosenHere: true,
      }
    })
  }

  reuseVoice(key: string, other: CastRole) {
    if (!other.timbreId || !other.usableForDestLang) throw new Error('INVALID_VOICE_LANGUAGE')
    this.selectVoice(key, voiceOfRole(other, this.destLang), 'EXISTING')
  }

  /** Samples that are too short are taken, and leave the role without a voice. */
  cloneSamples(key: string, indices: number[]) {
    this.#editRole(key, () => {
      const samples = cloneSamplesOf(this, key, indices)
      if (totalMs(samples) > CLONE_MS.most) throw new Error('CAST_CLONE_TOO_LONG')
      return { ...NEW_CLONE, cloneSampleIndices: samples.map(({ index }) => index) }
    })
  }

  async estimate() {
    void this.catchUp()
    if (!this.canConfirm) return
    const payload = this.buildPayload()
    this.error = ''
    await this.#whileBusy(async (current) => {
      const quote = await this.library.api<CastQuote | null>(
        `/task/${this.taskId}/cast-quote`,
        'POST',
        payload,
      )
      if (!current()) return false
      const isPrice = quote && isCredits(quote.totalCharge)
      if (!isPrice || !this.#stillHolds(payload)) throw new Error('QUOTE_CHANGED')
      this.#quoted = payload
      this.quote = quote
      return true
    })
  }

  /**
   * Pays for the very payload that was quoted; true when the dubbing has started. It needs no request id: the service
   * takes one confirmation of a scan and refuses every further one.
   */
  async confirm() {
    void this.catchUp()
    const payload = this.#quoted
    if (!this.canConfirm || !this.quote || !payload) return false
    if (!this.#stillHolds(payload)) {
      this.changed()
      throw new Error('QUOTE_CHANGED')
    }
    const body = { ...payload, expectedTotalCharge: this.quote.totalCharge }
    this.error = ''
    return await this.#whileBusy(async (current) => {
      try {
        const path = `/task/${this.taskId}/cast-confirm`
        const reply = await this.library.api<{ dispatched?: boolean } | null>(path, 'POST', body)
        if (!current()) return false
        if (!reply?.dispatched) throw new Error('CAST_CONFIRM_UNKNOWN')
      } catch (error) {
        if (current()) Object.assign(this, { uncertain: true, quote: undefined, error: messageOf(error) })
        throw error
      }
      this.#draft.clear()
      this.detail!.castStatus = CONFIRMED
      this.quote = undefined
      return true
    })
  }

  /** Asks what became of a failed confirmation; true when the service had taken it. */
  async recover() {
    if (this.busy || !this.taskId) return false
    return await this.#whileBusy(async (current) => {
      const detail = await this.library.api<CastDetail>(`/task/${this.taskId}/cast`)
      if (!current()) return false
      this.uncertain = false
      this.error = ''
      if (detail.castStatus === CONFIRMED) {
        this.#draft.clear()
        this.detail = detail
        return true
      }
      const sameScan = detail.castStatus === AWAITING && (detail.castRevision ?? '') === this.#revision
      if (!sameScan) await this.open(this.taskId)
      return false
    })
  }

  async action(kind: 'cancel' | 'rescan') {
    if (this.busy || !this.detail) return false
    return await this.#whileBusy(async (current) => {
      await this.library.api(`/task/${this.taskId}/cast-${kind}`, 'POST')
      if (current()) this.#draft.clear()
      return current()
    })
  }

  #take(detail: CastDetail) {
    const roles = (detail.roles ?? []).map(roleFromServer)
    const suggested = (detail.clusters ?? []).map(({ speaker, suggestedRoleId }) => [
      speaker,
      roles.find(({ id }) => id === suggestedRoleId)?.key ?? null,
    ])
    const loaded: CastEdits = {
      roles,
      bindings: Object.fromEntries(suggested),
      overrides: {},
      segments: detail.segments ?? [],
    }
    const restored =
      detail.castStatus === AWAITING ? this.#draft.restore(loaded, detail.castRevision ?? '') : undefined
    const { segments, ...edits } = restored ?? loaded
    Object.assign(this, edits, { detail: { ...detail, segments } })
    this.#knownDraft = this.#draft.text()
  }

  #edit(change: () => unknown) {
    void this.catchUp()
    if (!this.editable) return
    change()
    this.changed()
  }

  #editRole(key: string, change: () => Partial<CastRole>) {
    const role = roleByKey(this, key)
    if (role) this.#edit(() => Object.assign(role, change()))
  }

  #stillHolds(payload: CastPayload) {
    return JSON.stringify(payload) === JSON.stringify(this.buildPayload())
  }

  async #whileBusy(work: (current: () => boolean) => Promise<boolean>) {
    const current = this.#latest.follow()
    this.busy = true
    try {
      return await work(current)
    } finally {
      if (current()) this.busy = false
    }
  }
}
