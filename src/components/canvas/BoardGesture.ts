import type { BoardNode, BoardPoint } from '@/services/canvas/canvasRecords'
import { distance, type BoardViewport } from './BoardViewport'

/** Pixels that a finger may wander on a node and still tap it. */
const DRAG_THRESHOLD = 4

interface Drag {
  key: string
  start: BoardPoint
  origin: BoardPoint
}

interface DraggedNodes {
  /** The node, while it is there and may be moved. */
  movable: (key: string) => BoardNode | undefined
  /** A drag has ended. */
  changed: () => void
}

/** Turns the fingers on the board, or the mouse, into a pan, a pinch or the drag of a node. */
export class BoardGesture {
  /** The last gesture moved something, so its end is no tap. */
  moved = false
  readonly #pointers = new Map<number, BoardPoint>()
  #drag: Drag | undefined
  #movesView = false

  constructor(
    private readonly viewport: BoardViewport,
    private readonly nodes: DraggedNodes,
  ) {}

  get pinching() {
    return this.#pointers.size > 1
  }

  /** A finger has landed on the ground, or, with a key, on a node. */
  press(pointerId: number, point: BoardPoint, key?: string) {
    this.#pointers.set(pointerId, point)
    if (this.#pointers.size > 1) return this.#takeView()
    this.moved = false
    if (key === undefined) return this.#takeView()
    const node = this.nodes.movable(key)
    this.#drag = node && { key, start: point, origin: { ...node.position } }
  }

  move(pointerId: number, point: BoardPoint) {
    if (!this.#pointers.has(pointerId)) return
    this.#pointers.set(pointerId, point)
    if (this.#drag) return this.#dragTo(this.#drag, point)
    if (!this.#movesView) return
    this.viewport.move([...this.#pointers.values()])
    this.moved = true
  }

  /** The fingers that stay go on from where they are. */
  lift(pointerId: number) {
    if (!this.#pointers.delete(pointerId)) return
    this.#takeView()
  }

  #takeView() {
    if (this.#drag && this.moved) this.nodes.changed()
    this.#drag = undefined
    this.#movesView = this.#pointers.size > 0
    this.viewport.begin([...this.#pointers.values()])
  }

  #dragTo({ key, start, origin }: Drag, point: BoardPoint) {
    const node = this.nodes.movable(key)
    if (!node || (!this.moved && distance(start, point) <= DRAG_THRESHOLD)) return
    const { scale } = this.viewport
    this.moved = true
    node.position = { x: origin.x + (point.x - start.x) / scale, y: origin.y + (point.y - start.y) / scale }
  }
}
