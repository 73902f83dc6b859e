import type { CompositionAudio, CompositionJob, CompositionPiece, CompositionVideo } from '../compositionJob'

export interface Size {
  width: number
  height: number
}

/** A stretch of the output that shows one file. */
export interface Shot {
  path: string
  startMs: number
  endMs: number
  /** The file's time at `startMs`. */
  sourceMs: number
  /** 0 holds one frame. */
  speed: number
  fadeInMs: number
}

/** Bars thinner than this are stretched away. */
const HAIRLINE_PX = 2

export const evenDown = (length: number) => Math.max(2, Math.floor(length / 2) * 2)

/** The job of a text, with the even sides that H.264 needs. */
export function readJob(text: string): CompositionJob {
  const job = JSON.parse(text) as CompositionJob
  const measures = [job.width, job.height, job.durationMs, job.fps]
  const speeds = [...job.videos, ...job.audios].map(({ speed }) => speed)
  if (job.schemaVersion !== 1 || ![...measures, ...speeds].every((value) => value > 0 && value < Infinity))
    throw new Error('NATIVE_EDITOR_FAILED')
  return { ...job, width: evenDown(job.width), height: evenDown(job.height) }
}

export const frameCount = ({ durationMs, fps }: CompositionJob) =>
  Math.max(1, Math.round((durationMs * fps) / 1000))

export const endOf = ({ startMs, sourceStartMs, sourceEndMs, speed }: CompositionPiece) =>
  startMs + (sourceEndMs - sourceStartMs) / speed

/** Everything that is shown, the lowest first. */
export function shotsOf({ videos, frozenTail }: CompositionJob): Shot[] {
  const shots = joined(videos).map((clip) => {
    const { path, startMs, sourceStartMs, speed, fadeInMs = 0 } = clip
    return { path, startMs, endMs: endOf(clip), sourceMs: sourceStartMs, speed, fadeInMs }
  })
  return frozenTail ? [...shots, { ...frozenTail, endMs: Infinity, speed: 0, fadeInMs: 0 }] : shots
}

/** A clip that was split and left in place plays through as one. */
function joined(videos: CompositionVideo[]) {
  const clips: CompositionVideo[] = []
  for (const clip of videos) {
    const last = clips.at(-1)
    const goesOn =
      last?.path === clip.path &&
      last.speed === clip.speed &&
      last.sourceEndMs === clip.sourceStartMs &&
      endOf(last) === clip.startMs
    if (goesOn && !clip.fadeInMs) last.sourceEndMs = clip.sourceEndMs
    else clips.push({ ...clip })
  }
  return clips
}

export const during = <Item extends { startMs: number; endMs: number }>(items: Item[], ms: number) =>
  items.filter(({ startMs, endMs }) => startMs <= ms && ms < endMs)

export const opacityAt = ({ startMs, fadeInMs }: Shot, ms: number) =>
  fadeInMs > 0 ? Math.min(1, (ms - startMs) / fadeInMs) : 1

export const sourceMsAt = ({ sourceMs, startMs, speed }: Shot, ms: number) =>
  sourceMs + Math.max(0, ms - startMs) * speed

/** The shots that can be seen at a time, the lowest first. */
export function visibleShots(shots: Shot[], ms: number) {
  const running = during(shots, ms)
  const covering = running.findLastIndex((shot) => opacityAt(shot, ms) === 1)
  return running.slice(Math.max(0, covering))
}

/** The sound of a job. A job that brings none, as one that only adds subtitles, keeps that of its clips. */
export function soundsOf({ audios, videos }: CompositionJob): CompositionAudio[] {
  if (audios.length) return audios
  return joined(videos).map((clip) => ({
    ...clip,
    kind: 'background',
    volume: 1,
    fadeInMs: clip.fadeInMs ?? 0,
    fadeOutMs: 0,
  }))
}

/** Where a whole picture lies, centred, in a frame. */
export function contain(picture: Size, frame: Size) {
  const scale = Math.min(frame.width / picture.width, frame.height / picture.height)
  const side = (own: number, room: number) => (room - own * scale < HAIRLINE_PX ? room : own * scale)
  const width = side(picture.width, frame.width)
  const height = side(picture.height, frame.height)
  return { x: (frame.width - width) / 2, y: (frame.height - height) / 2, width, height }
}
