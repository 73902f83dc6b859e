import { computed, markRaw } from 'vue'
import type { AudioRenderMode, PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { clampValue } from '@/session/clampValue'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { whileBusy } from '@/session/writeAlone'
import type { ExportSettings } from '../editor-export/exportSettings'
import { pendingRows, trackKeysOf } from './audio/projectRelations'
import { blockSpeed } from './audioBlocks'
import {
  closeLegacySynthesis,
  confirmSynthesis,
  giveUpSynthesis,
  recoverSynthesis,
  recoverSynthesisFit,
} from './dubbing/confirmSynthesis'
import { learnDubs, noteDubbedRows, withKnownDubs } from './dubbing/knownDubs'
import { preparePendingSynthesis, prepareSynthesis } from './dubbing/prepareSynthesis'
import { payloadText } from './editorConfigPayload'
import { alignVoices, assignVoice, tuneBlocks, type VoiceChoice } from './edits/dubEdits'
import { deleteRow, mergeRows, retimeRow, splitRow } from './edits/rowEdits'
import { actionRange, addOverlay, splitClip } from './edits/timelineEdits'
import { exportAudio, exportSubtitles, exportVideo } from './export/exporting'
import { baseFileName } from './export/exportNames'
import { groupSharedSources } from './groupSharedSources'
import { buildCompositionJob } from './job/buildCompositionJob'
import type { EditorProject, EditorSelectionItem, EditorTask, TextSide, TimelineKind } from './project'
import { isSingleVoiceTask, rowId } from './projectValues'
import { hasStaleAudio } from './rowText'
import { discardDraft, persist, removeDraft, restoreDraft } from './session/drafts'
import { asOneStep, beginTextEdit, change, endTextEdit, setText, textEditOf } from './session/editing'
import { EditorState } from './session/EditorState'
import { followRelations } from './session/followRelations'
import { History } from './session/History'
import { restorableBackground, restoreBackground } from './session/media'
import { MediaLeases, type MediaDownloader } from './session/MediaLeases'
import { openProject } from './session/openProject'
import { payloadChanges } from './session/payloadChanges'
import { auditionCue, play, syncPreview } from './session/preview'
import { restoreHistory, save } from './session/saving'
import { deleteSelection, moveGroup, movementBounds, select } from './session/selection'
import { smartSplit } from './session/smartSplit'
import {
  offersChineseComparison,
  retranslate,
  sourceKeyOf,
  toggleChineseComparison,
  translateLanguage,
} from './session/translating'
import { SUBTITLE_TEMPLATES } from './subtitleTemplates'
import type { TextStyle } from './textStyle'
import { applyTemplateStyle } from './textStyles'

/** True while the session is still at the task and the user that an operation began with. */
export type Valid = () => boolean

const PROFILES_OF_EVERY_DEVICE = ['baseline', 'main']

/** One finished task, open for editing. It is the one face to the screens; the logic lies in the folders beside it. */
export class EditorSession extends EditorState {
  readonly history = new History()
  readonly leases: MediaLeases
  readonly #epoch = new Latest()
  readonly #playback = new Latest()

  // Worked out once a change, however often the screens ask.
  readonly #payload = computed(() => (this.project ? payloadText(this.project) : ''))
  readonly #changedSince = payloadChanges(() => this.project)
  readonly #dirty = this.#changedSince(() => this.saved)
  readonly #previewDirty = this.#changedSince(() => this.previewSnapshot)
  readonly #sourceKey = computed(() => (this.project ? sourceKeyOf(this.project) : ''))
  readonly #sourceGroups = computed(() => groupSharedSources(this.project?.rows ?? []))
  readonly #relations = followRelations(() => this.project)
  readonly #pendingRows = computed(() => (this.project ? pendingRows(this.project, this.cueRelations) : []))

  constructor(
    readonly library: AccountLibrary,
    readonly platform: PlatformAdapter,
    private readonly owner: () => number,
    media: MediaDownloader,
  ) {
    super()
    this.leases = new MediaLeases(library, media)
  }

  get engine() {
    return this.platform.editor
  }

  get available() {
    return this.engine?.available() === true
  }

  /** The user that the task was opened for is still signed in. */
  get owned() {
    return this.ownerId > 0 && this.ownerId === this.owner()
  }

  /** The new audio that was paid for and is not part of the project yet. */
  get pendingSynthesis() {
    return this.dubbingOrder?.pending ?? null
  }

  get editable() {
    const occupied = this.loading || this.busy || this.rendering || this.batchingSynthesis
    return this.project !== null && !occupied && !this.uncertain && this.owned
  }

  get editableProject() {
    return this.editable ? this.project : null
  }

  /** The text of the project's save payload. */
  get payload() {
    return this.#payload.value
  }

  get dirty() {
    return this.#dirty.value
  }

  get previewDirty() {
    return this.#previewDirty.value
  }

  get staleAudio() {
    return this.project !== null && hasStaleAudio(this.project)
  }

  get singleVoice() {
    return this.project !== null && isSingleVoiceTask(this.project.task)
  }

  get canUndo() {
    return this.editable && this.history.undoStack.length > 0
  }

  get canRedo() {
    return this.editable && this.history.redoStack.length > 0
  }

  get canRestoreBgm() {
    return Boolean(this.editableProject && restorableBackground(this.editableProject))
  }

  get canCompareChinese() {
    return this.project !== null && offersChineseComparison(this.project.task)
  }

  get comparingChinese() {
    return this.canCompareChinese && this.sourceComparison && this.comparisonKey === this.sourceKey()
  }

  /** The rows whose dubbing is out of date, ascending. */
  get pendingAudioIndices() {
    return this.#pendingRows.value
  }

  /** Fails only when nobody is signed in; every other failure is kept in `error`. */
  async open(taskId: number) {
    // After a broken download another try goes on with the files that have arrived. Once all have, one may be the fault itself.
    const goesOn = taskId === this.taskId && this.owned && this.loadingStage !== 'preview'
    this.#close()
    if (!goesOn) this.leases.keepOnly([])
    if (!this.owner()) throw new Error('LOGIN_REQUIRED')
    this.taskId = taskId
    this.ownerId = this.owner()
    this.loading = true
    const valid = this.follow()
    try {
      await openProject(this, valid)
    } catch (error) {
      if (valid()) this.error = messageOf(error)
    } finally {
      if (valid()) this.loading = false
    }
  }

  /** Closes the task and voids all that is still under way. Drafts stay on the device. */
  clear() {
    this.#close()
    this.leases.keepOnly([])
  }

  #close() {
    this.#epoch.drop()
    if (this.sessionId) this.engine?.cancel(this.sessionId)
    this.closePreview()
    this.leases.stop()
    this.history.clear()
    Object.assign(this, new EditorState())
  }

  // The preview.
  play = () => play(this)
  syncPreview = () => syncPreview(this)
  auditionCue = (row: number) => auditionCue(this, row)

  pause() {
    this.#playback.drop()
    this.auditionIndex = -1
    if (this.sessionId) this.engine?.pause(this.sessionId)
    this.playing = false
  }

  seek(ms: number) {
    if (!this.project) return
    this.currentMs = clampValue(ms, 0, this.project.duration)
    if (this.sessionId) this.engine?.seek(this.sessionId, this.currentMs)
  }

  attach(surface: Element | null) {
    this.surface = surface
    this.engine?.attach(this.sessionId, surface)
  }

  job() {
    if (!this.project) throw new Error('EDITOR_NOT_OPEN')
    return JSON.stringify(buildCompositionJob(this.project, this.leases.paths))
  }

  // Edits and their history.
  change = (edit: (project: EditorProject) => void) => change(this, edit)
  asOneStep = (edits: () => void) => asOneStep(this, edits)
  undo = () => restoreHistory(this, this.history.undoStack, this.history.redoStack)
  redo = () => restoreHistory(this, this.history.redoStack, this.history.undoStack)

  // Unsaved edits on the device.
  draftKey = () => `editor:${this.taskId}`
  persist = () => persist(this)
  removeDraft = () => removeDraft(this)
  restoreDraft = () => restoreDraft(this)
  discardDraft = () => discardDraft(this)

  // Typing.
  text = (row: number, side: TextSide, value: string) => setText(this, row, side, value)
  beginTextEdit = (row: number, side: TextSide) => beginTextEdit(this, row, side)

  inputText(row: number, side: TextSide, value: string) {
    if (textEditOf(this, row, side)) this.text(row, side, value)
  }

  finishTextInput(row: number, side: TextSide, value?: string) {
    if (!textEditOf(this, row, side)) return
    if (value !== undefined) this.text(row, side, value)
    this.endTextEdit()
  }

  endTextEdit = () => endTextEdit(this)

  // Rows.
  time = (row: number, startMs: number, endMs: number) =>
    this.change((project) => retimeRow(project, row, startMs, endMs))
  split = (row: number, position: number, side: TextSide = 'target') =>
    this.change((project) => splitRow(project, row, position, side))
  merge = (row: number) => this.change((project) => mergeRows(project, row))
  deleteRow = (row: number) => this.change((project) => deleteRow(project, row))
  smartSplit = (row: number) => smartSplit(this, row)

  // Translations.
  retranslate = (row: number) => retranslate(this, row)
  translateLanguage = (lang: string) => translateLanguage(this, lang)
  toggleChineseComparison = () => toggleChineseComparison(this)
  translationGroup = (row: number) => this.#sourceGroups.value.find((group) => group.includes(row)) ?? []
  sourceKey = () => this.#sourceKey.value

  comparisonText(index: number) {
    const row = this.project?.rows[index]
    if (!row) return ''
    return (
      (this.comparingChinese ? this.comparisonRows.get(rowId(row, index)) : undefined) ?? row.originalText
    )
  }

  // Style and overlays.
  style = (style: TextStyle) => this.change(({ config }) => (config.style = style))
  overlay = () => this.change(addOverlay)

  template(id: string) {
    const template = SUBTITLE_TEMPLATES.find((one) => one.id === id)
    if (template) this.change(({ config }) => applyTemplateStyle(config.style, template.style))
  }

  // The timeline.
  isSelected = (kind: TimelineKind, key: string) =>
    this.selection.some((item) => item.kind === kind && item.key === key)
  selectAction = (item: EditorSelectionItem) => select(this, item)
  clearSelection = () => void (this.selection = [])
  movementBounds = (item: EditorSelectionItem) => movementBounds(this, item)
  moveActions = (item: EditorSelectionItem, shiftMs: number) => moveGroup(this, item, shiftMs)
  deleteSelection = () => deleteSelection(this)
  splitVideo = (atMs: number) => this.change((project) => splitClip(project, atMs))

  // The dub and the background.
  cueRelations = () => this.#relations.value.graph
  cueTrackKeys = (row: number) => (this.project ? trackKeysOf(this.project, this.cueRelations(), row) : [])
  cueAudioPending = (row: number) => this.pendingAudioIndices.includes(row)
  voice = (row: number, voice: VoiceChoice) => {
    // Rows that were merged since the last save are known by their files only now.
    if (this.project && !this.project.manifest) noteDubbedRows(this.project, this.spokenTexts)
    this.change((project) => assignVoice(project, row, voice))
  }
  alignAudio = () => this.change(alignVoices)
  restoreBgm = () => restoreBackground(this)

  cueAudioSettings(row: number) {
    const [key] = this.cueTrackKeys(row)
    const block = key === undefined ? undefined : this.project?.tracks[key]
    return block && { speed: blockSpeed(block), volume: block.volume ?? 1 }
  }

  setCueAudio(row: number, scope: 'current' | 'all', speed?: number | null, volume?: number | null) {
    this.change((project) =>
      tuneBlocks(
        project,
        scope === 'all' ? Object.keys(project.tracks) : this.cueTrackKeys(row),
        speed,
        volume,
      ),
    )
  }

  // Dubbing again, which costs credits.
  prepareSynthesis = (row: number) => prepareSynthesis(this, row)
  preparePendingSynthesis = () => preparePendingSynthesis(this)
  confirmAllSynthesis = () => confirmSynthesis(this, this.synthesis?.requests ?? [])
  confirmSynthesis = (index = 0) =>
    confirmSynthesis(this, this.synthesis?.requests.slice(index, index + 1) ?? [])
  recoverSynthesis = () => recoverSynthesis(this)
  recoverSynthesisFit = () => recoverSynthesisFit(this)
  closeLegacySynthesis = () => closeLegacySynthesis(this)
  giveUpSynthesis = () => giveUpSynthesis(this)

  // Saving and exporting.
  save = () => save(this)
  exportVideo = (settings?: ExportSettings) => exportVideo(this, settings)
  exportAudio = (mode: AudioRenderMode) => exportAudio(this, mode)
  exportSubtitles = () => exportSubtitles(this)
  exportProfiles = async () => (await this.engine?.exportProfiles?.()) ?? PROFILES_OF_EVERY_DEVICE
  fileName = () => baseFileName(this.project?.task)

  cancelExport() {
    if (this.rendering && this.sessionId) this.engine?.cancel(this.sessionId)
  }

  // From here on: what the session's own parts work with, and no screen.

  follow(): Valid {
    const sameEpoch = this.#epoch.follow()
    return () => sameEpoch() && this.owned
  }

  /** A test that is true until anything pauses the preview. */
  untilPause(): Valid {
    const unpaused = this.#playback.follow()
    return () => unpaused() && this.owned
  }

  whileBusy<Result>(work: (valid: Valid) => Promise<Result>) {
    return whileBusy(this, this.follow(), work)
  }

  /** Work that changes the service's project: after a failure nobody knows what it holds, so editing is locked. */
  changeService<Result>(work: (valid: Valid) => Promise<Result>) {
    this.pause()
    return this.whileBusy((valid) =>
      work(valid).catch((error: unknown) => {
        if (valid()) this.lock(error)
        throw error
      }),
    )
  }

  lock(error: unknown) {
    this.uncertain = true
    this.error = messageOf(error)
  }

  fetchTask() {
    return this.library.api<EditorTask>(`/task/${this.taskId}`)
  }

  show(project: EditorProject) {
    this.project = markRaw(project)
    this.selection = this.selection.filter((item) => actionRange(project, item))
  }

  showSaved(project: EditorProject) {
    learnDubs(this, project)
    // Without a plan, a save is checked against what the service holds, so marks come with edits.
    this.show(project.manifest ? withKnownDubs(project, this.spokenTexts) : project)
    this.saved = this.payload
  }

  showEdited(project: EditorProject) {
    this.show(project)
    this.synthesis = null
    this.pause()
    this.persist()
  }

  closePreview() {
    this.pause()
    if (this.sessionId) this.engine?.close(this.sessionId)
    this.sessionId = ''
    this.previewSnapshot = ''
  }
}
