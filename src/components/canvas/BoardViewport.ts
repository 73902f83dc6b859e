import type { BoardPoint, BoardSize } from '@/services/canvas/canvasRecords'
import { clampValue } from '@/session/clampValue'
import { Model } from '@/session/Model'

export type BoardBox = BoardPoint & BoardSize

const SMALLEST = 0.2
const LARGEST = 2
/** Pixels that fitting leaves free on each side. */
const MARGIN = 24

const midpoint = (a: BoardPoint, b: BoardPoint) => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 })
export const distance = (a: BoardPoint, b: BoardPoint) => Math.hypot(a.x - b.x, a.y - b.y)

/** Which part of the world the board shows. Points are the board's own pixels. */
export class BoardViewport extends Model {
  /** Where the world's origin lies. */
  x = 0
  y = 0
  /** Pixels for one world unit. */
  scale = 1
  /** The world point that the fingers hold. */
  #anchor: BoardPoint = { x: 0, y: 0 }
  /** Between the two fingers of a pinch when it began; 0 during a pan. */
  #startDistance = 0
  #startScale = 1

  world({ x, y }: BoardPoint) {
    return { x: (x - this.x) / this.scale, y: (y - this.y) / this.scale }
  }

  screen({ x, y }: BoardPoint) {
    return { x: x * this.scale + this.x, y: y * this.scale + this.y }
  }

  /** What lies under the point stays there. */
  zoomAt(scale: number, point: BoardPoint) {
    if (Number.isFinite(scale) && scale > 0) this.#hold(this.world(point), point, scale)
  }

  begin([first = { x: 0, y: 0 }, second]: BoardPoint[]) {
    this.#anchor = this.world(second ? midpoint(first, second) : first)
    this.#startDistance = second ? distance(first, second) : 0
    this.#startScale = this.scale
  }

  move([first, second]: BoardPoint[]) {
    if (first && second && this.#startDistance) {
      const scale = (this.#startScale * distance(first, second)) / this.#startDistance
      this.#hold(this.#anchor, midpoint(first, second), scale)
    } else if (first && !second && !this.#startDistance) {
      this.#hold(this.#anchor, first, this.scale)
    }
  }

  /** Centres the boxes in a view, and never magnifies them. */
  fit(boxes: BoardBox[], width: number, height: number) {
    if (!boxes.length || width <= 0 || height <= 0)
      return this.#hold({ x: 0, y: 0 }, { x: MARGIN, y: MARGIN }, 1)
    const from = { x: Math.min(...boxes.map(({ x }) => x)), y: Math.min(...boxes.map(({ y }) => y)) }
    const to = {
      x: Math.max(...boxes.map((box) => box.x + box.width)),
      y: Math.max(...boxes.map((box) => box.y + box.height)),
    }
    const across = (width - 2 * MARGIN) / Math.max(1, to.x - from.x)
    const down = (height - 2 * MARGIN) / Math.max(1, to.y - from.y)
    this.#hold(midpoint(from, to), { x: width / 2, y: height / 2 }, Math.min(1, across, down))
  }

  #hold(world: BoardPoint, under: BoardPoint, scale: number) {
    this.scale = clampValue(scale, SMALLEST, LARGEST)
    this.x = under.x - world.x * this.scale
    this.y = under.y - world.y * this.scale
  }
}
