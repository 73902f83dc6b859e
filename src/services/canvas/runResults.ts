import type { CanvasModel } from './CanvasModel'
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

/**
 * The latest result of a step is the shown run's, and a step before it has changed since. The service tells it of a step, not
 * of each input of a batch.
 */
export const isOutdated = ({ run, materials }: CanvasModel, key: string) =>
  runInputCount(run) === 1 &&
  materials.nodes.some(
    ({ nodeKey, runId, stale }) => stale && nodeKey === key && String(runId) === String(run?.id),
  )

/**
 * Made again, an outdated result would differ: the steps before it are up to date, and one has another output or pick. Where
 * the run only reuses that one, a pick can't be told from a changed setting, which its output doesn't show yet.
 */
export function canRefresh({ edges, materials, currentItem, historical, runs }: CanvasModel, key: string) {
  const before = materials.nodes.filter(({ nodeKey }) =>
    edges.some(({ source, target }) => source === nodeKey && target === key),
  )
  return (
    // A run that goes on may be about to make it.
    !runs.some(({ status }) => isRunActive(status)) &&
    before.every(({ state, stale }) => state === 'SUCCESS' && !stale) &&
    before.some(({ nodeKey, taskId, images }) => {
      const shown = currentItem?.nodes.find((node) => node.nodeKey === nodeKey)
      return taskId !== shown?.taskId || (!historical && !shown?.reused && (images?.length ?? 0) > 1)
    })
  )
}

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
