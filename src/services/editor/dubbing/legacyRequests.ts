import { uuid4 } from '@/platform/uuid4'
import { dubbedTogether } from '../audio/projectRelations'
import { blockSpeed, naturalLength, playedLength, playingStart } from '../audioBlocks'
import type { EditorSession } from '../EditorSession'
import type { AudioBlock, EditorProject, SubtitleRow } from '../project'
import { ADDED_VOICE, rowId, trackFileId } from '../projectValues'
import type { SynthesisRequest } from './synthesis'

const PLACED_BY_SERVICE = 'phase1_5'

/** The request for one audio in place of all that voices the row, with every row that these blocks speak. */
export function legacySynthesisRequest(editor: EditorSession, project: EditorProject, index: number) {
  const { indices, keys } = dubbedTogether(project, editor.cueRelations(), index)
  const [key = `${ADDED_VOICE}${uuid4()}`, ...replaced] = keys
  const rows = indices.map((at) => project.rows[at]!)
  const start = Math.min(...rows.map(({ bg }) => bg))
  const end = Math.max(...rows.map(({ eg }) => eg))
  const request: SynthesisRequest = {
    text: spokenText(rows),
    timbre: voiceOf(project, rows),
    language: project.task.destLang ?? '',
    durationMs: end - start,
    placementContext:
      project.tracks[key]?.actualPlacementMode === PLACED_BY_SERVICE
        ? placementContext(project, key)
        : undefined,
    _legacy: {
      key,
      replaced,
      rows: indices,
      cueIds: indices.map((at) => rowId(project.rows[at]!, at)),
      start,
      end,
    },
  }
  return { requests: [request], count: rows.length }
}

/** A row without a voice of its own follows those that it is dubbed with. */
function voiceOf(project: EditorProject, rows: SubtitleRow[]) {
  const [voice = '', ...others] = new Set(rows.flatMap((row) => (row.timbre ? String(row.timbre) : [])))
  if (others.length > 0) throw new Error('videoEditor.mergeDifferentSpeakers')
  return voice || String(project.task.timbre || '')
}

/** Rows that show the same piece of a translation speak it once. */
export function spokenText(rows: SubtitleRow[]) {
  const pieces = rows.map((row) => (row.targetParts?.length ? JSON.stringify(row.targetParts) : row))
  return rows
    .filter((_, index) => pieces.indexOf(pieces[index]!) === index)
    .map((row) => row.targetText.trim())
    .filter(Boolean)
    .join(' ')
}

export type PlacementContext = ReturnType<typeof placementContext>

/** The whole timeline of a legacy project that the service placed, and which of its items is voiced again. */
function placementContext({ task, tracks }: EditorProject, key: string) {
  const blocks = Object.entries(tracks)
  const allPlaced = blocks.every(([, block]) => block.actualPlacementMode === PLACED_BY_SERVICE)
  if (task.renderTimelineRevision == null || !task.renderTimelinePlanSha256 || !allPlaced) {
    throw new Error('EDITOR_AUDIO_RELATION_MISSING')
  }
  return {
    expectedTimelineRevision: task.renderTimelineRevision,
    expectedTimelinePlanSha256: task.renderTimelinePlanSha256,
    candidateItemId: itemIdOf(key, tracks[key]!),
    items: blocks
      .map(([each, block]) => placementItem(itemIdOf(each, block), block))
      .toSorted((a, b) => a.immutableSourceBgMs - b.immutableSourceBgMs || (a.itemId < b.itemId ? -1 : 1)),
  }
}

const itemIdOf = (key: string, block: AudioBlock) => block.dubUnitId || `clip:${key}`

/** One voice block, as the service's placement sees it. Times are ms. */
function placementItem(itemId: string, block: AudioBlock) {
  const naturalDurationMs = Math.max(1, naturalLength(block))
  const [start, end] = [block.sourceStart ?? 0, block.sourceEnd ?? naturalDurationMs]
  return {
    itemId,
    synthesisRunId: block.groupId || itemId,
    assetIdentity: `s3:${trackFileId(block)}:${start}:${end}`,
    immutableSourceBgMs: block.sourceBg ?? block.bg,
    immutableSourceEgMs: block.sourceEg ?? block.eg,
    naturalDurationMs,
    currentStartMs: playingStart(block),
    currentOccupiedMs: playedLength(block),
    currentSpeed: blockSpeed(block),
    placementUserEdited: block.placementUserEdited === true,
  }
}
