import type { AssetKind, FailureInfo } from '@/session/records'

/** The service names its records by numbers or texts; they are always compared as texts. */
export type RecordId = number | string
export type NodeParams = Record<string, unknown>

export interface NodeResource {
  type: AssetKind
  /** "runtime": the assets are chosen for each run and never saved; "fixed": they are part of the canvas. */
  bindingMode: 'runtime' | 'fixed'
  /** "primary": the run is repeated for each bound asset; "single": exactly one asset. */
  batchMode: 'primary' | 'single'
  /** Of a fixed binding only. */
  assetIds?: number[]
  /** The title that the user gave the node. */
  name?: string
}

/** What a node is, in the saved graph and on the board alike. */
export interface NodeSettings {
  kind: 'resource' | 'capability'
  capability?: string
  /** The kind of use of a capability, such as "create" or "restyle". */
  intent?: string
  /** The message key of a template's title for the node. */
  labelKey?: string
  params?: NodeParams
  resource?: NodeResource
}

export interface GraphNode extends NodeSettings {
  key: string
  x?: number
  y?: number
}

export interface GraphEdge {
  from: string
  fromPort?: string
  to: string
  toPort?: string
}

/** A canvas as the service, drafts, templates and runs carry it. */
export interface CanvasGraph {
  /** From 3 on a port may take several edges. */
  schemaVersion?: number
  nodes: GraphNode[]
  edges: GraphEdge[]
}

export interface BoardPoint {
  x: number
  y: number
}

export interface BoardSize {
  width: number
  height: number
}

export interface ResourceAsset {
  id: number
  /** Empty once the asset was deleted. */
  name: string
  mediaKind: AssetKind
}

export interface BoardNodeData extends NodeSettings, Partial<NodeOutput> {
  /** The assets of the next run; kept in drafts, never in the saved graph. */
  runtimeAssetIds?: number[]
  resourceAssets?: ResourceAsset[]
  /** The id of the run node whose result the node shows. */
  rowId?: RecordId
  stale?: boolean
}

export interface BoardNode {
  /** The node's key. */
  id: string
  type: 'wembix'
  /** The top left corner, in world units. */
  position: BoardPoint
  data: BoardNodeData
  dimensions?: BoardSize | null
}

export interface BoardEdge {
  id: string
  source: string
  target: string
  sourceHandle?: string
  targetHandle?: string
}

/** A canvas as it is edited. */
export interface Board {
  nodes: BoardNode[]
  edges: BoardEdge[]
}

export interface InputPort {
  key: string
  mediaTypes: string[]
  maxCount?: number | null
  required?: boolean | null
  resourceOnly?: boolean | null
  /** The task argument that the port feeds: "assetId" is the main input, "referenceAssetIds" gathers several. */
  argumentKey?: string | null
  /** Another name of that argument. */
  taskKey?: string | null
}

export interface ParamSchema {
  type?: string | null
  enum?: unknown[] | null
  minimum?: number | null
  maximum?: number | null
}

/** One of the service's steps. */
export interface CatalogEntry {
  capability: string
  intents?: { key: string; inputPorts?: InputPort[] }[] | null
  inputPorts?: InputPort[] | null
  /** The first media type is what the step produces. */
  outputPort?: { mediaTypes: string[] } | null
  inputSchema?: { properties?: Record<string, ParamSchema | null> }
  requiredKeys?: string[] | null
  /** Credits for one image, by model and resolution. */
  imageResolutionCredits?: Record<string, Record<string, number>> | null
}

export type CatalogByKey = ReadonlyMap<string, CatalogEntry>

/** Why a graph can't be saved. */
export interface CanvasIssue {
  messageKey: string
  nodeKey?: string
}

export type CanvasRunStatus =
  | 'PENDING'
  | 'RUNNING'
  | 'AWAITING_SELECTION'
  | 'SUCCESS'
  | 'PARTIAL_FAILED'
  | 'FAILED'
  | 'CANCELLED'

export type CanvasNodeState =
  | 'AWAITING_INPUT'
  | 'AWAITING_SELECTION'
  | 'AWAITING_IMAGE_SET'
  | 'WAITING'
  | 'READY'
  | 'SUBMITTED'
  | 'RUNNING'
  | 'SUCCESS'
  | 'FAILED'
  | 'SKIPPED'
  | 'CANCELLED'

export interface CanvasSummary {
  id: RecordId
  name: string
  fromAgent?: boolean | null
  updateTime?: string | null
  latestRunStatus?: CanvasRunStatus | null
  latestRunCoverUrl?: string | null
}

export interface CanvasRecord {
  id: RecordId
  name: string
  /** A `CanvasGraph` as text; may be empty. */
  graphJson: string
  version: number
}

export interface CanvasArtifact {
  index: number
  name?: string | null
  mediaKind: string
  coverUrl?: string | null
}

/** What a step has done so far. */
interface NodeOutput {
  state: CanvasNodeState
  errorMsg?: string | null
  failureInfo?: FailureInfo | null
  taskId?: number | null
  /** Taken over from an earlier run. */
  reused?: boolean | null
  detectedLang?: string | null
  /** From 0 to 1. */
  detectedLangProbability?: number | null
  detectedLangLowConfidence?: boolean | null
  images?: { index: number; url: string }[] | null
  selectedIndex?: number | null
  selectedIndices?: number[] | null
  mediaKind?: string | null
  mediaUrl?: string | null
  coverUrl?: string | null
  /** A new batch can be generated. */
  regeneratable?: boolean | null
  artifacts?: CanvasArtifact[] | null
}

export interface CanvasRunNode extends NodeOutput {
  id: RecordId
  nodeKey: string
  capability?: string | null
}

/** One pass through the graph: one input asset in one language. */
export interface CanvasRunItem {
  itemKey: string
  assetName?: string | null
  destLang?: string | null
  primaryAssetId?: RecordId | null
  nodes: CanvasRunNode[]
}

export interface CanvasRunSummary {
  id: RecordId
  status: CanvasRunStatus
  createTime?: string | null
  totalNodes: number
  finishedNodes: number
  errorSummary?: string | null
}

export interface CanvasRun extends CanvasRunSummary {
  canvasId: RecordId
  canvasVersion: number
  /** The graph that the run executes, as text. */
  graphJson?: string | null
  /** The items of all pages. */
  detailTotalInputs?: number | null
  items?: CanvasRunItem[] | null
}

/** The latest output of a node, from whichever run made it. */
export interface MaterialNode extends CanvasRunNode {
  runId?: RecordId | null
  /** Something upstream has changed since. */
  stale?: boolean | null
}

export interface CanvasMaterials {
  nodes: MaterialNode[]
  resources: unknown[]
}

export interface LaunchItem {
  /** By the key of a resource node. */
  inputAssetIds: Record<string, number>
  /** By the key of a step that translates. */
  paramOverrides?: Record<string, { destLang: string }>
}

export interface RunRequest {
  items: LaunchItem[]
}

export type PartialMode = 'NODE_ONLY' | 'WITH_DOWNSTREAM'

export interface PartialRunRequest {
  startNodeKey: string
  mode: PartialMode
  item: LaunchItem
  /** The run and the item whose outputs are reused. */
  baseRunId?: RecordId
  baseItemKey?: string
}

export interface CanvasQuote {
  estimatedCredits: number
  /** The launch must carry it. */
  quoteToken: string
  /** The balance covers the estimate. */
  sufficient: boolean
  /** Steps that can't be priced in advance. */
  unestimatedNodes: number
  itemCount: number
  totalNodes: number
  balanceCredits: number
}

/** A confirmed launch that the service is not known to have accepted. */
export interface PendingCanvasRun {
  canvasId: string
  /** The version of the canvas that was quoted. */
  version: number
  graphJson: string
  endpoint: string
  request: (RunRequest | PartialRunRequest) & { idempotencyKey: string }
  authorizedCredits: number
}

/** What a save sent to the service. */
export interface SentCanvas extends Pick<CanvasRecord, 'name' | 'graphJson'> {
  /** Of a first save: the ids of the canvases that had this name before it. */
  namesakes?: RecordId[]
}

/** The open canvas as the device keeps it. */
export interface CanvasDraft {
  /** The version that the draft was made on; 0 for a canvas never saved. */
  version: number
  name: string
  graph: CanvasGraph
  /** The assets of the next run, by node key. */
  runtimeBindings?: Record<string, number[]>
  /** The service has this name and graph. */
  saved?: boolean
  /** A save whose new version the device has not learnt. */
  sent?: SentCanvas
}
