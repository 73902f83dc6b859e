import type { AudioBlock, EditorProject, TimeRange } from './project'
import { trackFileId } from './projectValues'

export const playingStart = (block: AudioBlock) => block.startPlayingTime ?? block.bg

export const blockSpeed = ({ renderSpeed }: Pick<AudioBlock, 'renderSpeed'>) =>
  renderSpeed && renderSpeed > 0 ? renderSpeed : 1

/** How long the part of the file that plays would last at speed 1, in ms. */
export function naturalLength(block: AudioBlock) {
  return (block.sourceEnd ?? block.ttsDuration ?? 0) - (block.sourceStart ?? 0)
}

/** How long a voice block occupies the timeline, in ms. */
export const playedLength = (block: AudioBlock) =>
  block.playingDuration ?? naturalLength(block) / blockSpeed(block)

export function playedRange(block: AudioBlock): TimeRange {
  const start = playingStart(block)
  return [start, start + playedLength(block)]
}

/** The files of the voices and then of the background, each once. */
export function audioFileIds({ tracks, bgm }: EditorProject) {
  return [...new Set([...Object.values(tracks), ...Object.values(bgm)].map(trackFileId))]
}

/** Gives the blocks the volume and fades that the same runs have in `earlier`: the plan knows neither. */
export function takeOverMix(tracks: EditorProject['tracks'], earlier: EditorProject['tracks']) {
  const byRun = new Map(
    Object.values(earlier)
      .toReversed()
      .map((block) => [block.audioRunId, block]),
  )
  for (const block of Object.values(tracks)) {
    const before = byRun.get(block.audioRunId)
    if (!before) continue
    block.volume = before.volume ?? 1
    block.fadeInDuration = before.fadeInDuration ?? undefined
    block.fadeOutDuration = before.fadeOutDuration ?? undefined
  }
}
