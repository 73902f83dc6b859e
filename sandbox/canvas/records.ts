import type {
  CanvasGraph,
  CanvasNodeState,
  GraphNode,
  LaunchItem,
  NodeParams,
} from '../../src/services/canvas/canvasRecords.ts'
import type { AssetKind, FailureInfo } from '../../src/session/records.ts'
import type { Asset, LedgerEntry, Task, User } from '../records.ts'

export type {
  CanvasGraph,
  GraphNode,
  LaunchItem,
  NodeParams,
  PartialRunRequest,
  RunRequest,
} from '../../src/services/canvas/canvasRecords.ts'

export interface Canvas {
  id: number
  owner: number
  name: string
  /** As it was sent, byte for byte. */
  graphJson: string
  graph: CanvasGraph
  version: number
  fromAgent: boolean
  updateTime: number
}

/** A file on its way through a graph. */
export interface Media {
  kind: AssetKind
  fileId: number
  coverFileId?: number
  seconds: number
  /** Set while the file is still the library's own. */
  asset?: Asset
  /** The asset that an output was saved as. */
  savedAssetId?: number
}

/** One step of a graph, for one item. */
export interface RunNode {
  id: number
  step: GraphNode
  /** The step's parameters with the item's overrides. */
  params: NodeParams
  state: CanvasNodeState
  /** When it came into its state, by the task clock. */
  since: number
  cost: number
  /** The charge that holds its cost; none once that was given back. */
  charge?: LedgerEntry
  attempts: number
  task?: Task
  failure?: FailureInfo
  regions?: object[]
  outputs: Media[]
  /** The indices of the outputs that go on downstream. */
  picks: number[]
  /** By node key, the files that it took from the steps before it. */
  taken: Record<string, number[]>
  reused: boolean
}

export interface RunItem {
  key: string
  /** By the key of a resource node. */
  assets: Map<string, Asset>
  primary?: Asset
  overrides: NonNullable<LaunchItem['paramOverrides']>
  /** Each after those that feed it. */
  nodes: RunNode[]
}

export interface Run {
  id: number
  user: User
  /** The canvas as it was at the launch. */
  canvas: Canvas
  createTime: number
  items: RunItem[]
}
