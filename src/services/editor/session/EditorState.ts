import { Model } from '@/session/Model'
import type { OpenOrder } from '@/session/OpenOrder'
import type { SpokenTexts } from '../dubbing/knownDubs'
import type { PendingSynthesis, SynthesisBatch } from '../dubbing/synthesis'
import type { EditorProject, EditorSelectionItem, SubtitleRow, TextSide } from '../project'
import type { StoredDraft } from './drafts'

/** A focused text field: all that is typed into it is one step of the history. */
interface TextEdit {
  row: SubtitleRow
  side: TextSide
  /** What it held when it was focused. */
  text: string
  recorded: boolean
}

/** Every field of an editing session, as it is while no task is open. */
export class EditorState extends Model {
  taskId = 0
  /** Whom the project was opened for. */
  ownerId = 0
  /** Not reactive inside and never written to: every change gives a new one. */
  project: EditorProject | null = null
  /** The text of the save payload as the service has it. */
  saved = ''
  textEdit: TextEdit | null = null
  selection: EditorSelectionItem[] = []
  /** A tap adds to the selection. */
  multiSelection = false

  loading = false
  loadingStage: 'project' | 'video' | 'audio' | 'preview' = 'project'
  /** Which of how many audio files was begun last, from 1, and its progress in percent. */
  mediaIndex = 0
  mediaCount = 0
  mediaProgress = 0
  busy = false
  rendering = false
  /** Of the render, in percent. */
  progress = 0
  error = ''
  /** The service may have changed without the session knowing; editing is locked. */
  uncertain = false
  /** The device could not keep the unsaved edits. */
  draftFailed = false
  /** Where the device keeps the edits that the project shows; empty without any. */
  storedDraftKey = ''
  /** Edits of another tab or of an earlier state of the project, the newest first. */
  draftsAside: StoredDraft[] = []

  /** The engine's session; empty without one. */
  sessionId = ''
  surface: Element | null = null
  /** The text of the save payload that the preview plays. */
  previewSnapshot = ''
  currentMs = 0
  playing = false
  ready = false
  buffering = false
  /** The row whose voice is played alone, and where that ends in ms. */
  auditionIndex = -1
  auditionEnd = 0
  /** The engine holds an audition's job in place of the project's. */
  auditionJob = false

  synthesis: SynthesisBatch | null = null
  dubbingOrder: OpenOrder<PendingSynthesis> | undefined = undefined
  batchingSynthesis = false
  /** What is known of the dubbing's audio; see `learnDubs`. */
  spokenTexts: SpokenTexts = {}
  /** The last attempt to recover `pendingSynthesis` failed. */
  recoveryFailed = false
  /** It was asked for once more, and nothing that is paid would be lost by dropping it. */
  mayGiveUp = false

  sourceComparison = false
  /** The originals in Chinese by row id, and the source key that they were fetched for. */
  comparisonRows = new Map<string, string>()
  comparisonKey = ''
}
