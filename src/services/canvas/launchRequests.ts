import { boundAssetIds } from './boardGraph'
import type {
  Board,
  BoardNode,
  CanvasRunItem,
  CatalogByKey,
  LaunchItem,
  PartialMode,
  PartialRunRequest,
  RecordId,
} from './canvasRecords'
import { downstreamOf, nodeInputPorts } from './connections'
import { NodeFault } from './NodeFault'

/** The item of an earlier run whose outputs a partial run builds on. */
interface BaseItem {
  runId: RecordId
  item: CanvasRunItem
}

const resourceNodes = ({ nodes }: Board) => nodes.filter(({ data }) => data.resource)

const firstAssets = (nodes: BoardNode[]): LaunchItem['inputAssetIds'] =>
  Object.fromEntries(nodes.map(({ id, data }) => [id, boundAssetIds(data)[0]!]))

/** One item for each asset of the batch node. */
export function launchItems(board: Board, catalog: CatalogByKey): LaunchItem[] {
  const resources = resourceNodes(board)
  for (const { id, data } of resources) {
    const count = boundAssetIds(data).length
    if (!count || (data.resource?.batchMode === 'single' && count > 1))
      throw new NodeFault('canvas.resource.needBinding', id)
  }
  const inputAssetIds = firstAssets(resources)
  const batch =
    resources.find(({ data }) => data.resource?.batchMode === 'primary') ??
    resources.find(({ id }) => id === mainInput(board, catalog))
  if (!batch) return [{ inputAssetIds }]
  return boundAssetIds(batch.data).map((assetId) => ({
    inputAssetIds: { ...inputAssetIds, [batch.id]: assetId },
  }))
}

function mainInput({ nodes, edges }: Board, catalog: CatalogByKey) {
  return edges.find(({ target, targetHandle }) =>
    nodeInputPorts(nodes.find(({ id }) => id === target)?.data, catalog).some(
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

/** What a partial run takes from outside the steps that it executes. */
function partialScope(board: Board, start: string, mode: PartialMode) {
  const executed = mode === 'WITH_DOWNSTREAM' ? downstreamOf([start], board.edges) : new Set([start])
  const feeding = board.edges.filter(({ source, target }) => executed.has(target) && !executed.has(source))
  const feeders = board.nodes.filter(({ id }) => feeding.some(({ source }) => source === id))
  return {
    resources: feeders.filter(({ data }) => data.resource),
    reusesSteps: feeders.some(({ data }) => data.kind === 'capability'),
  }
}

export function partialRunRequest(
  board: Board,
  catalog: CatalogByKey,
  { startNodeKey, mode }: Pick<PartialRunRequest, 'startNodeKey' | 'mode'>,
  base?: BaseItem,
): PartialRunRequest {
  const { resources, reusesSteps } = partialScope(board, startNodeKey, mode)
  for (const { id, data } of resources) {
    const count = boundAssetIds(data).length
    if (!count) throw new NodeFault('canvas.resource.needBinding', id)
    if (count > 1) throw new NodeFault('canvas.partial.singleAssetOnly', id)
  }
  const direct = { inputAssetIds: firstAssets(resources) }
  if (!base) return { startNodeKey, mode, item: reusesSteps ? singleAssetItem(board) : direct }
  const item = reusesSteps ? itemOfBase(launchItems(board, catalog), base.item) : direct
  return { startNodeKey, mode, item, baseRunId: base.runId, baseItemKey: base.item.itemKey }
}

function itemOfBase(items: LaunchItem[], { primaryAssetId }: CanvasRunItem) {
  const same = items.find(({ inputAssetIds }) =>
    Object.values(inputAssetIds).map(String).includes(String(primaryAssetId)),
  )
  if (!same && items.length !== 1) throw new Error('canvas.partial.inputChanged')
  return same ?? items[0]!
}

function singleAssetItem(board: Board): LaunchItem {
  const resources = resourceNodes(board)
  const batch = resources.find(
    ({ data }) => data.resource?.bindingMode === 'runtime' && boundAssetIds(data).length > 1,
  )
  if (batch) throw new NodeFault('canvas.partial.singleAssetOnly', batch.id)
  return { inputAssetIds: firstAssets(resources.filter(({ data }) => boundAssetIds(data).length === 1)) }
}
