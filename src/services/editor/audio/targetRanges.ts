import type { TimeRange } from '../project'
import type { RelationAudio, RelationSubtitle } from './relationIds'
import {
  buildSubtitleAudioRelationGraph,
  byStart,
  connectedIds,
  type RelationGraph,
} from './subtitleAudioRelations'

/** Rows and blocks that hang together, each in the order of their starts. */
interface ConnectedGroup {
  subtitles: RelationSubtitle[]
  audios: RelationAudio[]
}

/** Where each block should play: over its row, or over its share of the rows that it voices with others. */
export function buildAudioTargetRangeMap(
  subtitles: RelationSubtitle[],
  audios: RelationAudio[],
  graph = buildSubtitleAudioRelationGraph(subtitles, audios),
) {
  const subtitlesById = new Map(subtitles.map((subtitle) => [subtitle.id, subtitle]))
  const subtitleIdsOf = (audio: RelationAudio) => graph.audioRefToSubtitleIds.get(audio.id) ?? []
  const targets = new Map<string, TimeRange>()
  for (const audio of byStart(audios)) {
    if (targets.has(audio.id)) continue
    const [seed] = subtitleIdsOf(audio)
    if (seed === undefined) targets.set(audio.id, [...audio.timeRange])
    else shareSpan(getConnectedSubtitleAudioGroup(seed, subtitlesById, graph), targets)
  }
  return targets
}

export function getConnectedSubtitleAudioGroup(
  seedSubtitleId: string,
  subtitlesById: Map<string, RelationSubtitle>,
  graph: RelationGraph,
): ConnectedGroup {
  const { subtitleIds, audioIds } = connectedIds(seedSubtitleId, graph)
  return {
    subtitles: byStart([...subtitleIds].flatMap((id) => subtitlesById.get(id) ?? [])),
    audios: byStart([...audioIds].flatMap((id) => graph.audioRefToAudio.get(id) ?? [])),
  }
}

/** The blocks follow each other over the rows' whole span, each for a time in proportion to its length. */
function shareSpan({ subtitles, audios }: ConnectedGroup, targets: Map<string, TimeRange>) {
  const spanStart = Math.min(...subtitles.map(({ timeRange }) => timeRange[0]))
  const spanEnd = Math.max(...subtitles.map(({ timeRange }) => timeRange[1]))
  const totalWeight = audios.reduce((sum, audio) => sum + weightOf(audio), 0)
  let cursor = spanStart
  for (const audio of audios) {
    const share = ((spanEnd - spanStart) * weightOf(audio)) / totalWeight
    const end = Math.max(cursor + 1, audio === audios.at(-1) ? spanEnd : Math.round(cursor + share))
    targets.set(audio.id, [cursor, end])
    cursor = end
  }
}

function weightOf({ audioInfo, timeRange }: RelationAudio) {
  return Math.max(audioInfo.duration ?? 0, timeRange[1] - timeRange[0], 1)
}
