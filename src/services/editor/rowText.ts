import type { AudioRun, ManifestV2 } from './manifest'
import type { EditorProject, SubtitleRow, TextPart, TextSide } from './project'
import { isSubtitleOnlyTask, parseJsonField, trackFileId } from './projectValues'
import { editTextParts, joinSubtitleText, partsText } from './textParts'

interface VoiceSnapshot {
  timbreId?: string | number
  timbre?: string | number
  voiceId?: string | number
}

/**
 * Writes a text into a row, and into every row that shows the same piece of a unit. Changed rows are replaced in the
 * list, so a project can share all others with the one before it.
 */
export function editRowText({ rows, manifest }: EditorProject, index: number, side: TextSide, text: string) {
  if (!rows[index]) return
  const row = { ...rows[index] }
  const parts = row[`${side}Parts`]
  if (parts?.length) {
    const planned = manifest ? plannedParts(manifest, parts) : parts
    const newParts = partsText(planned) === text ? planned : editTextParts(parts, text)
    for (const [at, other] of rows.entries()) rows[at] = withSharedParts(other, side, newParts)
    row[`${side}Parts`] = newParts
  }
  row[`${side}Text`] = text
  delete row[`${side}DisplayCues`]
  if (side === 'target') delete row.displayLines
  rows[index] = row
}

/** Writes a whole text into a row, where typing writes it letter by letter. */
export function rewriteRow(project: EditorProject, index: number, side: TextSide, text: string) {
  const old = project.rows[index]![`${side}Text`]
  editRowText(project, index, side, text)
  keepWordsApart(project, index, side, old)
}

/**
 * Rows that show a text between them are joined again as they are. Where an edit took away what stood between two words,
 * the neighbour gets a space.
 */
export function keepWordsApart(project: EditorProject, index: number, side: TextSide, oldText: string) {
  const field = `${side}Text` as const
  const [before, row, after] = [index - 1, index, index + 1].map((at) => project.rows[at])
  const lostSpace = (join: (text: string) => [string, string]) =>
    runTogether(...join(row![field])) && !runTogether(...join(oldText))
  if (continues(before, row, side) && lostSpace((text) => [before![field], text]))
    editRowText(project, index - 1, side, `${before![field]} `)
  if (continues(row, after, side) && lostSpace((text) => [text, after![field]]))
    editRowText(project, index + 1, side, ` ${after![field]}`)
}

const runTogether = (left: string, right: string) => joinSubtitleText(left, right) !== left + right

function continues(first: SubtitleRow | undefined, second: SubtitleRow | undefined, side: TextSide) {
  const [end, start] = [first?.[`${side}Parts`]?.at(-1), second?.[`${side}Parts`]?.[0]]
  return end !== undefined && end.id === start?.id && end.end === start.start
}

/**
 * The parts as the plan has them. A text that is typed back gets them again: gathered in its first part, it would cost the
 * others their voices.
 */
function plannedParts({ translationUnits }: ManifestV2, parts: TextPart[]): TextPart[] {
  return parts.map((part) => {
    const unit = translationUnits.find(({ translationUnitId }) => translationUnitId === part.id)
    return unit ? { ...part, text: unit.translatedText.slice(part.start, part.end) } : part
  })
}

function withSharedParts(row: SubtitleRow, side: TextSide, newParts: TextPart[]): SubtitleRow {
  const parts = row[`${side}Parts`]
  if (!parts?.some((part) => newParts.some(({ id }) => id === part.id))) return row
  const shared = parts.map((part) => ({
    ...(newParts.find(({ id, start, end }) => id === part.id && start === part.start && end === part.end) ??
      part),
  }))
  return { ...row, [`${side}Parts`]: shared, [`${side}Text`]: partsText(shared) }
}

/** The row's voice was made from its present text. Spaces around it can't be heard. */
export function speaksItsText(project: EditorProject, row: SubtitleRow) {
  const text = row.targetText.trim()
  return (row.ttsText ?? '').trim() === text && (text !== '' || !isStillHeard(project, row))
}

/** An emptied row that is also due for a new voice looks as if it had never spoken; only its audio tells. */
function isStillHeard({ manifest, tracks, rows }: EditorProject, row: SubtitleRow) {
  const audioOf = ({ audioRunIds, relatedDestTrackS3Ids }: SubtitleRow) =>
    [(manifest ? audioRunIds : relatedDestTrackS3Ids) ?? []].flat()
  const isOnTimeline = (audio: string | number) =>
    Object.values(tracks).some((block) =>
      manifest ? block.audioRunId === audio : block.ttsText && trackFileId(block) === audio,
    )
  const isShown = (audio: string | number) =>
    rows.some((other) => other.targetText.trim() && audioOf(other).includes(audio))
  return audioOf(row).some((audio) => isOnTimeline(audio) && !isShown(audio))
}

/** The row's text or voice is not the one that its dub was made with. */
export function rowNeedsDubbing(project: EditorProject, index: number) {
  const row = project.rows[index]
  if (!row || isSubtitleOnlyTask(project.task)) return false
  if (!speaksItsText(project, row)) return true
  if (!row.timbre || !project.manifest) return false
  const voicesByRun = runVoices(project.manifest)
  return (row.audioRunIds ?? []).some((id) => {
    const voices = voicesByRun.get(id) ?? []
    return voices.length > 0 && !voices.includes(String(row.timbre))
  })
}

/** A plan never changes, and is asked about for every row at every keystroke. */
const voicesOfPlans = new WeakMap<ManifestV2, Map<string, string[]>>()

function runVoices(manifest: ManifestV2) {
  const voices =
    voicesOfPlans.get(manifest) ?? new Map(manifest.audioRuns.map((run) => [run.runId, voicesOf(run)]))
  voicesOfPlans.set(manifest, voices)
  return voices
}

function voicesOf(run: AudioRun) {
  return [parseJsonField<VoiceSnapshot | VoiceSnapshot[] | null>(run.voiceConfigSnapshot, {})]
    .flat()
    .map((voice) => String(voice?.timbreId ?? voice?.timbre ?? voice?.voiceId ?? ''))
    .filter(Boolean)
}

/** The dub must be made again before the project may be exported. */
export function hasStaleAudio(project: EditorProject) {
  if (isSubtitleOnlyTask(project.task)) return false
  return project.staleAudio || project.rows.some((_, index) => rowNeedsDubbing(project, index))
}

/** The id of the row's own voice, else of the task's; empty without either. */
export const voiceOfRow = ({ task }: EditorProject, row: SubtitleRow) =>
  String(row.timbre || task.timbre || '')
