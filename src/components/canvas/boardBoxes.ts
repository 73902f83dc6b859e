import type { BoardNode, BoardPoint } from '@/services/canvas/canvasRecords'
import type { BoardBox } from './BoardViewport'

const PLAIN = { width: 240, height: 132 }
const WITH_PICTURE = { width: 264, height: 360 }
/** What a box that grows leaves free before its neighbour. */
const GAP = 20

/** The picture of a node's output; a sound has none. */
export const coverOf = ({ data }: BoardNode) =>
  data.coverUrl || data.images?.[0]?.url || data.artifacts?.[0]?.coverUrl

/** Where each node is drawn, by key, in world units. One with a picture grows for it as far as it has room. */
export function boardBoxes(nodes: BoardNode[]) {
  // Plain copies: every pair is compared on each frame of a drag.
  const places = nodes.map(({ position }) => ({ ...position }))
  return new Map<string, BoardBox>(
    nodes.map((node) => [
      node.id,
      { ...node.position, ...(coverOf(node) ? grownSize(node.position, places) : PLAIN) },
    ]),
  )
}

function grownSize({ x, y }: BoardPoint, places: BoardPoint[]) {
  let { width, height } = WITH_PICTURE
  for (const other of places) {
    const [right, down] = [other.x - x, other.y - y]
    if (right >= PLAIN.width && Math.abs(down) < WITH_PICTURE.height) width = Math.min(width, right - GAP)
    if (down > 0 && Math.abs(right) < PLAIN.width) height = Math.min(height, down - GAP)
  }
  return { width: Math.max(PLAIN.width, width), height: Math.max(PLAIN.height, height) }
}
