import type { Board, BoardEdge, BoardNode, BoardPoint, BoardSize } from './canvasRecords'

const MARGIN = 80
const NODE_GAP = 48
const LAYER_GAP = 120

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)

/** The room that the layout leaves for a node. */
export function nodeSize({ dimensions, data }: BoardNode): BoardSize {
  if (dimensions?.width && dimensions.height) return dimensions
  const assets = data.resourceAssets?.length ?? 0
  const outputs = Math.max(data.images?.length ?? 0, data.artifacts?.length ?? 0)
  if (assets) return { width: 264, height: 92 + 158 * Math.ceil(assets / 2) }
  if (!outputs && !data.mediaUrl) return { width: 240, height: 112 }
  // Never less than the box that the board draws for an output.
  return { width: 264, height: Math.max(360, 100 + 180 * Math.ceil(outputs / 2)) }
}

export const copyBoardNode = (node: BoardNode): BoardNode => ({ ...node, position: { ...node.position } })

/** Below everything that is there. */
export function placeNewNode(nodes: BoardNode[]): BoardPoint {
  if (!nodes.length) return { x: MARGIN, y: MARGIN }
  const left = Math.min(...nodes.map(({ position }) => position.x))
  const bottom = Math.max(...nodes.map((node) => node.position.y + nodeSize(node).height))
  return { x: Math.round(Math.max(MARGIN, left)), y: Math.round(bottom + NODE_GAP) }
}

/** The nodes in columns from left to right, each one column after the last node that feeds it. */
export function arrangeNodes(board: Board): BoardNode[] {
  const nodes = board.nodes.map(copyBoardNode)
  if (nodes.length < 2) return nodes
  const keys = new Set(nodes.map(({ id }) => id))
  const edges = board.edges.filter(({ source, target }) => keys.has(source) && keys.has(target))
  const layers = sortedLayers(nodes, edges)
  const tallest = Math.max(...layers.map(layerHeight))
  let x = MARGIN
  for (const layer of layers) {
    let y = MARGIN + (tallest - layerHeight(layer)) / 2
    for (const node of layer) {
      node.position = { x: Math.round(x), y: Math.round(y) }
      y += nodeSize(node).height + NODE_GAP
    }
    x += Math.max(...layer.map((node) => nodeSize(node).width)) + LAYER_GAP
  }
  return nodes
}

const layerHeight = (layer: BoardNode[]) =>
  sum(layer.map((node) => nodeSize(node).height)) + NODE_GAP * (layer.length - 1)

function layerNumbers(nodes: BoardNode[], edges: BoardEdge[]) {
  const scan = nodes
    .toSorted((a, b) => a.position.x - b.position.x || a.position.y - b.position.y)
    .map(({ id }) => id)
  const unseenInputs = new Map(scan.map((key) => [key, edges.filter(({ target }) => target === key).length]))
  const queue = new Set(scan.filter((key) => unseenInputs.get(key) === 0))
  const numbers = new Map([...queue].map((key) => [key, 0]))
  for (const key of queue) {
    for (const { target } of edges.filter(({ source }) => source === key)) {
      numbers.set(target, Math.max(numbers.get(target) ?? 0, numbers.get(key)! + 1))
      unseenInputs.set(target, unseenInputs.get(target)! - 1)
      if (unseenInputs.get(target) === 0) queue.add(target)
    }
  }
  // What is left lies on a cycle or behind one.
  let next = Math.max(0, ...numbers.values())
  for (const key of scan) if (!numbers.has(key)) numbers.set(key, next++)
  return numbers
}

/** Within a layer a node stands near those that feed it, so that few edges cross. */
function sortedLayers(nodes: BoardNode[], edges: BoardEdge[]) {
  const numbers = layerNumbers(nodes, edges)
  const rows = new Map<string, number>()
  const meanFeederRow = ({ id }: BoardNode) => {
    const placed = edges.flatMap(({ source, target }) => (target === id ? (rows.get(source) ?? []) : []))
    return placed.length ? sum(placed) / placed.length : Number.MAX_SAFE_INTEGER
  }
  return [...new Set(numbers.values())]
    .toSorted((a, b) => a - b)
    .map((number) => {
      const layer = nodes
        .filter(({ id }) => numbers.get(id) === number)
        .toSorted(
          (a, b) =>
            meanFeederRow(a) - meanFeederRow(b) || a.position.y - b.position.y || a.id.localeCompare(b.id),
        )
      layer.forEach(({ id }, row) => rows.set(id, row))
      return layer
    })
}
