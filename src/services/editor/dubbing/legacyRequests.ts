import { uuid4 } from '@/platform/uuid4'
import { blockSpeed, naturalLength, playedLength, playingStart } from '../audioBlocks'
import type { EditorSession } from '../EditorSession'
import type { AudioBlock, EditorProject, SubtitleRow } from '../project'
import { rowId, trackFileId } from '../projectValues'
import { voiceOfRow } from '../rowText'
import type { PlacementContext, PlacementItem, SynthesisBatch, SynthesisRequest } from './synthesis'

type OpenProject = Pick<EditorSession, 'cueTrackKeys'>

const RELATION_MISSING = 'EDITOR_AUDIO_RELATION_MISSING'
const PLACED_BY_SERVICE = 'phase1_5'

const names = (fileIds: number[] | null | undefined, block: AudioBlock) =>
  Boolean(fileIds?.some((id) => String(id) === String(trackFileId(block))))

/** The request that voices the row's block again, with every row that the block covers. */
export function legacySynthesisRequest(
  editor: OpenProject,
  project: EditorProject,
  index: number,
): SynthesisBatch {
  const row = project.rows[index]
  if (!row?.targetText.trim()) throw new Error('videoEditor.noValidSubtitlesToCompose')
  const [key = `app:${uuid4()}`, block] = blockOf(project, row, editor.cueTrackKeys(index)) ?? []
  const indices = [...project.rows.keys()].filter(
    (at) => at === index || (block && covers(block, project.rows[at]!)),
  )
  const rows = indices.map((at) => project.rows[at]!)

  const timbre = voiceOfRow(project, row)
  if (!timbre) throw new Error('videoEditor.pleaseSelectTimbre')
  if (rows.some((other) => voiceOfRow(project, other) !== timbre))
    throw new Error('videoEditor.mergeDifferentSpeakers')

  const start = Math.min(...rows.map(({ bg }) => bg))
  const end = Math.max(...rows.map(({ eg }) => eg))
  const request: SynthesisRequest = {
    text: spokenText(rows),
    timbre,
    language: project.task.destLang ?? '',
    durationMs: end - start,
    placementContext:
      block?.actualPlacementMode === PLACED_BY_SERVICE ? placementContext(project, key) : undefined,
    _legacy: {
      key,
      rows: indices,
      cueIds: indices.map((at) => rowId(project.rows[at]!, at)),
      start,
      end,
      previousAsset: block && trackFileId(block),
    },
  }
  return { requests: [request], count: rows.length }
}

/** The request made anew from the present project; none when it is no longer what the user saw. */
export function renewLegacyRequest(editor: OpenProject, project: EditorProject, approved: SynthesisRequest) {
  const first = approved._legacy?.rows[0]
  if (first === undefined || !project.rows[first]) return undefined
  try {
    const [fresh] = legacySynthesisRequest(editor, project, first).requests
    return shown(fresh!) === shown(approved) ? fresh : undefined
  } catch {
    // Its rows can't be dubbed together any more.
    return undefined
  }
}

function blockOf({ tracks }: EditorProject, row: SubtitleRow, linkedKeys: string[]) {
  const found = Object.entries(tracks).filter(
    ([key, block]) =>
      linkedKeys.includes(key) ||
      names(row.relatedDestTrackS3Ids, block) ||
      names(row.relatedTrackS3Ids, block) ||
      row.relatedTrackIds?.includes(key) ||
      (block.bg === row.bg && block.eg === row.eg),
  )
  if (found.length > 1) throw new Error('editor.severalVoiceBlocks')
  return found[0]
}

function covers(block: AudioBlock, row: SubtitleRow) {
  return (
    names(row.relatedDestTrackS3Ids ?? row.relatedTrackS3Ids, block) ||
    (row.bg >= block.bg && row.eg <= block.eg)
  )
}

/** Rows that show the same piece of a translation speak it once. */
function spokenText(rows: SubtitleRow[]) {
  const pieces = rows.map((row) => (row.targetParts?.length ? JSON.stringify(row.targetParts) : row))
  return rows
    .filter((_, index) => pieces.indexOf(pieces[index]!) === index)
    .map((row) => row.targetText.trim())
    .filter(Boolean)
    .join(' ')
}

function placementContext({ task, tracks }: EditorProject, key: string): PlacementContext {
  const blocks = Object.entries(tracks)
  const allPlaced = blocks.every(([, block]) => block.actualPlacementMode === PLACED_BY_SERVICE)
  if (task.renderTimelineRevision == null || !task.renderTimelinePlanSha256 || !allPlaced) {
    throw new Error(RELATION_MISSING)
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

function placementItem(itemId: string, block: AudioBlock): PlacementItem {
  const naturalDurationMs = Math.max(1, naturalLength(block))
  return {
    itemId,
    synthesisRunId: block.groupId || itemId,
    assetIdentity: [
      's3',
      trackFileId(block),
      block.sourceStart ?? 0,
      block.sourceEnd ?? naturalDurationMs,
    ].join(':'),
    immutableSourceBgMs: block.sourceBg ?? block.bg,
    immutableSourceEgMs: block.sourceEg ?? block.eg,
    naturalDurationMs,
    currentStartMs: playingStart(block),
    currentOccupiedMs: playedLength(block),
    currentSpeed: blockSpeed(block),
    placementUserEdited: block.placementUserEdited === true,
  }
}

/** What the user confirmed of a request. */
function shown({ text, timbre, language, _legacy }: SynthesisRequest) {
  return JSON.stringify([text, timbre, language, _legacy?.rows, _legacy?.cueIds])
}
