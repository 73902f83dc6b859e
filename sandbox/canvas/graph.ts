import { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'
import { catalogEntry } from './catalog.ts'
import type { CanvasGraph, GraphNode } from './records.ts'

const MOST_NODES = 200

/** The graph in a text; one that could not be run is refused. */
export function readGraph(graphJson: string): CanvasGraph {
  try {
    const { nodes, edges } = JSON.parse(graphJson) as CanvasGraph
    const keys = new Set(nodes.map((node) => new Input(node).text('key')))
    const whole =
      keys.size === nodes.length &&
      keys.size <= MOST_NODES &&
      nodes.every((node) =>
        node.kind === 'resource' ? node.resource?.type : catalogEntry(node.capability),
      ) &&
      edges.every(({ from, to }) => keys.has(from) && keys.has(to))
    if (whole && stepsInOrder({ nodes, edges })) return { nodes, edges }
  } catch {
    // Refused below, like any other text that is no graph.
  }
  throw new Refusal('invalid', { field: 'graphJson' })
}

/** The nodes that feed a node, in the order of their edges. */
export function feedersOf({ nodes, edges }: CanvasGraph, key: string) {
  return edges.filter(({ to }) => to === key).map(({ from }) => nodes.find((node) => node.key === from)!)
}

export const isStep = ({ kind }: GraphNode) => kind === 'capability'

/** Each step after those that feed it; none for a graph with a cycle. */
export function stepsInOrder(graph: CanvasGraph) {
  const ordered = new Set<GraphNode>()
  while (ordered.size < graph.nodes.length) {
    const next = graph.nodes.find(
      (node) => !ordered.has(node) && feedersOf(graph, node.key).every((feeder) => ordered.has(feeder)),
    )
    if (!next) return undefined
    ordered.add(next)
  }
  return [...ordered].filter(isStep)
}

/** The given keys and all that is reached from them, along the edges or against them. */
export function reach({ edges }: CanvasGraph, keys: Iterable<string>, way: 'downstream' | 'upstream') {
  const [near, far] = way === 'downstream' ? (['from', 'to'] as const) : (['to', 'from'] as const)
  const reached = new Set(keys)
  for (const key of reached) for (const edge of edges) if (edge[near] === key) reached.add(edge[far])
  return reached
}
