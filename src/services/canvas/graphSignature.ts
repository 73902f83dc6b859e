import { parseJsonObject } from '@/session/jsonValues'
import { boardToGraph, DEFAULT_OUTPUT_PORT, graphToBoard } from './boardGraph'
import type { CanvasGraph, NodeParams } from './canvasRecords'
import { loadGraph } from './nodeParams'

/** Equal for two graphs that run the same way: places, titles and order don't count. */
export function graphSignature(graph: CanvasGraph) {
  const nodes = graph.nodes
    .map(({ key, kind, capability, intent, params, resource }) => ({
      key,
      kind,
      capability,
      intent,
      params: signatureParams(params),
      resource: resource && {
        type: resource.type,
        bindingMode: resource.bindingMode,
        batchMode: resource.batchMode,
        assetIds: resource.assetIds ?? [],
      },
    }))
    .toSorted((a, b) => a.key.localeCompare(b.key))
  const edges = graph.edges
    .map(({ from, fromPort, to, toPort }) => ({
      from,
      fromPort: fromPort || DEFAULT_OUTPUT_PORT,
      to,
      toPort: toPort ?? '',
    }))
    .toSorted((a, b) => JSON.stringify(a).localeCompare(JSON.stringify(b)))
  return sortedJson({ nodes, edges })
}

/** The signature that a saved text has once it is on the board; none for a text that holds no graph. */
export function savedSignature(graphJson?: string | null) {
  const graph = parseJsonObject<CanvasGraph>(graphJson)
  if (!graph.nodes) return undefined
  const { nodes, edges } = graphToBoard(loadGraph(graph))
  return graphSignature(boardToGraph(nodes, edges))
}

function signatureParams(params?: NodeParams) {
  const counted = Object.entries(params ?? {}).filter(([key, value]) => key !== 'name' && value != null)
  return counted.length ? Object.fromEntries(counted) : undefined
}

/** Equal for the same content: the service may order the members anew, and write null for what isn't there. */
export const sortedJson = (value: unknown) => JSON.stringify(sortKeysDeep(value))

function sortKeysDeep(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sortKeysDeep)
  if (!value || typeof value !== 'object') return value ?? undefined
  const entries = Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(entries.map(([key, member]) => [key, sortKeysDeep(member)]))
}
