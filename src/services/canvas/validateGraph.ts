import { graphToBoard } from './boardGraph'
import type { CanvasGraph, CanvasIssue, CatalogByKey, GraphNode } from './canvasRecords'
import { allowsMultiInput, checkConnection, nodeInputPorts } from './connections'

const issue = (name: string, nodeKey?: string): CanvasIssue => ({
  messageKey: `canvas.validate.${name}`,
  nodeKey,
})

/** The first reason why the graph can't be saved. */
export function validateGraph(graph: CanvasGraph, catalog: CatalogByKey): CanvasIssue | undefined {
  const { nodes, edges } = graph
  if (!nodes.length) return issue('empty')
  const seen = new Set<string>()
  for (const node of nodes) {
    const fault = seen.has(node.key) ? 'dupKey' : settingsFault(node, catalog)
    if (fault) return issue(fault, node.key)
    seen.add(node.key)
  }
  const steps = nodes.filter(({ kind }) => kind === 'capability')
  const resources = nodes.filter(({ kind }) => kind === 'resource')
  if (!steps.length) return issue('noCapability')
  if (resources.filter(({ resource }) => resource?.batchMode === 'primary').length > 1) {
    return issue('multiplePrimary')
  }
  const refused = refusedEdge(graph, catalog)
  if (refused) return refused
  for (const step of steps) {
    const fault = inputFault(step, graph, catalog)
    if (fault) return issue(fault, step.key)
  }
  const unused = resources.find(({ key }) => !edges.some(({ from }) => from === key))
  return unused && issue('unconnectedResource', unused.key)
}

function settingsFault({ kind, resource, capability, intent }: GraphNode, catalog: CatalogByKey) {
  if (kind === 'resource') return resource ? undefined : 'resourceMissing'
  if (!capability) return 'missingCapability'
  if (catalog.size && !catalog.has(capability)) return 'unavailableCapability'
  const intents = catalog.get(capability)?.intents ?? []
  if (intents.length) return intents.some(({ key }) => key === intent) ? undefined : 'missingIntent'
  return intent ? 'invalidIntent' : undefined
}

function refusedEdge(graph: CanvasGraph, catalog: CatalogByKey): CanvasIssue | undefined {
  const { nodes, edges } = graphToBoard(graph)
  for (const edge of edges) {
    const others = { nodes, edges: edges.filter(({ id }) => id !== edge.id) }
    const messageKey = checkConnection(others, edge, catalog, allowsMultiInput(graph.schemaVersion))
    if (messageKey) return { messageKey, nodeKey: edge.target }
  }
  return undefined
}

function inputFault(step: GraphNode, { nodes, edges }: CanvasGraph, catalog: CatalogByKey) {
  const into = (port: string) => edges.filter(({ to, toPort }) => to === step.key && toPort === port)
  const followsReference =
    step.capability === 'image.generate' && typeof step.params?.referencePolicy === 'string'
  if (followsReference && !into('referenceImage').length) return 'requiredPort'
  if (nodeInputPorts(step, catalog).some(({ key, required }) => required && !into(key).length))
    return 'requiredPort'
  if (step.capability !== 'video.assemble') return undefined
  const segments = into('segments').map(({ from }) => nodes.find(({ key }) => key === from))
  if (segments.length < 2) return 'assembleMinSegments'
  return segments.some((node) => node?.kind === 'resource') ? 'assembleGeneratedOnly' : undefined
}
