import { Line } from './Line'
import { MediaShelf } from './MediaShelf'
import { Projection } from './preview/Projection'
import { renderFile, type RenderOrder } from './render/renderFile'
import { keepPacketTimes } from './sound/keepPacketTimes'
import type { PageOperations } from './startWorker'

keepPacketTimes()

const media = new MediaShelf((path) => page.call('file', path))
const projection = new Projection(media)

const operations = {
  load: (job: string) => projection.load(job),
  useCanvas: (canvas: OffscreenCanvas) => projection.useCanvas(canvas),
  resize: (width: number, height: number) => projection.resize(width, height),
  show: (ms: number) => projection.show(ms),
  cueSound: (ms: number) => projection.cueSound(ms),
  nextSound: (frames: number) => projection.nextSound(frames),
  render: (order: RenderOrder) =>
    renderFile(order, media, (fraction) => void page.call('progress', fraction)),
}

export type WorkerOperations = typeof operations

const page: Line<PageOperations> = new Line(self as unknown as Worker, operations)
