import { uuid4 } from '@/platform/uuid4'
import { deepCopy } from '@/session/jsonValues'
import { playedRange, playingStart } from '../audioBlocks'
import type { EditorProject, EditorSelectionItem, TimelineKind, TimeRange, VideoClip } from '../project'
import { rowId } from '../projectValues'
import { DEFAULT_OVERLAY_STYLE } from '../textStyles'

/** An item of the timeline: where it lies, and how it is shifted. */
interface Placed {
  range: TimeRange
  move: (shiftMs: number) => void
}

const NEW_OVERLAY_FRAME = { x: 0.1, y: 0.25, w: 0.8, h: 0.15 }

const clipEnd = (clip: VideoClip) => clip.timelineStart + clip.sourceEnd - clip.sourceStart

const PLACED: Record<TimelineKind, (project: EditorProject, key: string) => Placed | undefined> = {
  subtitle({ rows }, key) {
    const row = rows.find((one, index) => rowId(one, index) === key)
    if (!row) return undefined
    const { bg, eg } = row
    return {
      range: [bg, eg],
      move: (shift) => Object.assign(row, { bg: bg + shift, eg: eg + shift, timingUserEdited: true }),
    }
  },
  video({ clips }, key) {
    const clip = clips.find(({ id }) => id === key)
    return (
      clip && { range: [clip.timelineStart, clipEnd(clip)], move: (shift) => (clip.timelineStart += shift) }
    )
  },
  overlay({ overlays }, key) {
    const overlay = overlays.find(({ id }) => id === key)
    if (!overlay) return undefined
    const [start, end] = overlay.timeRange
    return { range: [start, end], move: (shift) => (overlay.timeRange = [start + shift, end + shift]) }
  },
  voice({ tracks }, key) {
    const block = tracks[key]
    if (!block) return undefined
    const start = playingStart(block)
    return {
      range: playedRange(block),
      move: (shift) => Object.assign(block, { startPlayingTime: start + shift, placementUserEdited: true }),
    }
  },
  background({ bgm }, key) {
    const block = bgm[key]
    if (!block) return undefined
    const start = playingStart(block)
    return {
      range: [start, block.eg],
      move(shift) {
        block.startPlayingTime = start + shift
        block.bg += shift
        block.eg += shift
        block.placementUserEdited = true
      },
    }
  },
}

const placed = (project: EditorProject, { kind, key }: EditorSelectionItem) => PLACED[kind](project, key)

/** Where an item lies on the timeline; none when it is gone. */
export const actionRange = (project: EditorProject, item: EditorSelectionItem) => placed(project, item)?.range

/** The lowest and the highest shift, in whole ms, that keep all the items on the timeline. */
export function shiftBounds(project: EditorProject, items: EditorSelectionItem[]): TimeRange | undefined {
  const ranges = items.map((item) => actionRange(project, item))
  if (!ranges.every((range) => range !== undefined)) return undefined
  return [
    0 - Math.floor(Math.min(...ranges.map(([start]) => start))),
    Math.floor(project.duration - Math.max(...ranges.map(([, end]) => end))),
  ]
}

export function moveItems(project: EditorProject, items: EditorSelectionItem[], shiftMs: number) {
  const shift = Math.round(shiftMs)
  const bounds = shiftBounds(project, items)
  if (!bounds || !(shift >= bounds[0] && shift <= bounds[1])) throw new Error('EDITOR_RANGE_INVALID')
  for (const item of items) placed(project, item)?.move(shift)
}

/** Deletes the items, but never the last video clip; tells whether that one had to stay. */
export function deleteEditorActions(project: EditorProject, items: EditorSelectionItem[]) {
  const keysOf = (kind: TimelineKind) =>
    new Set(items.filter((item) => item.kind === kind).map(({ key }) => key))
  const rowIds = keysOf('subtitle')
  const overlayIds = keysOf('overlay')
  project.rows = project.rows.filter((row, index) => !rowIds.has(rowId(row, index)))
  project.overlays = project.overlays.filter(({ id }) => !overlayIds.has(id))
  for (const key of keysOf('voice')) delete project.tracks[key]
  for (const key of keysOf('background')) delete project.bgm[key]
  for (const key of keysOf('video')) {
    if (project.clips.length <= 1) return { keptLastClip: true }
    project.clips = project.clips.filter(({ id }) => id !== key)
  }
  return { keptLastClip: false }
}

export function splitClip({ clips }: EditorProject, atMs: number) {
  const index = clips.findIndex((clip) => clip.timelineStart < atMs && atMs < clipEnd(clip))
  const clip = clips[index]
  if (!clip) return
  const cut = clip.sourceStart + atMs - clip.timelineStart
  clips.splice(
    index,
    1,
    { ...clip, sourceEnd: cut },
    { ...clip, id: uuid4(), sourceStart: cut, timelineStart: atMs },
  )
}

/** An empty text over the whole video, above all others. */
export function addOverlay({ overlays, duration }: EditorProject) {
  overlays.push({
    id: uuid4(),
    text: '',
    timeRange: [0, duration],
    frame: { ...NEW_OVERLAY_FRAME },
    angle: 0,
    z: Math.max(0, ...overlays.map(({ z }) => z)) + 1,
    style: deepCopy(DEFAULT_OVERLAY_STYLE),
  })
}
