import type { Board, BoardEdge, BoardNode, BoardNodeData, CanvasGraph, NodeResource } from './canvasRecords'

/** The only output port of every node. */
export const DEFAULT_OUTPUT_PORT = 'artifact'

export function edgeId(source: string, target: string, sourcePort?: string, targetPort?: string) {
  return `e_${source}_${sourcePort || DEFAULT_OUTPUT_PORT}__${target}_${targetPort || 'source'}`
}

export function nextKey(used: ReadonlySet<string>, prefix: string, first: number) {
  let number = first
  while (used.has(`${prefix}${number}`)) number++
  return `${prefix}${number}`
}

export function graphToBoard({ nodes, edges }: Partial<CanvasGraph>): Board {
  return {
    nodes: (nodes ?? []).map(
      ({ key, kind, capability, intent, labelKey, params, resource, x, y }, index) => ({
        id: key,
        type: 'wembix',
        position: { x: x ?? 60 + 240 * index, y: y ?? 120 },
        data: {
          kind,
          // A graph from the service has null for what a node lacks; the board's own has nothing there.
          capability: capability ?? undefined,
          intent: intent ?? undefined,
          labelKey: labelKey ?? undefined,
          params: { ...params },
          resource: resource ? { ...resource, assetIds: [...(resource.assetIds ?? [])] } : undefined,
        },
      }),
    ),
    edges: (edges ?? []).map(({ from, fromPort, to, toPort }) => ({
      id: edgeId(from, to, fromPort, toPort),
      source: from,
      sourceHandle: fromPort || DEFAULT_OUTPUT_PORT,
      target: to,
      targetHandle: toPort ?? undefined,
    })),
  }
}

export function boardToGraph(nodes: BoardNode[], edges: BoardEdge[], schemaVersion?: number): CanvasGraph {
  return {
    schemaVersion,
    nodes: nodes.map(({ id, data, position }) => ({
      key: id,
      kind: data.kind,
      capability: data.capability,
      intent: data.intent,
      labelKey: data.labelKey,
      params: Object.keys(data.params ?? {}).length ? data.params : undefined,
      resource: resourceForSave(data),
      x: Math.round(position.x),
      y: Math.round(position.y),
    })),
    edges: edges.map((edge) => ({
      from: edge.source,
      fromPort: edge.sourceHandle || DEFAULT_OUTPUT_PORT,
      to: edge.target,
      toPort: edge.targetHandle,
    })),
  }
}

export function resourceForSave({ kind, resource }: BoardNodeData): NodeResource | undefined {
  if (kind !== 'resource' || !resource) return undefined
  const { assetIds, ...unbound } = resource
  return resource.bindingMode === 'runtime' ? unbound : { ...resource }
}

/** The assets of a resource node, wherever its binding keeps them. */
export function boundAssetIds({ resource, runtimeAssetIds }: BoardNodeData) {
  if (!resource) return []
  return (resource.bindingMode === 'runtime' ? runtimeAssetIds : resource.assetIds) ?? []
}
