import { isRefusal } from '@/session/isRefusal'
import { boundAssetIds } from './boardGraph'
import type { CanvasModel } from './CanvasModel'
import type {
  Board,
  BoardNode,
  CanvasRunItem,
  LaunchItem,
  PartialMode,
  PartialRunRequest,
  RunRequest,
} from './canvasRecords'
import { downstreamOf, nodeInputPorts } from './connections'
import { NodeFault } from './NodeFault'
import { ASSET_REFERENCE_KEYS } from './params/paramFields'
import { normalizeTimbreId } from './params/voiceParams'
import { runInputCount } from './runResults'

const resourcesAmong = (nodes: BoardNode[]) => nodes.filter(({ data }) => data.resource)

const firstAssets = (nodes: BoardNode[]): LaunchItem['inputAssetIds'] =>
  Object.fromEntries(nodes.map(({ id, data }) => [id, boundAssetIds(data)[0]!]))

/** One item for each asset of the batch node. */
export function launchItems(canvas: CanvasModel): LaunchItem[] {
  const resources = resourcesAmong(canvas.nodes)
  for (const { id, data } of resources) {
    const count = boundAssetIds(data).length
    if (!count || (data.resource?.batchMode === 'single' && count > 1))
      throw new NodeFault('canvas.resource.needBinding', id)
  }
  const inputAssetIds = firstAssets(resources)
  const batch =
    resources.find(({ data }) => data.resource?.batchMode === 'primary') ??
    resources.find(({ id }) => id === mainInput(canvas))
  if (!batch) return [{ inputAssetIds }]
  return boundAssetIds(batch.data).map((assetId) => ({
    inputAssetIds: { ...inputAssetIds, [batch.id]: assetId },
  }))
}

function mainInput({ nodes, edges, catalogByKey }: CanvasModel) {
  return edges.find(({ target, targetHandle }) =>
    nodeInputPorts(nodes.find(({ id }) => id === target)?.data, catalogByKey).some(
      ({ key, argumentKey }) => key === targetHandle && argumentKey === 'assetId',
    ),
  )?.source
}

/** Each item once in each language, which every step that translates is told. */
export function inLanguages(items: LaunchItem[], translateKeys: string[], languages: string[]): LaunchItem[] {
  if (!languages.length) return items
  return items.flatMap((item) =>
    languages.map((destLang) => ({
      ...item,
      paramOverrides: Object.fromEntries(translateKeys.map((key) => [key, { destLang }])),
    })),
  )
}

/** The board keeps a run's results while the canvas is edited, and shows none of another version's run. */
const isOnBoard = ({ nodes }: Board, item?: CanvasRunItem) =>
  nodes.some(({ data }) => item?.nodes.some(({ id }) => id === data.rowId))

/**
 * The run of one step, or of all that follow it as well. The outputs of the shown run stand in for the steps before. While the
 * board shows nothing of it the latest outputs do, except for one of several inputs or languages.
 */
export function partialRunRequest(
  canvas: CanvasModel,
  startNodeKey: string,
  mode: PartialMode,
  fromRun = false,
): PartialRunRequest {
  const { run, currentItem } = canvas
  const isShown = fromRun || isOnBoard(canvas, currentItem) || runInputCount(run) > 1 || currentItem?.destLang
  const base = isShown ? currentItem : undefined
  const feeders = feedersOf(canvas, startNodeKey, mode)
  const resources = resourcesAmong(feeders)
  const input = fromRun && base?.primaryAssetId
  for (const { id, data } of resources) {
    const count = boundAssetIds(data).length
    if (!count) throw new NodeFault('canvas.resource.needBinding', id)
    // Of several assets, an opened item tells which one is meant.
    if (count > 1 && !input) throw new NodeFault('canvas.partial.singleAssetOnly', id)
  }
  if (input && !canvas.nodes.some(({ data }) => boundAssetIds(data).includes(Number(input))))
    throw new Error('canvas.partial.inputChanged')
  const continuedItem = () => (base ? itemOfRun(canvas, base) : singleAssetItem(canvas))
  const dependsOnItem = feeders.some(
    ({ data }) => data.kind === 'capability' || boundAssetIds(data).length > 1,
  )
  return {
    startNodeKey,
    mode,
    item: dependsOnItem ? continuedItem() : { inputAssetIds: firstAssets(resources) },
    ...(base && { baseRunId: run?.id, baseItemKey: base.itemKey }),
  }
}

const executedKeys = ({ edges }: Board, start: string, mode: PartialMode) =>
  mode === 'WITH_DOWNSTREAM' ? downstreamOf([start], edges) : new Set([start])

/** The nodes that a request runs. */
export function executedNodes(board: Board, request: RunRequest | PartialRunRequest) {
  if (!('startNodeKey' in request)) return board.nodes
  const executed = executedKeys(board, request.startNodeKey, request.mode)
  return board.nodes.filter(({ id }) => executed.has(id))
}

/** The nodes that the executed steps take something from, without being executed themselves. */
function feedersOf(board: Board, start: string, mode: PartialMode) {
  const { nodes, edges } = board
  const executed = executedKeys(board, start, mode)
  const feeding = edges.filter(({ source, target }) => executed.has(target) && !executed.has(source))
  return nodes.filter(({ id }) => feeding.some(({ source }) => source === id))
}

function itemOfRun(canvas: CanvasModel, { primaryAssetId }: CanvasRunItem) {
  const items = launchItems(canvas)
  // Another node may hold the same asset in every item.
  const batch = canvas.nodes.find(({ data }) => data.resource?.batchMode === 'primary')
  const same = items.find(
    ({ inputAssetIds }) => String(inputAssetIds[batch?.id ?? '']) === String(primaryAssetId),
  )
  if (!same && items.length !== 1) throw new Error('canvas.partial.inputChanged')
  return same ?? items[0]!
}

function singleAssetItem({ nodes }: Board): LaunchItem {
  const resources = resourcesAmong(nodes)
  const batch = resources.find(
    ({ data }) => data.resource?.bindingMode === 'runtime' && boundAssetIds(data).length > 1,
  )
  if (batch) throw new NodeFault('canvas.partial.singleAssetOnly', batch.id)
  return { inputAssetIds: firstAssets(resources.filter(({ data }) => boundAssetIds(data).length === 1)) }
}

const isGone = (record: Promise<unknown>) => record.then((found) => !found, isRefusal)

/** What a refused run may be about: a node whose asset or voice was deleted. */
export async function deletedInput({ nodes, library }: CanvasModel) {
  const faults = nodes.map(async ({ id, data }) => {
    const { params = {} } = data
    const assetIds = [...boundAssetIds(data), ...ASSET_REFERENCE_KEYS.flatMap((key) => params[key] ?? [])]
    const assets = await Promise.all(assetIds.map((assetId) => isGone(library.asset(Number(assetId)))))
    if (assets.includes(true)) return new NodeFault('canvas.resource.deleted', id)
    const voice = normalizeTimbreId(params.timbre)
    return voice && (await isGone(library.voice(voice))) && new NodeFault('canvas.param.voiceDeleted', id)
  })
  return (await Promise.all(faults)).find(Boolean)
}
