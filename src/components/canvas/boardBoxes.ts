import type { BoardNode, BoardPoint } from '@/services/canvas/canvasRecords'
import type { BoardBox } from './BoardViewport'

const PLAIN = { width: 240, height: 132 }
const WITH_PICTURE = { width: 264, height: 360 }
/** What a box that grows leaves free before its neighbour. */
const GAP = 20

const hasOutput = ({ data }: BoardNode) =>
  Boolean(data.mediaUrl || data.images?.length || data.artifacts?.length)

/** Where each node is drawn, by key, in world units. One with an output grows for its picture as far as it has room. */
export function boardBoxes(nodes: BoardNode[]) {
  // Plain copies: every pair is compared on each frame of a drag.
  const places = nodes.map(({ position }) => ({ ...position }))
  return new Map<string, BoardBox>(
    nodes.map((node) => [
      node.id,
      { ...node.position, ...(hasOutput(node) ? grownSize(node.position, places) : PLAIN) },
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
