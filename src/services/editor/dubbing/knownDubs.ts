import { markRaw } from 'vue'
import type { EditorSession } from '../EditorSession'
import { groupBy } from '../groupBy'
import type { ManifestV2 } from '../manifest'
import type { EditorProject } from '../project'
import { rowNeedsDubbing, voiceOfRow } from '../rowText'
import { answeredRun, textOf } from './manifestRequests'
import type { SynthesisRequest } from './synthesis'

/** What voice files say and in which voice, by file id. A file never changes. */
export type SpokenTexts = Record<number, string>
type Speech = [file: number, text: string]

/** Kept on the device while the task has rows to dub. */
interface Memory {
  texts: SpokenTexts
  /** Given up, but perhaps carried out all the same. */
  givenUp?: SynthesisRequest
}

/** The file of a unit that no run voices yet. */
const NONE = 0

const speechOf = (text: string, timbre: string, language?: string | null) =>
  JSON.stringify([text, timbre, language || ''])
const askedSpeech = ({ text, timbre, language }: SynthesisRequest) => speechOf(text, timbre, language)

/**
 * The project as the service has it, with those rows marked as dubbed whose audio says all that it should. The service
 * tells that of whole rows only, so the dubbed half of a merged row would be paid for again.
 */
export function withKnownDubs(editor: EditorSession, project: EditorProject): EditorProject {
  const { manifest, rows } = project
  if (!manifest || project.staleAudio) return project
  const { texts, givenUp } = recall(editor)
  const spoken = { ...texts, ...editor.spokenTexts }
  const plansSince = manifest.projectRevision - (givenUp?.manifestRunContext?.expectedProjectRevision ?? 0)
  // Beyond the next plan, the run's new audio may come from another phone and say something else.
  const asked = editor.pendingSynthesis ?? (plansSince === 1 ? givenUp : undefined)
  const answer = asked && answeredRun(manifest, asked)
  if (answer) spoken[answer.assetS3Id] = askedSpeech(asked)

  const due = dueSpeeches(project, manifest)
  const undubbed = due.filter((_, index) => rowNeedsDubbing(project, index))
  const openFiles = new Set([NONE, ...undubbed.flat().map(([file]) => file)])
  for (const [file, text] of due.flat()) if (!openFiles.has(file)) spoken[file] ??= text
  editor.spokenTexts = markRaw(spoken)

  // When half of a row is deleted, its audio says more than the service's texts can tell later.
  const untold = due.flat().filter(([file, text]) => openFiles.has(file) || spoken[file] !== text)
  const known = untold.flatMap(([file]) => (spoken[file] ? [[file, spoken[file]]] : []))
  remember(editor, {
    texts: untold.length > 0 ? { ...texts, ...Object.fromEntries(known) } : {},
    // The service refuses what was asked for against an earlier plan, so it can't be carried out any more.
    givenUp: plansSince === 0 ? givenUp : undefined,
  })

  const saysAll = (speeches: Speech[]) =>
    speeches.length > 0 && speeches.every(([file, text]) => spoken[file] === text)
  const dubbed = new Set(undubbed.filter(saysAll))
  const marked = rows.map((row, index) =>
    dubbed.has(due[index]!) ? { ...row, ttsText: row.targetText } : row,
  )
  return { ...project, rows: marked }
}

/** The requests whose audio says something else so far; all of them when the user wants a dubbed row anew. */
export function stillToDub({ spokenTexts }: EditorSession, requests: SynthesisRequest[]) {
  const open = requests.filter(
    (request) => spokenTexts[request._previousAsset ?? NONE] !== askedSpeech(request),
  )
  return open.length > 0 ? open : requests
}

export const rememberGivenUp = (editor: EditorSession, givenUp: SynthesisRequest) =>
  remember(editor, { ...recall(editor), givenUp })

/** For each row, what the audio of its units should say. */
function dueSpeeches(project: EditorProject, manifest: ManifestV2) {
  const units = new Map(manifest.translationUnits.map((unit) => [unit.translationUnitId, unit]))
  const runs = groupBy(manifest.audioRuns, (run) => run.orderedTranslationUnitIds)
  return project.rows.map((row) =>
    (row.translationUnitIds ?? []).flatMap((unitId): Speech[] => {
      const voiced = runs.get(unitId)
      if (!voiced) return [[NONE, '']]
      return voiced.map(({ assetS3Id, orderedTranslationUnitIds }) => {
        const text = textOf(orderedTranslationUnitIds.flatMap((id) => units.get(id) ?? []))
        return [assetS3Id, speechOf(text, voiceOfRow(project, row), project.task.destLang)]
      })
    }),
  )
}

const keyOf = ({ taskId }: EditorSession) => `editor-spoken:${taskId}`

function recall(editor: EditorSession): Memory {
  const memory = Object(editor.platform.loadDraft?.(editor.ownerId, keyOf(editor)))
  return { texts: {}, ...memory }
}

function remember(editor: EditorSession, memory: Memory) {
  const { platform, ownerId } = editor
  const isEmpty = Object.keys(memory.texts).length === 0 && !memory.givenUp
  if (isEmpty) return platform.removeDraft?.(ownerId, keyOf(editor))
  try {
    platform.storeDraft?.(ownerId, keyOf(editor), memory)
  } catch {
    // Without room on the device, only this visit knows it.
  }
}
