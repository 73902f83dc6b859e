import { markRaw } from 'vue'
import { draftPlace } from '@/session/StoredOrder'
import { projectRelations } from '../audio/projectRelations'
import { connectedIds } from '../audio/subtitleAudioRelations'
import type { EditorSession } from '../EditorSession'
import type { ManifestV2 } from '../manifest'
import type { EditorProject } from '../project'
import { rowId, trackFileId } from '../projectValues'
import { hasStaleAudio, rowNeedsDubbing, voiceOfRow } from '../rowText'
import { spokenText } from './legacyRequests'
import { answeredRun, manifestRequests } from './manifestRequests'
import type { SynthesisRequest } from './synthesis'

/** What voice files say and in which voice, by file id; files that say a text together have their ids joined. A file never changes. */
export type SpokenTexts = Record<number | string, string>
type Speech = [file: number | string, text: string]

/** Kept on the device while the task has rows to dub. */
interface Memory {
  texts: SpokenTexts
  /** Given up, but perhaps carried out all the same. */
  givenUp?: SynthesisRequest
}

/** The file of a unit that no run voices yet. */
const NONE = 0

const speechOf = ({ text, timbre, language }: Pick<SynthesisRequest, 'text' | 'timbre' | 'language'>) =>
  JSON.stringify([text, timbre, language])

/**
 * Notes what the audio of a project says that the service has just sent. The service tells that of whole rows only, so the
 * dubbed half of a merged row would be paid for again.
 */
export function learnDubs(editor: EditorSession, project: EditorProject) {
  if (project.staleAudio) return
  const { manifest } = project
  const { texts, givenUp } = recall(editor)
  const spoken = { ...texts, ...editor.spokenTexts }
  const plansSince =
    (manifest?.projectRevision ?? 0) - (givenUp?.manifestRunContext?.expectedProjectRevision ?? 0)
  // Beyond the next plan, the run's new audio may come from another phone and say something else.
  const asked = editor.pendingSynthesis ?? (plansSince === 1 ? givenUp : undefined)
  const answer = manifest && asked && answeredRun(manifest, asked)
  if (answer) spoken[answer.assetS3Id] = speechOf(asked)

  const due = noteDubbedRows(project, spoken)
  editor.spokenTexts = markRaw(spoken)
  // When half of a row is deleted, its audio says more than the service's texts can tell later.
  const isTold = !hasStaleAudio(project) && due.every(([file, text]) => spoken[file] === text)
  remember(editor, {
    texts: isTold ? {} : spoken,
    // The service refuses what was asked for against an earlier plan, so it can't be carried out any more.
    givenUp: plansSince === 0 ? givenUp : undefined,
  })
}

/** Adds what the audio of the dubbed rows says; gives what all should say. */
export function noteDubbedRows(project: EditorProject, spoken: SpokenTexts) {
  const due = dueSpeeches(project)
  const undubbed = due.filter((_, index) => rowNeedsDubbing(project, index))
  const openFiles = new Set([NONE, ...undubbed.flat().map(([file]) => file)])
  for (const [file, text] of due.flat()) if (!openFiles.has(file)) spoken[file] ??= text
  return due.flat()
}

/** The project with those rows marked as dubbed whose audio is known to say all that it should. */
export function withKnownDubs(project: EditorProject, spoken: SpokenTexts): EditorProject {
  if (project.staleAudio || !hasStaleAudio(project)) return project
  const due = dueSpeeches(project)
  const saysAll = (speeches: Speech[]) =>
    speeches.length > 0 && speeches.every(([file, text]) => spoken[file] === text)
  const rows = project.rows.map((row, index) =>
    rowNeedsDubbing(project, index) && saysAll(due[index]!) ? { ...row, ttsText: row.targetText } : row,
  )
  return { ...project, rows }
}

/** The requests whose audio says something else so far. */
export const stillToDub = ({ spokenTexts }: EditorSession, requests: SynthesisRequest[]) =>
  requests.filter((request) => spokenTexts[request._previousAsset ?? NONE] !== speechOf(request))

/** For a save or an undo whose end is not seen here: the service can't tell later what the audio of changed rows says. */
export function rememberDubs(editor: EditorSession) {
  const memory = recall(editor)
  // Another tab may know of newer audio.
  remember(editor, { ...memory, texts: { ...memory.texts, ...editor.spokenTexts } })
}

export const rememberGivenUp = (editor: EditorSession, givenUp: SynthesisRequest) =>
  remember(editor, { ...recall(editor), givenUp })

/** For each row, what its audio should say. */
const dueSpeeches = (project: EditorProject) =>
  project.manifest ? speechesOfUnits(project, project.manifest) : speechesOfBlocks(project)

const speechesOfUnits = (project: EditorProject, manifest: ManifestV2) =>
  project.rows.map((row) =>
    manifestRequests(project, manifest, row).requests.map((request): Speech => [
      request._previousAsset ?? NONE,
      speechOf(request),
    ]),
  )

/** Without a plan, all rows and blocks that hang together say one text. */
function speechesOfBlocks(project: EditorProject) {
  const { rows, tracks, task } = project
  const graph = projectRelations(project)
  const places = new Map(rows.map((row, index) => [rowId(row, index), index]))
  const speeches: Speech[][] = []
  for (const [id, place] of places) {
    if (speeches[place]) continue
    const { subtitleIds, audioIds } = connectedIds(id, graph)
    const indices = [...subtitleIds].map((each) => places.get(each)!).toSorted((a, b) => a - b)
    const together = indices.map((index) => rows[index]!)
    const files = [...audioIds].map((key) => trackFileId(tracks[key]!)).toSorted((a, b) => a - b)
    const voices = new Set(together.map((row) => voiceOfRow(project, row)).filter(Boolean))
    // A split or a merge moves spaces, which can't be heard.
    const text = spokenText(together).replaceAll(/\s/g, '')
    const spoken = { text, timbre: [...voices].join('+'), language: task.destLang ?? '' }
    const speech: Speech = [files.join('+') || NONE, speechOf(spoken)]
    for (const index of indices) speeches[index] = [speech]
  }
  return speeches
}

const memoryOf = ({ platform, ownerId, taskId }: EditorSession) =>
  draftPlace(platform, ownerId, `editor-spoken:${taskId}`)

const recall = (editor: EditorSession): Memory => ({ texts: {}, ...Object(memoryOf(editor).load()) })

function remember(editor: EditorSession, memory: Memory) {
  const isEmpty = Object.keys(memory.texts).length === 0 && !memory.givenUp
  try {
    if (isEmpty) memoryOf(editor).remove()
    else memoryOf(editor).store(memory)
  } catch {
    // Without room on the device, only this visit knows it.
  }
}
