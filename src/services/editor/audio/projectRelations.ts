import { naturalLength, playedRange } from '../audioBlocks'
import type { EditorProject } from '../project'
import { isSubtitleOnlyTask, rowId, trackFileId } from '../projectValues'
import { rowNeedsDubbing } from '../rowText'
import type { RelationAudio, RelationSubtitle } from './relationIds'
import { buildSubtitleAudioRelationGraph, connectedIds, type RelationGraph } from './subtitleAudioRelations'

export function relationSubtitles({ rows }: Pick<EditorProject, 'rows'>): RelationSubtitle[] {
  return rows.map((row, index) => ({
    ...row,
    id: rowId(row, index),
    timeRange: [row.bg, row.eg],
    ttsResult: { s3Id: row.destTrackS3Id, subtitleEventId: row.subtitleEventId },
  }))
}

export function relationAudios({ tracks }: Pick<EditorProject, 'tracks'>): RelationAudio[] {
  return Object.entries(tracks).map(([id, block]) => ({
    id,
    timeRange: playedRange(block),
    audioInfo: { ...block, s3Id: trackFileId(block), duration: naturalLength(block) },
  }))
}

export function projectRelations(project: Pick<EditorProject, 'rows' | 'tracks'>) {
  return buildSubtitleAudioRelationGraph(relationSubtitles(project), relationAudios(project))
}

/** The keys of the blocks that voice a row. */
export function trackKeysOf({ rows }: EditorProject, graph: RelationGraph, index: number) {
  const row = rows[index]
  return (row && graph.subtitleToAudioRefIds.get(rowId(row, index))) ?? []
}

/** What can only be dubbed as one without a plan: the indices and keys of all rows and blocks that hang together with a row. */
export function dubbedTogether(
  { rows, tracks }: Pick<EditorProject, 'rows' | 'tracks'>,
  graph: RelationGraph,
  index: number,
) {
  const { subtitleIds, audioIds } = connectedIds(rowId(rows[index]!, index), graph)
  return {
    indices: [...rows.keys()].filter((at) => subtitleIds.has(rowId(rows[at]!, at))),
    keys: Object.keys(tracks).filter((key) => audioIds.has(key)),
  }
}

/** The rows whose voice is out of date, and those that share audio with one. */
export function pendingRows(project: EditorProject, relations: () => RelationGraph) {
  if (isSubtitleOnlyTask(project.task)) return []
  const all = [...project.rows.keys()]
  const changed = new Set(all.filter((index) => rowNeedsDubbing(project, index)))
  if (changed.size === 0) return project.staleAudio ? all : []
  const graph = relations()
  const staleKeys = new Set([...changed].flatMap((index) => trackKeysOf(project, graph, index)))
  return all.filter(
    (index) => changed.has(index) || trackKeysOf(project, graph, index).some((key) => staleKeys.has(key)),
  )
}
