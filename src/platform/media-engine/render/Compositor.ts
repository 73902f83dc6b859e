import type { VideoSample } from 'mediabunny'
import type { CompositionJob } from '../../compositionJob'
import type { MediaShelf } from '../MediaShelf'
import { drawLayers, Reel, type Layer } from '../Reel'
import { Captions } from '../text/Captions'
import { FontShelf } from '../text/FontShelf'
import { paintText } from '../text/paintText'
import { contain, evenDown, shotsOf, type Shot, type Size } from '../timeline'
import { copyFrame } from './copyFrame'
import { Planes } from './Planes'
import { Stamp } from './Stamp'
import { blackOf, isKnownMatrix, toPlanes, USUAL_COLOURS, type Colours } from './toPlanes'

/** Sides that differ by no more are the same: sides are rounded to even numbers on the way. */
const SLACK_PX = 2

/**
 * Makes the frames of an export on the planes that the decoder gives, which is four times as fast as a canvas. It works at
 * the source's size and leaves it to the encoder to make that smaller. Frames that it can't copy are drawn on a canvas and
 * turned into the same planes, so that a file has one colour range from end to end.
 */
export class Compositor {
  readonly #picture: Planes
  #fading?: Planes
  #canvas?: OffscreenCanvasRenderingContext2D

  static async open(job: CompositionJob, media: MediaShelf) {
    const reel = new Reel(media)
    const shots = shotsOf(job)
    const familiesOf = await new FontShelf().prepare(job.overlays)
    const [first] = await reel.layersAt(shots, shots[0]?.startMs ?? 0)
    const { size, colours } = stageFor(job, first?.frame)
    const captions = new Captions(
      job.overlays,
      (text) => new Stamp(paintText(text, familiesOf(text), job, size), colours),
    )
    return new Compositor(reel, shots, captions, colours, size)
  }

  private constructor(
    private readonly reel: Reel,
    private readonly shots: Shot[],
    private readonly captions: Captions<Stamp>,
    private readonly colours: Colours,
    size: Size,
  ) {
    this.#picture = new Planes(size)
  }

  async frameAt(ms: number, durationMs: number) {
    const picture = this.#picture
    const layers = await this.reel.layersAt(this.shots, ms)
    if (layers.every(({ frame }) => this.#canCopy(frame))) await this.#copy(layers)
    else this.#draw(layers)
    for (const stamp of this.captions.at(ms)) stamp.pressOn(picture)
    return new VideoFrame(picture.bytes, {
      format: 'I420',
      codedWidth: picture.width,
      codedHeight: picture.height,
      timestamp: Math.round(ms * 1000),
      duration: Math.round(durationMs * 1000),
      colorSpace: { primaries: 'bt709', transfer: 'bt709', ...this.colours },
    })
  }

  close() {
    this.reel.keepOnly([])
  }

  #canCopy(frame: VideoSample) {
    const colours = plainColours(frame)
    if (colours?.matrix !== this.colours.matrix || colours.fullRange !== this.colours.fullRange) return false
    const { width, height } = evenSize(frame)
    const spare = [this.#picture.width - width, this.#picture.height - height]
    return Math.min(...spare) >= 0 && Math.min(...spare) <= SLACK_PX
  }

  async #copy(layers: Layer[]) {
    if (layers[0]?.opacity !== 1) this.#picture.fill(blackOf(this.colours))
    for (const { frame, opacity } of layers) {
      const target = opacity === 1 ? this.#picture : (this.#fading ??= new Planes(this.#picture))
      const size = evenSize(frame)
      const [x, y] = [(target.width - size.width) / 2, (target.height - size.height) / 2]
      if (x || y) target.fill(blackOf(this.colours))
      await copyFrame(frame, target.part(x - (x % 2), y - (y % 2), size))
      if (opacity < 1) this.#picture.fadeTo(target, opacity)
    }
  }

  #draw(layers: Layer[]) {
    const { width, height } = this.#picture
    this.#canvas ??= new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!
    drawLayers(this.#canvas, layers)
    toPlanes(this.#canvas.getImageData(0, 0, width, height), this.colours, this.#picture)
  }
}

/** The job's picture, enlarged until the source fits in pixel for pixel. A smaller source would blur the texts. */
function stageFor(job: Size, frame: VideoSample | undefined) {
  const colours = frame && plainColours(frame)
  const asJob = { size: { width: job.width, height: job.height }, colours: USUAL_COLOURS }
  if (!colours) return asJob
  const own = evenSize(frame)
  const shown = contain(own, job)
  if (shown.width > own.width + SLACK_PX) return asJob
  const side = (name: keyof Size) => 2 * Math.round((own[name] * job[name]) / shown[name] / 2)
  return { size: { width: side('width'), height: side('height') }, colours }
}

/** A frame's pixels, counted upright. */
function evenSize({ codedWidth, codedHeight, rotation }: VideoSample): Size {
  const [width, height] = rotation % 180 ? [codedHeight, codedWidth] : [codedWidth, codedHeight]
  return { width: evenDown(width), height: evenDown(height) }
}

/** The colours of an everyday frame: 8-bit 4:2:0 with pixels that are square, or all but. Nothing for any other. */
function plainColours(frame: VideoSample): Colours | undefined {
  const { format, flip, colorSpace } = frame
  const stretch = frame.squarePixelWidth - frame.codedWidth + frame.squarePixelHeight - frame.codedHeight
  if ((format !== 'I420' && format !== 'NV12') || flip || Math.abs(stretch) > SLACK_PX) return undefined
  const matrix = colorSpace.matrix ?? USUAL_COLOURS.matrix
  return isKnownMatrix(matrix) ? { matrix, fullRange: colorSpace.fullRange === true } : undefined
}
