import { clampValue } from '@/session/clampValue'
import type { TimeRange } from '../project'
import { ALIGNMENT_RATES } from '../speedRanges'
import { isLegacyAudio, type RelationAudio } from './relationIds'

/** Where a block is to play, and how fast. */
export interface AudioUpdate {
  audioId: string
  timeRange: TimeRange
  renderSpeed: number
  /** It only fits outside the normal rates. */
  isProblematic?: boolean
}

/** A block with the time that is meant for it, in ms. One without a duration only holds its place. */
interface Target {
  audioId: string
  duration: number
  start: number
  end: number
  /** Where the next target starts, or the video ends. */
  limit: number
}

const { min: SLOWEST, max: FASTEST, maximum: FASTEST_IN_NEED } = ALIGNMENT_RATES

const takesPart = (target: Target) => target.duration > 0
const idealRate = ({ duration, start, end }: Target) => duration / (end - start)
const clampRate = (rate: number) => clampValue(rate, SLOWEST, FASTEST)

/**
 * Places the blocks at normal rates where it can: each in its own target, else into the pause after it, else several
 * together. Only then do the tightest ones play faster.
 */
export function smartOptimizedAlign(
  audios: RelationAudio[],
  ranges: Map<string, TimeRange>,
  videoMs: number,
) {
  const targets = sortTargets(audios, ranges, videoMs)
  const updates: AudioUpdate[] = []
  let placed = 0
  for (const [index, target] of targets.entries()) {
    if (index < placed || !takesPart(target)) continue
    const single = fitSingle(target)
    if (single) {
      updates.push(endingInVideo(single, target, videoMs))
      continue
    }
    const rest = targets.slice(index)
    const group = fitGroup(rest)
    updates.push(...(group?.updates ?? splitProblematic(rest, videoMs)))
    placed = index + (group?.size ?? rest.length)
  }
  return {
    updates,
    problematicCount: updates.filter((update) => update.isProblematic).length,
    maxEndTime: Math.max(0, ...updates.map((update) => update.timeRange[1])),
  }
}

function sortTargets(audios: RelationAudio[], ranges: Map<string, TimeRange>, videoMs: number): Target[] {
  return audios
    .flatMap((audio) => {
      const { s3Id, duration = 0 } = audio.audioInfo
      const range = ranges.get(audio.id) ?? (isLegacyAudio(audio) ? ranges.get(String(s3Id)) : undefined)
      return range ? [{ audioId: audio.id, duration, start: range[0], end: range[1] }] : []
    })
    .toSorted((first, second) => first.start - second.start)
    .map((target, index, sorted) => ({ ...target, limit: sorted[index + 1]?.start ?? videoMs }))
}

function fitSingle(target: Target): AudioUpdate | undefined {
  const { audioId, duration, start, end, limit } = target
  const rate = idealRate(target)
  if (rate <= FASTEST) return { audioId, timeRange: [start, end], renderSpeed: clampRate(rate) }
  if (duration / (limit - start) <= FASTEST) return playedAt(target, start, FASTEST)
}

function playedAt({ audioId, duration }: Target, start: number, renderSpeed: number): AudioUpdate {
  return { audioId, timeRange: [start, start + duration / renderSpeed], renderSpeed }
}

function endingInVideo(
  update: AudioUpdate,
  { audioId, duration, start }: Target,
  videoMs: number,
): AudioUpdate {
  if (update.timeRange[1] <= videoMs) return update
  const renderSpeed = duration / (videoMs - start)
  return { audioId, timeRange: [start, videoMs], renderSpeed, isProblematic: renderSpeed > FASTEST }
}

/** The fewest targets from the first on that fit when their blocks play end to end. */
function fitGroup(targets: Target[]) {
  const { start } = targets[0]!
  let total = 0
  for (const [index, target] of targets.entries()) {
    if (!takesPart(target)) continue
    total += target.duration
    if (fits(total, target.limit - start)) {
      return { updates: fitBatch(targets.slice(0, index + 1), start), size: index + 1 }
    }
  }
}

const fits = (duration: number, space: number) => space > 0 && duration / space <= FASTEST

const totalDuration = (targets: Target[]) =>
  targets.filter(takesPart).reduce((sum, target) => sum + target.duration, 0)

/** The blocks end to end at one speed, up to the last one's limit; none when that is too tight. */
function fitBatch(targets: Target[], start: number): AudioUpdate[] {
  const total = totalDuration(targets)
  const space = targets.at(-1)!.limit - start
  if (!fits(total, space)) return []
  let cursor = start
  return targets.filter(takesPart).map((target) => {
    const update = playedAt(target, cursor, clampRate(total / space))
    cursor = update.timeRange[1]
    return update
  })
}

/** Lets the tightest blocks play fast, as few as make all between them fit. */
function splitProblematic(targets: Target[], videoMs: number) {
  const marked = new Set<Target>()
  const segmentFits = (segment: Target[]) => {
    const total = totalDuration(segment)
    return marked.has(segment[0]!) || total === 0 || fits(total, segment.at(-1)!.limit - segment[0]!.start)
  }
  for (const tightest of targets.filter(takesPart).toSorted((a, b) => idealRate(b) - idealRate(a))) {
    marked.add(tightest)
    if (problematicSegments(targets, marked).every(segmentFits)) break
  }

  const updates: AudioUpdate[] = []
  for (const segment of problematicSegments(targets, marked)) {
    const first = segment[0]!
    const cursor = updates.at(-1)?.timeRange[1] ?? targets[0]!.start
    if (marked.has(first)) updates.push({ ...hurried(first, videoMs), isProblematic: true })
    else updates.push(...fitBatch(segment, cursor))
  }
  return updates
}

/** Each marked target alone, and the stretches between them. */
function problematicSegments(targets: Target[], marked: Set<Target>) {
  const segments: Target[][] = []
  for (const target of targets) {
    const open = segments.at(-1)
    if (open && !marked.has(open[0]!) && !marked.has(target)) open.push(target)
    else segments.push([target])
  }
  return segments
}

function hurried(target: Target, videoMs: number) {
  const { audioId, start, end } = target
  const renderSpeed = idealRate(target)
  const update: AudioUpdate =
    renderSpeed > FASTEST_IN_NEED
      ? playedAt(target, start, FASTEST_IN_NEED)
      : { audioId, timeRange: [start, end], renderSpeed }
  return endingInVideo(update, target, videoMs)
}
