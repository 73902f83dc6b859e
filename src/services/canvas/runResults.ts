import { contentOf } from '@/session/jsonValues'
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
export const isRunActive = (status?: CanvasRunStatus | null) => status === 'PENDING' || status === 'RUNNING'

export const awaitsImages = (state?: CanvasNodeState) =>
  state === 'AWAITING_SELECTION' || state === 'AWAITING_IMAGE_SET'

export const runInputCount = (run?: CanvasRun) => run?.detailTotalInputs ?? run?.items?.length ?? 0

/** The latest result of a step, where the shown run holds it. */
const latestOfRun = ({ run, materials }: CanvasModel, key: string) =>
  materials.nodes.find(({ nodeKey, runId }) => nodeKey === key && String(runId) === String(run?.id))

/** A step before it has changed since. The service tells that of a step, not of each input of a batch. */
export const isOutdated = (canvas: CanvasModel, key: string) =>
  runInputCount(canvas.run) === 1 && Boolean(latestOfRun(canvas, key)?.stale)

export const picksOf = ({ selectedIndex, selectedIndices }: CanvasRunNode) =>
  String(selectedIndices?.length ? selectedIndices : selectedIndex)

/** Made again from what the run shows, an outdated result would differ: another image was picked before it. */
export function canRefresh(canvas: CanvasModel, key: string) {
  const { currentItem, dirty, earlierPicks, edges, historical, runs } = canvas
  // A run that goes on may be about to make it.
  if (historical || runs.some(({ status }) => isRunActive(status))) return false
  const before = (currentItem?.nodes ?? []).filter(({ nodeKey }) =>
    edges.some(({ source, target }) => source === nodeKey && target === key),
  )
  const isLatest = ({ nodeKey, reused }: CanvasRunNode) => {
    const latest = latestOfRun(canvas, nodeKey)
    return latest && !latest.stale && !reused
  }
  return (
    before.some((node) => (earlierPicks.get(node.id) ?? picksOf(node)) !== picksOf(node)) ||
    // Picked before the page was loaded: nothing else has changed.
    (!dirty && before.every(isLatest) && before.some(({ images }) => (images?.length ?? 0) > 1))
  )
}

const nodesOf = ({ items }: CanvasRun) => items?.flatMap(({ nodes }) => nodes) ?? []

/** What is as it was keeps its addresses: with new ones the phone would fetch the pictures again that it shows. */
export function keepAddresses(run: CanvasRun, shown: CanvasRun) {
  const known = new Map(nodesOf(shown).map((node) => [contentOf(node), node]))
  for (const node of nodesOf(run)) {
    const { artifacts, coverUrl, images } = known.get(contentOf(node)) ?? node
    Object.assign(node, { artifacts, coverUrl, images })
  }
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

/** The result of a node. On an older canvas the key of a deleted step may belong to another kind of step. */
export const resultFor = <Result extends CanvasRunNode>({ id, data }: BoardNode, results: Result[] = []) =>
  results.find(({ nodeKey, capability }) => nodeKey === id && (!capability || capability === data.capability))

/** The board with the current output of each node. */
export function mergeMaterials(nodes: BoardNode[], materials: MaterialNode[]): BoardNode[] {
  return nodes.map((node) => {
    const material = resultFor(node, materials)
    const data = material
      ? mergeRunItem(node.data, material, { stale: material.stale })
      : editableNodeData(node.data)
    return { ...node, data }
  })
}
