import { playedRange, playingStart } from '@/services/editor/audioBlocks'
import type {
  AudioBlock,
  AudioBlocks,
  EditorProject,
  TimelineKind,
  TimeRange,
} from '@/services/editor/project'
import { rowId } from '@/services/editor/projectValues'

/** One block. Times are ms. */
export interface TimelineItem {
  key: string
  index: number
  start: number
  end: number
  /** Empty for a block that has no text of its own; it then bears its track's name. */
  label: string
}

export interface TimelineTrack {
  kind: TimelineKind
  /** A message key. */
  label: string
  color: string
  items: TimelineItem[]
}

/** Pixels a second. */
export const TIMELINE_SCALE = { min: 12, max: 240, initial: 40, zoom: 1.4 }
const TICK_WIDTH = 44

function audioItems(blocks: AudioBlocks, rangeOf: (block: AudioBlock) => TimeRange) {
  return Object.entries(blocks).map(([key, block], index) => item(key, index, rangeOf(block), block.ttsText))
}

function item(key: string, index: number, [start, end]: TimeRange, label?: string | null): TimelineItem {
  return { key, index, start, end, label: label ?? '' }
}

export function timelineTracks({ clips, rows, tracks, bgm, overlays }: EditorProject): TimelineTrack[] {
  return [
    {
      kind: 'video',
      label: 'videoEditor.originalVideo',
      color: '#526fad',
      items: clips.map(({ id, timelineStart, sourceStart, sourceEnd }, index) =>
        item(id, index, [timelineStart, timelineStart + sourceEnd - sourceStart]),
      ),
    },
    {
      kind: 'subtitle',
      label: 'videoEditor.track.subtitle',
      color: '#7b4eab',
      items: rows.map((row, index) => item(rowId(row, index), index, [row.bg, row.eg], row.targetText)),
    },
    {
      kind: 'voice',
      label: 'videoEditor.dubbingVideo',
      color: '#238478',
      items: audioItems(tracks, playedRange),
    },
    {
      kind: 'background',
      label: 'videoEditor.originalVideoBgm',
      color: '#477e47',
      items: audioItems(bgm, (block) => [playingStart(block), block.eg]),
    },
    {
      kind: 'overlay',
      label: 'videoEditor.textOverlay',
      color: '#a66b31',
      items: overlays.map(({ id, timeRange, text }, index) => item(id, index, timeRange, text)),
    },
  ]
}

/** The whole seconds of a range that get a label, far enough apart to be tapped. */
export function rulerSeconds([fromMs, toMs]: TimeRange, scale: number) {
  const step = Math.max(1, Math.ceil(TICK_WIDTH / scale))
  const first = Math.max(0, Math.floor(fromMs / 1000 / step))
  const last = Math.floor(Math.ceil(toMs / 1000) / step)
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => (first + index) * step)
}
