import { groupBy } from '../groupBy'
import type { TimeRange } from '../project'
import {
  getAudioBindingIds,
  getAudioRelationSubtitleEventIds,
  getAudioTranslationUnitIds,
  getSubtitleAudioBindingIds,
  getSubtitleAudioRunIds,
  getSubtitleEventId,
  getSubtitleRelationAudioS3Ids,
  getSubtitleTranslationUnitIds,
  isLegacyAudio,
  type RelationAudio,
  type RelationSubtitle,
} from './relationIds'

/** Which blocks voice which rows. Every list is in the order of its members' starts. */
export interface RelationGraph {
  subtitleToAudioRefIds: Map<string, string[]>
  audioRefToSubtitleIds: Map<string, string[]>
  audioRefToAudio: Map<string, RelationAudio>
}

/** Edges this close count as the same moment. */
const RELATION_TOLERANCE_MS = 120
const BUCKET_MS = 1000

type Timed = { id: string; timeRange: TimeRange }

export const byStart = <Item extends Timed>(items: Iterable<Item>) =>
  [...items].toSorted((first, second) => first.timeRange[0] - second.timeRange[0])

const idsByStart = (items: Iterable<Timed>) => byStart(items).map(({ id }) => id)

function lookUp<Key>(index: Map<Key, RelationAudio[]>, keys: Key[]) {
  return keys.flatMap((key) => index.get(key) ?? [])
}

/** Links by what rows and blocks say of each other; a row that has no link then, by file, and last by time. */
export function buildSubtitleAudioRelationGraph(
  subtitles: RelationSubtitle[],
  audios: RelationAudio[],
): RelationGraph {
  const voices = new Map(subtitles.map((subtitle) => [subtitle, new Set<RelationAudio>()]))
  const voiced = new Map(audios.map((audio) => [audio, new Set<RelationSubtitle>()]))
  const link = (subtitle: RelationSubtitle, audio: RelationAudio) => {
    voices.get(subtitle)!.add(audio)
    voiced.get(audio)!.add(subtitle)
  }

  const byEventId = subtitlesByEventId(subtitles)
  for (const audio of audios) {
    for (const eventId of getAudioRelationSubtitleEventIds(audio)) {
      if (byEventId.has(eventId)) link(byEventId.get(eventId)!, audio)
    }
  }
  const named = audiosNamedBy(audios)
  for (const subtitle of subtitles) for (const audio of named(subtitle)) link(subtitle, audio)

  const legacy = audios.filter(isLegacyAudio)
  for (const find of [audiosWithFileOf(legacy), audiosDuring(legacy)]) {
    const unlinked = subtitles.filter((subtitle) => voices.get(subtitle)!.size === 0)
    for (const subtitle of unlinked) for (const audio of find(subtitle)) link(subtitle, audio)
  }

  return {
    subtitleToAudioRefIds: new Map([...voices].map(([{ id }, linked]) => [id, idsByStart(linked)])),
    audioRefToSubtitleIds: new Map([...voiced].map(([{ id }, linked]) => [id, idsByStart(linked)])),
    audioRefToAudio: new Map(audios.map((audio) => [audio.id, audio])),
  }
}

function subtitlesByEventId(subtitles: RelationSubtitle[]) {
  const index = new Map<string, RelationSubtitle>()
  for (const [position, subtitle] of subtitles.entries()) {
    index.set(getSubtitleEventId(subtitle, position), subtitle)
    const cueId = subtitle.cueId ?? subtitle.ttsResult?.cueId
    if (cueId) index.set(cueId, subtitle)
  }
  return index
}

function audiosNamedBy(audios: RelationAudio[]) {
  const byBinding = groupBy(audios, getAudioBindingIds)
  const byUnit = groupBy(audios, getAudioTranslationUnitIds)
  const unbound = audios.filter((audio) => getAudioBindingIds(audio).length === 0)
  const byRun = groupBy(unbound, (audio) => [audio.audioInfo.audioRunId])
  return (subtitle: RelationSubtitle) => {
    const bindingIds = getSubtitleAudioBindingIds(subtitle)
    return [
      ...(bindingIds.length > 0
        ? lookUp(byBinding, bindingIds)
        : lookUp(byRun, getSubtitleAudioRunIds(subtitle))),
      ...lookUp(byUnit, getSubtitleTranslationUnitIds(subtitle)),
    ]
  }
}

function audiosWithFileOf(legacy: RelationAudio[]) {
  const byFile = groupBy(legacy, (audio) => [audio.audioInfo.s3Id])
  return (subtitle: RelationSubtitle) => lookUp(byFile, getSubtitleRelationAudioS3Ids(subtitle))
}

/** All that overlap the row, the longest overlap first; else the first that shares an edge with it. */
function audiosDuring(legacy: RelationAudio[]) {
  const byBucket = groupBy(legacy, bucketsOf)
  return (subtitle: RelationSubtitle) => {
    const [start, end] = subtitle.timeRange
    const overlap = ({ timeRange }: Timed) => Math.min(end, timeRange[1]) - Math.max(start, timeRange[0])
    const sharesEdge = ({ timeRange }: Timed) =>
      Math.min(Math.abs(timeRange[0] - start), Math.abs(timeRange[1] - end)) <= RELATION_TOLERANCE_MS
    const near = byStart(new Set(lookUp(byBucket, bucketsOf(subtitle))))
    const overlapping = near.filter((audio) => overlap(audio) > 0).toSorted((a, b) => overlap(b) - overlap(a))
    return overlapping.length > 0 ? overlapping : near.filter(sharesEdge).slice(0, 1)
  }
}

function bucketsOf({ timeRange: [start, end] }: Timed) {
  const first = Math.floor((Math.max(0, start) - RELATION_TOLERANCE_MS) / BUCKET_MS)
  const last = Math.floor((Math.max(start, end) + RELATION_TOLERANCE_MS) / BUCKET_MS)
  return Array.from({ length: last - first + 1 }, (_, index) => first + index)
}
