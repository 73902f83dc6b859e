import type {
  BoardNode,
  BoardNodeData,
  CanvasNodeState,
  CanvasRun,
  CanvasRunNode,
  CanvasRunStatus,
  MaterialNode,
} from './canvasRecords'

/** The items of a run that one page holds. */
export const RUN_PAGE_SIZE = 20

/** The run goes on without the user. */
export const isRunActive = (status?: CanvasRunStatus) => status === 'PENDING' || status === 'RUNNING'

export const awaitsImages = (state?: CanvasNodeState) =>
  state === 'AWAITING_SELECTION' || state === 'AWAITING_IMAGE_SET'

export const runInputCount = (run?: CanvasRun) => run?.detailTotalInputs ?? run?.items?.length ?? 0

/** The node with the result of this run node in place of any other. */
export function mergeRunItem(
  data: BoardNodeData,
  { id, nodeKey, capability, ...output }: CanvasRunNode,
  options: { reused?: boolean; stale?: boolean | null } = {},
): BoardNodeData {
  return {
    ...output,
    ...editableNodeData(data),
    rowId: id,
    reused: options.reused ?? output.reused ?? false,
    stale: options.stale ?? false,
    detectedLangLowConfidence: output.detectedLangLowConfidence ?? false,
  }
}

/** The node without any result. */
export function editableNodeData(data: BoardNodeData): BoardNodeData {
  const { kind, capability, intent, labelKey, params, resource, runtimeAssetIds, resourceAssets } = data
  return { kind, capability, intent, labelKey, params, resource, runtimeAssetIds, resourceAssets }
}

/** The board with the current output of each node. */
export function mergeMaterials(nodes: BoardNode[], materials: MaterialNode[]): BoardNode[] {
  return nodes.map((node) => {
    // The key of a deleted step is given out again, perhaps to another kind of step.
    const material = materials.find(
      ({ nodeKey, capability }) =>
        nodeKey === node.id && (!capability || capability === node.data.capability),
    )
    const data = material
      ? mergeRunItem(node.data, material, { stale: material.stale })
      : editableNodeData(node.data)
    return { ...node, data }
  })
}
