import type { CompositionJob } from '../../compositionJob'
import type { MediaShelf } from '../MediaShelf'
import { drawLayers, Reel } from '../Reel'
import { Mixer } from '../sound/Mixer'
import { Captions } from '../text/Captions'
import { FontShelf, type FamiliesOf } from '../text/FontShelf'
import { paintText, type PaintedText } from '../text/paintText'
import { contain, readJob, shotsOf, soundsOf, type Shot, type Size } from '../timeline'
import { Turns } from '../Turns'

interface Loaded {
  job: CompositionJob
  shots: Shot[]
  familiesOf: FamiliesOf
  /** Painted for the canvas at its present size. */
  captions?: Captions<PaintedText>
}

/** The worker's side of a preview: it draws the picture of any time and mixes the sound. The page keeps the clock. */
export class Projection {
  readonly #fonts = new FontShelf()
  readonly #reel: Reel
  readonly #loads = new Turns()
  readonly #sounds = new Turns()
  #loaded?: Loaded
  #context?: OffscreenCanvasRenderingContext2D
  /** Device pixels that the picture may take. */
  #room: Size = { width: 320, height: 320 }
  #mixer?: Mixer

  constructor(private readonly media: MediaShelf) {
    this.#reel = new Reel(media)
  }

  /** A job that can't be prepared leaves the last one in place. */
  load(text: string) {
    return this.#loads.take(async () => {
      const job = readJob(text)
      const shots = shotsOf(job)
      for (const path of new Set(shots.map((shot) => shot.path))) await this.media.video(path)
      this.#loaded = { job, shots, familiesOf: await this.#fonts.prepare(job.overlays) }
      return { durationMs: job.durationMs, fps: job.fps, previewStartMs: job.previewStartMs }
    })
  }

  useCanvas(canvas: OffscreenCanvas) {
    this.#context = canvas.getContext('2d')!
  }

  resize(width: number, height: number) {
    this.#room = { width, height }
  }

  /** One call at a time: the next one takes the frames of this one away. */
  async show(wantedMs: number) {
    const loaded = this.#loaded
    const context = this.#context
    if (!loaded || !context) return
    const { job, shots, familiesOf } = loaded
    // At the very end the last picture stays.
    const ms = Math.max(0, Math.min(wantedMs, job.durationMs - 1))
    const layers = await this.#reel.layersAt(shots, ms)

    const { canvas } = context
    const fitted = contain(job, this.#room)
    const size = { width: Math.ceil(fitted.width), height: Math.ceil(fitted.height) }
    if (canvas.width !== size.width || canvas.height !== size.height) {
      Object.assign(canvas, size)
      loaded.captions = undefined
    }
    loaded.captions ??= new Captions(job.overlays, (text) => paintText(text, familiesOf(text), job, size))
    drawLayers(context, layers)
    for (const text of loaded.captions.at(ms)) context.drawImage(text.context.canvas, text.x, text.y)
  }

  /** Makes `nextSound` go on from a time. */
  cueSound(ms: number) {
    return this.#sounds.take(async () => {
      await this.#mixer?.close()
      this.#mixer = new Mixer(soundsOf(this.#loaded!.job), this.media, ms)
    })
  }

  nextSound(frames: number) {
    return this.#sounds.take(() => this.#mixer!.next(frames))
  }
}
