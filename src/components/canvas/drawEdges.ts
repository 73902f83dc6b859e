import type { BoardEdge, BoardSize } from '@/services/canvas/canvasRecords'
import type { BoardBox, BoardViewport } from './BoardViewport'

export const EDGE_COLOR = '#a69b90'
const LEAST_BEND = 28
const ARROW = { length: 7, spread: 4 }

/** Draws each edge as a curve with an arrowhead, in the device's own pixels. */
export function drawEdges(
  context: CanvasRenderingContext2D,
  size: BoardSize,
  edges: BoardEdge[],
  boxes: ReadonlyMap<string, BoardBox>,
  viewport: BoardViewport,
) {
  const { canvas } = context
  const ratio = window.devicePixelRatio || 1
  const [width, height] = [Math.round(size.width * ratio), Math.round(size.height * ratio)]
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  context.setTransform(ratio, 0, 0, ratio, 0, 0)
  context.clearRect(0, 0, size.width, size.height)
  context.lineWidth = 2
  context.strokeStyle = EDGE_COLOR

  for (const edge of edges) {
    const [source, target] = [boxes.get(edge.source), boxes.get(edge.target)]
    if (!source || !target) continue
    const from = viewport.screen({ x: source.x + source.width, y: source.y + source.height / 2 })
    const to = viewport.screen({ x: target.x, y: target.y + target.height / 2 })
    const bend = Math.max(LEAST_BEND, Math.abs(to.x - from.x) / 2)
    context.beginPath()
    context.moveTo(from.x, from.y)
    context.bezierCurveTo(from.x + bend, from.y, to.x - bend, to.y, to.x, to.y)
    context.moveTo(to.x - ARROW.length, to.y - ARROW.spread)
    context.lineTo(to.x, to.y)
    context.lineTo(to.x - ARROW.length, to.y + ARROW.spread)
    context.stroke()
  }
}
