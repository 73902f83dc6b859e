import type { CompositionAudio } from '@/platform/compositionJob'
import { clampValue } from '@/session/clampValue'
import { blockSpeed, playingStart } from '../audioBlocks'
import type { AudioBlock, AudioKind, EditorProject } from '../project'
import { ADDED_VOICE, trackFileId } from '../projectValues'
import { auditionSlices } from './auditionSlices'

type BlockTiming = Pick<
  AudioBlock,
  'eg' | 'renderSpeed' | 'ttsDuration' | 'playingDuration' | 'sourceStart' | 'sourceEnd'
> & { start: number; nextStart?: number }

const startOf = (block: AudioBlock) => Math.max(0, playingStart(block))

/** The voices and then the background, each in the order of their starts. */
export function audioItems(project: EditorProject, pathOf: (fileId: number) => string, auditionRow: number) {
  const itemsOf = (kind: AudioKind, blocks: AudioBlock[]) =>
    blocks
      .toSorted((first, second) => playingStart(first) - playingStart(second))
      .flatMap((block, index, sorted) => {
        const start = startOf(block)
        const next = sorted[index + 1]
        const end =
          kind === 'voice'
            ? resolveAudioBlockEndMs({ ...block, start, nextStart: next && startOf(next) })
            : block.eg
        if (end <= start) return []
        const item = itemOf(project, kind, block, end, pathOf)
        return kind === 'voice' && auditionRow >= 0
          ? auditionSlices(project, auditionRow, block, item)
          : [item]
      })
  const addedRows = new Set(
    project.rows.filter(({ manualCreated }) => manualCreated).map(({ cueId }) => cueId),
  )
  const isAdded = (key: string, { relatedSegmentIds }: AudioBlock) =>
    key.startsWith(ADDED_VOICE) || [relatedSegmentIds ?? []].flat().some((id) => addedRows.has(id))
  const voices = Object.entries(project.tracks)
  const voicesOf = (added: boolean) =>
    voices.flatMap(([key, block]) => (isAdded(key, block) === added ? block : []))
  return [
    ...itemsOf('voice', voicesOf(false)),
    // Beside the others: a row that was added inside another's time would cut that one's voice off.
    ...itemsOf('voice', voicesOf(true)),
    ...itemsOf('background', Object.values(project.bgm)),
  ]
}

function itemOf(
  project: EditorProject,
  kind: AudioKind,
  block: AudioBlock,
  endMs: number,
  pathOf: (fileId: number) => string,
): CompositionAudio {
  const startMs = startOf(block)
  const speed = blockSpeed(block)
  const sourceStartMs = block.sourceStart ?? 0
  const heardUntil = sourceStartMs + (Math.min(endMs, project.duration) - startMs) * speed
  const sourceEndMs = Math.min(block.sourceEnd ?? block.ttsDuration ?? Infinity, heardUntil)
  if (!(sourceEndMs > sourceStartMs)) throw new Error('EDITOR_RANGE_INVALID')
  return {
    kind,
    path: pathOf(trackFileId(block)),
    sourceStartMs,
    sourceEndMs,
    startMs,
    speed,
    volume: project.composite.volumeState?.[kind]?.isMute ? 0 : (block.volume ?? 1),
    fadeInMs: block.fadeInDuration ?? 0,
    fadeOutMs: block.fadeOutDuration ?? 0,
  }
}

/** Where a voice ends, in whole ms: the next one cuts it off. */
export function resolveAudioBlockEndMs(timing: BlockTiming) {
  const { start, nextStart } = timing
  return Math.round(clampValue(start + lengthOf(timing), start, nextStart ?? Infinity))
}

function lengthOf(timing: BlockTiming) {
  const { start, eg, sourceStart, sourceEnd, playingDuration, ttsDuration } = timing
  const speed = blockSpeed(timing)
  if (sourceStart != null && sourceEnd != null && sourceEnd > sourceStart)
    return (sourceEnd - sourceStart) / speed
  if (playingDuration && playingDuration > 0) return playingDuration
  if (ttsDuration && ttsDuration > 0) return ttsDuration / speed
  return Math.max(0, eg - start)
}
