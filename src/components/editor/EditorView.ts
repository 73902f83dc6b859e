import { inject, type InjectionKey, watch } from 'vue'
import { type Locale, textOf } from '@/i18n/texts'
import { toast } from '@/platform/dialogs'
import { ServiceError } from '@/platform/ServiceError'
import { DEFAULT_EXPORT_SETTINGS, type ExportProfile } from '@/services/editor-export/exportSettings'
import type { EditorSession } from '@/services/editor/EditorSession'
import type { EditorProject, EditorSelectionItem, TextSide, TimelineKind } from '@/services/editor/project'
import { findRowAgain, isSubtitleOnlyTask } from '@/services/editor/projectValues'
import { timbreDisplayName, voiceDisplayName } from '@/services/speech/voiceLabels'
import type { VoiceStore } from '@/services/speech/VoiceStore'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { VoiceRecord } from '@/session/records'
import { editorErrorText } from './editorErrorText'

export type EditorPane = 'subtitles' | 'timeline' | 'style' | 'overlay' | 'audio'

/** The sheets that the user opens; those of a re-dub or an export follow the session. */
type EditorSheet = 'more' | 'export' | 'deleteSelection' | 'discardDraft' | RowSheet
type RowSheet = 'row' | 'split' | 'deleteRow' | 'retranslate' | 'voice' | 'rowAudio'

export interface TimelineSelectEvent extends EditorSelectionItem {
  /** The block was moved, not tapped. */
  dragging: boolean
}

const PANE_OF_BLOCK: Record<TimelineKind, EditorPane> = {
  subtitle: 'subtitles',
  overlay: 'overlay',
  video: 'timeline',
  voice: 'audio',
  background: 'audio',
}
const SUBSTITUTE_PROFILES: ExportProfile[] = ['Main', 'Baseline', 'High']
/** The user's own doing, which needs no message. */
const CANCELLATIONS = ['EXPORT_CANCELLED', 'UPLOAD_CANCELLED']

/** The page was left or the user's session ended meanwhile, which is no news for the page that follows. */
const cutShort = (error: unknown) =>
  messageOf(error) === 'SESSION_CHANGED' || (error instanceof ServiceError && error.code === 201)

/** What the editor's screen has open, and how it runs what the user asks for. The project is the session's. */
export class EditorView extends Model {
  pane: EditorPane = 'subtitles'
  /** The row that is open for editing. */
  activeRow = 0
  sheet: EditorSheet | undefined
  /** The row that the open sheet is about. */
  sheetRow = -1
  previewHidden = false
  showOriginal = true
  /** A caption box is being dragged. */
  frameInteraction = false
  /** The message of the last action that failed. */
  error = ''
  /** Where the cursor last stood in a translation; a split starts there. */
  lastCursor = { index: -1, position: 0, side: 'target' as TextSide }
  /** The voices chosen here, which the catalogue's lists may no longer hold. */
  pickedVoices: VoiceRecord[] = []

  exportSettings = { ...DEFAULT_EXPORT_SETTINGS }
  /** What the device can encode, in lower case. */
  exportProfiles: string[] = []
  openingExport = false

  constructor(
    readonly editor: EditorSession,
    readonly voices: VoiceStore,
    private readonly currentLocale: () => Locale,
  ) {
    super()
    watch(
      () => editor.project,
      (project, before) => project && before && this.#followRows(before, project),
      { flush: 'sync' },
    )
  }

  get locale() {
    return this.currentLocale()
  }

  /** Tasks that only translate subtitles have no voices. */
  get dubbed() {
    const { project } = this.editor
    return Boolean(project && !isSubtitleOnlyTask(project.task))
  }

  get errorText() {
    const message = this.error || this.editor.error
    return message && editorErrorText(message, this.locale)
  }

  t = (key: string, params?: Record<string, unknown>) => textOf(key, this.locale, params)

  /** Runs what the user asked for and shows its failure. */
  runEditorAction = async (action: () => unknown) => {
    this.error = ''
    try {
      await action()
    } catch (error) {
      const message = messageOf(error)
      if (CANCELLATIONS.includes(message) || (cutShort(error) && !this.editor.project)) return
      this.error = message
      // The recovery sheet tells it by itself, and a toast would cover its buttons.
      if (!this.editor.pendingSynthesis) toast(this.errorText)
    }
  }

  /** Closes the sheet first, so that none stays open over a request. An answer of true shows the `success` text. */
  closeAndRun(action: () => unknown, success?: string) {
    this.close()
    return this.runEditorAction(async () => {
      if ((await action()) === true && success) toast(this.t(success))
    })
  }

  /** Makes an edit and closes the sheet; a refusal leaves it open for another try. */
  runAndClose(edit: () => void) {
    return this.runEditorAction(() => {
      edit()
      this.close()
    })
  }

  /** Makes an edit that the preview shows at once. */
  runAndPreview(edit: () => void) {
    return this.runEditorAction(() => {
      edit()
      return this.editor.syncPreview()
    })
  }

  changeAndPreview(mutator: (project: EditorProject) => void) {
    return this.runAndPreview(() => this.editor.change(mutator))
  }

  open(sheet: EditorSheet, row = -1) {
    this.sheet = sheet
    this.sheetRow = row
  }

  close = () => {
    this.sheet = undefined
  }

  openPane(pane: EditorPane) {
    const { editor } = this
    return this.closeAndRun(async () => {
      this.pane = pane
      if (pane !== 'timeline') editor.pause()
      if (pane !== 'style') return
      // A style is judged on a caption, so one has to be on screen.
      this.previewHidden = false
      await editor.syncPreview()
      const row = editor.project?.rows[this.activeRow] ?? editor.project?.rows[0]
      if (row) editor.seek(row.bg)
    })
  }

  /** Selects a block of the timeline and goes to where it is edited. */
  selectBlock = ({ dragging, ...item }: TimelineSelectEvent) => {
    const { editor } = this
    if (!(dragging && editor.isSelected(item.kind, item.key))) editor.selectAction(item)
    if (editor.multiSelection) return
    if (item.kind === 'subtitle') this.activeRow = item.index ?? 0
    this.pane = PANE_OF_BLOCK[item.kind]
  }

  /** A row that comes or goes before the open one must not take its place. */
  #followRows(before: EditorProject, after: EditorProject) {
    const index = findRowAgain(before, this.activeRow, after)
    if (index >= 0) this.activeRow = index
    this.lastCursor.index = findRowAgain(before, this.lastCursor.index, after)
  }

  openRowAudio(row: number) {
    this.error = this.editor.cueAudioSettings(row) ? '' : 'videoEditor.pleaseComposeAudio'
    if (this.error) return
    this.activeRow = row
    this.open('rowAudio', row)
    this.editor.pause()
  }

  openVoicePicker(row: number) {
    if (!this.editor.editable) return
    this.editor.pause()
    this.open('voice', row)
  }

  useVoice = (voice: VoiceRecord) =>
    this.runAndClose(() => {
      this.editor.voice(this.sheetRow, voice)
      this.pickedVoices = [...this.pickedVoices.filter(({ id }) => id !== voice.id), voice]
    })

  /** The id of the voice that is set for a row; empty for a row that follows its task. */
  voiceId(row: number) {
    const { project, singleVoice } = this.editor
    return `${(singleVoice ? project?.task : project?.rows[row])?.timbre ?? ''}`
  }

  rowVoiceLabel(index: number) {
    const { locale, voices } = this
    const { rows, task } = this.editor.project ?? {}
    const row = rows?.[index]
    const id = `${this.voiceId(index) || row?.timbre || task?.timbre || ''}`
    const voice = [...voices.system, ...voices.mineVoices, ...this.pickedVoices].find(
      (known) => known.id === id,
    )
    const name =
      voiceDisplayName(voice, locale) || timbreDisplayName(row, locale) || timbreDisplayName(task, locale)
    return name || this.t(id ? 'editorSelectedVoice' : 'videoEditor.selectTimbre')
  }

  async openExportSheet() {
    if (this.openingExport) return
    this.openingExport = true
    try {
      this.exportProfiles = await this.editor.exportProfiles()
      const { profile } = this.exportSettings
      const usable = [profile, ...SUBSTITUTE_PROFILES].find((name) =>
        this.exportProfiles.includes(name.toLowerCase()),
      )
      this.exportSettings.profile = usable ?? profile
      this.open('export')
    } finally {
      this.openingExport = false
    }
  }
}

export const EDITOR_VIEW: InjectionKey<EditorView> = Symbol('editor view')

/** The view of the editor screen that a pane or sheet stands in. */
export const useEditorView = () => inject(EDITOR_VIEW)!
