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

function lookUp<Key, Item>(index: Map<Key, Item[]>, keys: Key[]) {
  return keys.flatMap((key) => index.get(key) ?? [])
}

/**
 * Links by what rows and blocks say of each other; a row that names no binding, run or unit, by file. Time ties only what
 * is left on both sides: a row that was added inside another's time has no part in its voice.
 */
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

  const legacy = audios.filter(isLegacyAudio)
  const named = audiosNamedBy(audios)
  const withFile = audiosWithFileOf(legacy)
  for (const subtitle of subtitles) {
    const byId = named(subtitle)
    for (const audio of byId.length > 0 ? byId : withFile(subtitle)) link(subtitle, audio)
  }
  const byEventId = subtitlesByEventId(subtitles)
  for (const audio of audios) {
    for (const eventId of getAudioRelationSubtitleEventIds(audio)) {
      if (byEventId.has(eventId)) link(byEventId.get(eventId)!, audio)
    }
  }

  const silent = subtitles.filter((subtitle) => voices.get(subtitle)!.size === 0)
  const unclaimed = legacy.filter((audio) => voiced.get(audio)!.size === 0)
  const audioNear = closestInTime(unclaimed)
  for (const subtitle of silent) {
    const audio = audioNear(subtitle)
    if (audio) link(subtitle, audio)
  }
  const subtitleNear = closestInTime(silent)
  for (const audio of unclaimed.filter((one) => voiced.get(one)!.size === 0)) {
    const subtitle = subtitleNear(audio)
    if (subtitle && overlap(subtitle, audio) > 0) link(subtitle, audio)
  }

  return {
    subtitleToAudioRefIds: new Map([...voices].map(([{ id }, linked]) => [id, idsByStart(linked)])),
    audioRefToSubtitleIds: new Map([...voiced].map(([{ id }, linked]) => [id, idsByStart(linked)])),
    audioRefToAudio: new Map(audios.map((audio) => [audio.id, audio])),
  }
}

/** All that hang together with a row: the blocks that voice it, the rows that these voice as well, and so on. */
export function connectedIds(subtitleId: string, graph: RelationGraph) {
  const subtitleIds = new Set([subtitleId])
  const audioIds = new Set<string>()
  // A set also visits what is added to it on the way.
  for (const id of subtitleIds) {
    for (const audioId of graph.subtitleToAudioRefIds.get(id) ?? []) {
      audioIds.add(audioId)
      for (const linked of graph.audioRefToSubtitleIds.get(audioId) ?? []) subtitleIds.add(linked)
    }
  }
  return { subtitleIds, audioIds }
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

const overlap = ({ timeRange: first }: Timed, { timeRange: second }: Timed) =>
  Math.min(first[1], second[1]) - Math.max(first[0], second[0])

const sharesEdge = ({ timeRange: first }: Timed, { timeRange: second }: Timed) =>
  Math.min(Math.abs(first[0] - second[0]), Math.abs(first[1] - second[1])) <= RELATION_TOLERANCE_MS

/** Finds the item that overlaps another's time the longest; else the first that shares an edge with it. */
function closestInTime<Item extends Timed>(items: Item[]) {
  const byBucket = groupBy(items, bucketsOf)
  return (other: Timed) => {
    const near = byStart(new Set(lookUp(byBucket, bucketsOf(other))))
    const [longest] = near.toSorted((a, b) => overlap(b, other) - overlap(a, other))
    return longest && overlap(longest, other) > 0 ? longest : near.find((item) => sharesEdge(item, other))
  }
}

function bucketsOf({ timeRange: [start, end] }: Timed) {
  const first = Math.floor((Math.max(0, start) - RELATION_TOLERANCE_MS) / BUCKET_MS)
  const last = Math.floor((Math.max(start, end) + RELATION_TOLERANCE_MS) / BUCKET_MS)
  return Array.from({ length: last - first + 1 }, (_, index) => first + index)
}
