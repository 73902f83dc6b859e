import { localizedMessage, lookupText, type Locale } from '@/i18n/texts'
import { labelContext } from '@/services/speech/voiceLabels'
import { speaksLanguage } from '@/services/speech/voiceRules'
import { VOICE_TYPES, type VoiceStore, type VoiceTab } from '@/services/speech/VoiceStore'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { VoiceRecord } from '@/session/records'
import { voiceErrorText } from './voiceErrorText'

export type VoiceSheet = '' | 'create' | 'filter' | 'sort' | 'menu' | 'edit' | 'delete' | 'detail'

/** The page's properties that its parts follow. */
export interface VoiceLibraryProps {
  readonly voices: VoiceStore
  readonly owner: number
  readonly locale: Locale
  readonly playingVoice: string
  readonly selecting?: boolean
  readonly selectedId?: string
  readonly excludedIds?: string[]
}

interface VoiceLibraryEvents {
  login: () => void
  audition: (voice: VoiceRecord) => void
  use: (voice: VoiceRecord) => void
  removed: (voice: VoiceRecord) => void
}

/** What the voice library shows and does for as long as it is on the screen. */
export class VoiceLibraryView extends Model {
  sheet: VoiceSheet = ''
  /** The request field whose options the filter sheet shows. */
  filterCategory = 'langList'
  /** The voice of the menu, edit, delete or detail sheet. */
  activeVoice: VoiceRecord | undefined = undefined
  actionError = ''
  relatedOpen = false
  relatedVoices: VoiceRecord[] = []
  relatedLoading = false
  readonly #latestDetail = new Latest()
  #left = false

  constructor(
    readonly props: VoiceLibraryProps,
    readonly events: VoiceLibraryEvents,
  ) {
    super()
  }

  get voices() {
    return this.props.voices
  }

  get labels() {
    return labelContext(this.props.locale)
  }

  get visibleVoices() {
    const { tab, system, mineVoices } = this.voices
    return (tab === 'system' ? system : mineVoices).filter(this.isVisibleVoice)
  }

  get actionErrorText() {
    return voiceErrorText(this.actionError, this.props.locale)
  }

  t = (key: string) => lookupText(key, this.props.locale)

  message = (key: string, params?: Record<string, unknown>) =>
    localizedMessage(`voiceLibrary.${key}`, this.props.locale, params)

  isVisibleVoice = (voice: VoiceRecord) => {
    const { lockedLang } = this.voices
    if (this.props.excludedIds?.includes(voice.id)) return false
    return !lockedLang || speaksLanguage(voice, lockedLang)
  }

  async enter() {
    await Promise.all([this.voices.reload(), this.loadOptions()])
  }

  async loadOptions() {
    this.actionError = ''
    await this.voices.loadOptions().catch((error: unknown) => (this.actionError = messageOf(error)))
  }

  leave() {
    this.#left = true
    this.#latestDetail.drop()
  }

  selectTab = async (tab: VoiceTab) => {
    this.voices.tab = tab
    if (tab === 'system' || this.props.owner) await this.voices.reload()
  }

  clearAllFilters = () => {
    this.voices.filters = {}
    this.voices.keyword = ''
    return this.voices.reload()
  }

  open(sheet: VoiceSheet, voice = this.activeVoice) {
    this.activeVoice = voice
    this.actionError = ''
    this.sheet = sheet
  }

  close = () => {
    this.#latestDetail.drop()
    this.sheet = ''
  }

  chooseVoice = async (voice: VoiceRecord) => {
    if (!this.isVisibleVoice(voice)) return
    if (!this.props.owner) return this.events.login()
    await this.#runVoiceAction(async () => {
      if (voice.activationRequired) await this.voices.activate(voice)
      if (!this.#left) this.events.use(voice)
    })
  }

  saveVoiceEdit = (name: string, description: string) =>
    this.#finishSheet((voice) => this.voices.save(voice, name, description))

  confirmVoiceDelete = () =>
    this.#finishSheet(async (voice) => {
      await this.voices.remove(voice)
      this.events.removed(voice)
    })

  openDetail = async (voice: VoiceRecord) => {
    const current = this.#latestDetail.begin()
    this.open('detail', voice)
    this.relatedOpen = false
    this.relatedVoices = []
    this.relatedLoading = false
    if (this.props.playingVoice !== voice.id) this.events.audition(voice)
    if (this.voices.tab !== 'system') return
    await this.#runVoiceAction(async () => {
      const { collected } = voice
      const detail = await this.voices.detail(voice)
      if (!current()) return
      // A heart that was tapped meanwhile is newer than the reply.
      const heart = voice.collected === collected ? {} : heartOf(voice)
      this.activeVoice = { ...detail, ...heart }
    })
  }

  toggleFavorite = async () => {
    const voice = this.activeVoice!
    if (!this.props.owner) return this.events.login()
    await this.#runVoiceAction(async () => {
      await this.voices.favorite(voice)
      if (this.activeVoice?.id === voice.id) Object.assign(this.activeVoice, heartOf(voice))
    })
  }

  toggleRelated = async () => {
    const voice = this.activeVoice!
    this.relatedOpen = !this.relatedOpen
    if (!this.relatedOpen || voice.type !== VOICE_TYPES.system) return
    const current = this.#latestDetail.follow()
    this.relatedLoading = true
    try {
      const related = await this.voices.related(voice)
      if (current()) this.relatedVoices = related.filter(this.isVisibleVoice)
    } catch (error) {
      if (current()) this.actionError = messageOf(error)
    } finally {
      if (current()) this.relatedLoading = false
    }
  }

  /** The voice some places before or after this one in the list that shows, without those that can't be heard. */
  neighbour(voice: VoiceRecord, delta: number) {
    const audible = this.visibleVoices.filter(({ id, auditionUrl }) => auditionUrl || id === voice.id)
    const position = audible.findIndex(({ id }) => id === voice.id)
    return position < 0 ? undefined : audible[position + delta]
  }

  #finishSheet(write: (voice: VoiceRecord) => Promise<void>) {
    const current = this.#latestDetail.follow()
    return this.#runVoiceAction(async () => {
      await write(this.activeVoice!)
      if (current()) this.close()
    })
  }

  async #runVoiceAction(action: () => Promise<void>) {
    this.actionError = ''
    try {
      await action()
    } catch (error) {
      this.actionError = messageOf(error)
    }
  }
}

const heartOf = ({ collected, collectCount }: VoiceRecord) => ({ collected, collectCount })
