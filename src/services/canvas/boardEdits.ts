import { deepCopy } from '@/session/jsonValues'
import type { AssetKind, AssetRecord } from '@/session/records'
import { boundAssetIds, DEFAULT_OUTPUT_PORT, edgeId, nextKey } from './boardGraph'
import { placeNewNode } from './boardLayout'
import type { CanvasModel } from './CanvasModel'
import type { Board, BoardNodeData, CatalogByKey, NodeParams, NodeResource } from './canvasRecords'
import { checkConnection, nodeInputPorts } from './connections'
import { normalizeNodeParams } from './nodeParams'

export type BoundAsset = Pick<AssetRecord, 'id' | 'name' | 'kind'>

export const RESOURCE_TYPES: AssetKind[] = ['image', 'video', 'audio']

const dataOf = ({ nodes }: Board, key: string) => nodes.find(({ id }) => id === key)?.data

function addNode({ mayBeSaved, nodes }: CanvasModel, prefix: string, data: BoardNodeData) {
  // The results of a deleted node are still known by its key, so a saved canvas never gives one out again.
  const id = nextKey(new Set(nodes.map((node) => node.id)), prefix, mayBeSaved ? Date.now() : 1)
  nodes.push({ id, type: 'wembix', position: placeNewNode(nodes), dimensions: null, data })
  return id
}

export function addResource(canvas: CanvasModel, type: AssetKind) {
  const resource: NodeResource = { type, bindingMode: 'runtime', batchMode: 'single' }
  return addNode(canvas, 'res', { kind: 'resource', params: {}, resource, runtimeAssetIds: [] })
}

export function addCapability(
  canvas: CanvasModel,
  catalog: CatalogByKey,
  capability: string,
  wantedIntent?: string,
) {
  const entry = catalog.get(capability)
  if (!entry) throw new Error('canvas.validate.unavailableCapability')
  const intent = wantedIntent ?? entry.intents?.[0]?.key
  const params = normalizeNodeParams(capability, intent)
  return addNode(canvas, 'step', { kind: 'capability', capability, intent, params })
}

export function removeNode(board: Board, key: string) {
  board.nodes = board.nodes.filter(({ id }) => id !== key)
  board.edges = board.edges.filter(({ source, target }) => source !== key && target !== key)
}

export function connect(
  board: Board,
  ends: { source: string; target: string; targetHandle: string },
  catalog: CatalogByKey,
  multiInput: boolean,
) {
  const refusal = checkConnection(board, ends, catalog, multiInput)
  if (refusal) throw new Error(refusal)
  const id = edgeId(ends.source, ends.target, DEFAULT_OUTPUT_PORT, ends.targetHandle)
  board.edges.push({ id, ...ends, sourceHandle: DEFAULT_OUTPUT_PORT })
  // The edge takes the place of what was picked in the step's form, which no longer shows it.
  const target = dataOf(board, ends.target)
  const port = nodeInputPorts(target, catalog).find(({ key }) => key === ends.targetHandle)
  for (const key of [port?.argumentKey, port?.taskKey]) if (key) delete target?.params?.[key]
}

export function disconnect(board: Board, edge: string) {
  board.edges = board.edges.filter(({ id }) => id !== edge)
}

export function updateParams(board: Board, key: string, params: NodeParams, intent?: string) {
  const data = dataOf(board, key)
  if (!data) return
  if (intent) data.intent = intent
  data.params = normalizeNodeParams(data.capability, data.intent, deepCopy(params))
}

export function bindAssets(board: Board, key: string, assets: BoundAsset[]) {
  const data = dataOf(board, key)
  if (!data?.resource) return
  const { type, bindingMode, batchMode } = data.resource
  if (assets.some(({ kind }) => kind !== type)) throw new Error('canvas.connect.typeMismatch')
  if (batchMode === 'single' && assets.length > 1) throw new Error('canvas.resource.singleOnly')
  const ids = assets.map(({ id }) => id)
  if (bindingMode === 'fixed') data.resource.assetIds = ids
  else data.runtimeAssetIds = ids
  data.resourceAssets = assets.map(({ id, name }) => ({ id, name, mediaKind: type }))
}

export function changeResourceType(board: Board, key: string, type: AssetKind) {
  const data = dataOf(board, key)
  if (!data?.resource || data.resource.type === type) return
  const { bindingMode, batchMode } = data.resource
  Object.assign(data, { resource: { type, bindingMode, batchMode }, runtimeAssetIds: [], resourceAssets: [] })
}

/** The bound assets move along when the binding changes; a canvas has one primary resource. */
export function configureResource(
  board: Board,
  key: string,
  settings: Omit<NodeResource, 'type' | 'assetIds'>,
) {
  const data = dataOf(board, key)
  if (!data?.resource) return
  const ids = [...boundAssetIds(data)]
  const isFixed = settings.bindingMode === 'fixed'
  if (settings.batchMode === 'primary') {
    for (const node of board.nodes) if (node.data.resource) node.data.resource.batchMode = 'single'
  }
  data.resource = { ...data.resource, ...settings, assetIds: isFixed ? ids : undefined }
  data.runtimeAssetIds = isFixed ? [] : ids
}

const runtimeResources = ({ nodes }: Board) =>
  nodes.filter(({ data }) => data.resource?.bindingMode === 'runtime')

/** The assets of the next run, by node key. */
export function runtimeBindings(board: Board) {
  return Object.fromEntries(runtimeResources(board).map(({ id, data }) => [id, data.runtimeAssetIds ?? []]))
}

export function restoreRuntimeBindings(board: Board, bindings?: Record<string, number[]>) {
  for (const { id, data } of runtimeResources(board)) {
    const ids = bindings?.[id]
    data.runtimeAssetIds = Array.isArray(ids) ? ids.filter((assetId) => Number.isSafeInteger(assetId)) : []
  }
}

/** Shows each bound asset under its name, which is empty once it was deleted; one whose name is not known under its id. */
export function nameBoundAssets({ nodes }: Board, names: ReadonlyMap<number, string>) {
  for (const { data } of nodes) {
    const { resource, resourceAssets } = data
    if (!resource) continue
    data.resourceAssets = boundAssetIds(data).map((id) => ({
      id,
      name: names.get(id) ?? resourceAssets?.find((asset) => asset.id === id)?.name ?? `#${id}`,
      mediaKind: resource.type,
    }))
  }
}
