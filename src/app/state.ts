import { reactive } from 'vue'
import { appLocale } from '@/i18n/texts'
import type { LegalKind } from '@/session/legalPage'
import type { AssetKind, CostQuote, VoiceRecord, WorkRecord } from '@/session/records'
import type { pageRules } from './pages'
import { storedTheme } from './theme'

export type TabName = 'home' | 'agent' | 'assets' | 'voices'
export type PageName = keyof ReturnType<typeof pageRules>
export type DetailSource = 'result' | 'original'

export const TABS: { key: TabName; icon: string }[] = [
  { key: 'home', icon: 'studio' },
  { key: 'agent', icon: 'agent' },
  { key: 'assets', icon: 'my_works' },
  { key: 'voices', icon: 'voice_library' },
]

/** What belongs to the signed-in user and ends with the session. */
export function sessionState() {
  return {
    legalKind: '' as '' | LegalKind,
    toolsOpen: false,
    /** The control whose tap waits for the saved session, as it shows: "account" or the key of a tool. */
    awaited: '',
    submitConfirm: false,
    /** A confirmed task is on its way, from the last checks to the task's id. */
    submitting: false,
    /** Cover addresses by file id. */
    covers: {} as Record<string, string>,
    /** The name shown above the works list when it is narrowed to one asset. */
    workScopeName: '',
    languagePicker: '' as '' | 'original' | 'target',
    sourcePreviewOpen: false,
    quote: null as CostQuote | null,
    quoteLoading: false,
    quoteError: '',
    /** Free erase uses left; null while no free quota is in force. */
    freeRemaining: null as number | null,
    /** The kind of asset that the create screen's library picker offers. */
    assetPicker: '' as '' | AssetKind,
    regionOpen: false,
    voicePickerOpen: false,
    importOpen: false,
    detail: null as WorkRecord | null,
    detailSource: 'result' as DetailSource,
    detailUrl: '',
    detailError: '',
    /** The result can only be had from the editor. */
    detailEdited: false,
    detailLoading: false,
  }
}

/** The screen state of the one page. */
export function createState() {
  /** What stays whoever is signed in. */
  const lasting = {
    page: 'home' as PageName,
    theme: storedTheme(),
    locale: appLocale,
    notice: '',
    showLogin: false,
    accountError: '',
    // The audition player; it stops by itself when the session ends.
    currentVoice: null as VoiceRecord | null,
    /** The voice that is playing, or "task:" and the id of a work. */
    playingVoice: '',
    playingAudioUrl: '',
    audioTime: 0,
    audioDuration: 0,
  }
  return reactive({ ...lasting, ...sessionState() })
}
