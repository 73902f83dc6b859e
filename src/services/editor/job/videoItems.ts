import type { CompositionJob, CompositionVideo } from '@/platform/compositionJob'
import { clampValue } from '@/session/clampValue'
import type { EditorProject } from '../project'

const MOST_TAIL_PIECES = 10_000

/** The clips, and what fills the picture where the dub outlasts the source video. */
export function videoItems(
  project: EditorProject,
  path: string,
): Pick<CompositionJob, 'videos' | 'frozenTail'> {
  const { task, duration, sourceDuration } = project
  const videos = project.clips.map((clip) =>
    piece(path, clip.sourceStart, clip.sourceEnd, clip.timelineStart),
  )
  if (!task.tailExtended || duration <= sourceDuration) return { videos }
  if (task.tailVisualMode === 'HOLD_STABLE_RANGE') return { videos: [...videos, ...heldTail(project, path)] }
  if (task.tailVisualMode !== 'FREEZE_LAST_FRAME') throw new Error('EDITOR_TAIL_INVALID')
  const frameMs = Number(task.tailFreezeFramePts ?? NaN)
  const sourceMs = Number.isFinite(frameMs) ? frameMs : sourceDuration - 1
  return { videos, frozenTail: { path, startMs: sourceDuration, sourceMs } }
}

/** A calm range of the source, repeated until the end and faded in over the video's last moments. */
function heldTail({ task, duration, sourceDuration }: EditorProject, path: string) {
  const from = Number(task.tailVisualSourceBgMs ?? NaN)
  const to = Number(task.tailVisualSourceEgMs ?? NaN)
  if (!(from >= 0 && to > from && to <= sourceDuration)) throw new Error('EDITOR_TAIL_INVALID')
  const range = to - from
  const longestFade = Math.floor(Math.min(duration - sourceDuration, range) / 2)
  const transition = clampValue(Number(task.tailTransitionMs) || 0, 0, longestFade)
  const firstStart = sourceDuration - transition
  const count = Math.ceil((duration - firstStart) / range)
  if (count > MOST_TAIL_PIECES) throw new Error('EDITOR_TAIL_INVALID')
  return Array.from({ length: count }, (_, index) => {
    const start = firstStart + index * range
    const length = Math.min(range, duration - start)
    return { ...piece(path, from, from + length, start), fadeInMs: index === 0 ? transition : 0 }
  })
}

function piece(path: string, sourceStartMs: number, sourceEndMs: number, startMs: number): CompositionVideo {
  return { path, sourceStartMs, sourceEndMs, startMs, speed: 1, fit: 'contain' }
}
