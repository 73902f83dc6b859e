import type { VideoSample } from 'mediabunny'
import { FrameReader } from './FrameReader'
import type { MediaShelf } from './MediaShelf'
import { contain, opacityAt, sourceMsAt, visibleShots, type Shot } from './timeline'

export interface Layer {
  frame: VideoSample
  opacity: number
}

/** The shot after a cut is decoded this long before it, so that the picture doesn't halt there. */
const LOOK_AHEAD_MS = 700

const keyOf = ({ path, startMs, sourceMs, speed }: Shot) => `${path} ${startMs} ${sourceMs} ${speed}`

/** The shots that begin at the next cut, when that is near. */
function afterNextCut(shots: Shot[], ms: number) {
  const near = shots.filter(({ startMs }) => startMs > ms && startMs <= ms + LOOK_AHEAD_MS)
  const cutMs = Math.min(...near.map(({ startMs }) => startMs))
  return visibleShots(near, cutMs)
}

/** The video frames of a job by time, with a decoder for each shot in sight. */
export class Reel {
  readonly #readers = new Map<string, FrameReader>()

  constructor(private readonly media: MediaShelf) {}

  /** What is seen at a time, the lowest first. The frames live until the next call. */
  layersAt(shots: Shot[], ms: number): Promise<Layer[]> {
    const visible = visibleShots(shots, ms)
    const coming = afterNextCut(shots, ms)
    this.keepOnly([...visible, ...coming])
    for (const shot of coming) {
      // A failure is met again when the shot is due.
      if (!this.#readers.has(keyOf(shot))) this.#frameOf(shot, ms).catch(() => {})
    }
    return Promise.all(
      visible.map(async (shot) => ({ frame: await this.#frameOf(shot, ms), opacity: opacityAt(shot, ms) })),
    )
  }

  /** Gives back the decoders of all other shots. */
  keepOnly(shots: Shot[]) {
    const needed = new Set(shots.map(keyOf))
    for (const [key, reader] of this.#readers) {
      if (needed.has(key)) continue
      reader.close()
      this.#readers.delete(key)
    }
  }

  #frameOf(shot: Shot, ms: number) {
    const reader = this.#readers.get(keyOf(shot)) ?? new FrameReader(this.media.video(shot.path))
    this.#readers.set(keyOf(shot), reader)
    return reader.frameAt(sourceMsAt(shot, ms))
  }
}

/** Fills a canvas with the layers, each upright, whole and centred, on black. */
export function drawLayers(context: OffscreenCanvasRenderingContext2D, layers: Layer[]) {
  const { canvas } = context
  context.fillStyle = '#000'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.imageSmoothingQuality = 'medium'
  for (const { frame, opacity } of layers) {
    const { x, y, width, height } = contain(
      { width: frame.displayWidth, height: frame.displayHeight },
      canvas,
    )
    context.globalAlpha = opacity
    frame.draw(context, x, y, width, height)
  }
  context.globalAlpha = 1
}
