import { DEFAULT_OUTPUT_PORT } from './boardGraph'
import type {
  Board,
  BoardEdge,
  BoardNodeData,
  CatalogByKey,
  CatalogEntry,
  InputPort,
  NodeSettings,
} from './canvasRecords'
import { isTextToVideo } from './nodeParams'

export type Connection = Omit<BoardEdge, 'id'>

/** An edge that is about to be added, with what its rules look at. */
interface Wiring {
  source: BoardNodeData
  target: BoardNodeData
  port: InputPort
  multiInput: boolean
  /** The nodes that feed the port already. */
  feeders: (BoardNodeData | undefined)[]
  /** The nodes that feed any port of the target. */
  upstream: (BoardNodeData | undefined)[]
}

const isStep = (node?: NodeSettings) => node?.kind === 'capability'
const isResource = (node?: NodeSettings) => node?.kind === 'resource'
const isOmni = (node: NodeSettings) => node.params?.referenceMode === 'omni'
const capacity = ({ port, multiInput }: Wiring) => (multiInput ? Math.max(1, port.maxCount ?? 1) : 1)

/** In the order in which they are tried. */
const PORT_RULES: [refusal: string, breaks: (wiring: Wiring) => boolean][] = [
  ['singlePortInput', (wiring) => capacity(wiring) === 1 && wiring.feeders.length > 0],
  ['portFull', (wiring) => wiring.feeders.length >= capacity(wiring)],
  [
    'imageSetNeedsOmni',
    ({ source, target }) =>
      source.capability === 'image.generate' &&
      source.params?.outputMode === 'set' &&
      !(target.capability === 'video.generate' && isOmni(target)),
  ],
  [
    'assetOnlyPort',
    ({ source, target, port, multiInput }) =>
      isStep(source) &&
      (port.resourceOnly ||
        (!multiInput && target.capability === 'video.face_swap' && port.key === 'targetFace')),
  ],
  [
    'assembleGeneratedOnly',
    ({ source, target, port }) =>
      isResource(source) && target.capability === 'video.assemble' && port.key === 'segments',
  ],
  [
    'singleResourcePort',
    ({ source, port, feeders }) =>
      isResource(source) && port.argumentKey !== 'referenceAssetIds' && feeders.some(isResource),
  ],
  [
    'multiRefNeedsOmni',
    ({ source, target, port, feeders }) =>
      isStep(source) && port.key === 'referenceImage' && !isOmni(target) && feeders.some(isStep),
  ],
  [
    'refImageMixedSources',
    ({ source, port, feeders }) =>
      port.key === 'referenceImage' && feeders.some((feeder) => isStep(feeder) !== isStep(source)),
  ],
  [
    'singleCapabilityUpstream',
    ({ source, upstream, multiInput }) => !multiInput && isStep(source) && upstream.some(isStep),
  ],
]

export const allowsMultiInput = (schemaVersion?: number) => (schemaVersion ?? 0) >= 3

/** The ports that the catalogue gives a step, whatever its parameters say. */
export function catalogPorts(entry: CatalogEntry | undefined, intent?: string) {
  return entry?.intents?.find(({ key }) => key === intent)?.inputPorts ?? entry?.inputPorts ?? []
}

export function nodeInputPorts(node: NodeSettings | undefined, catalog: CatalogByKey): InputPort[] {
  if (!node || !isStep(node)) return []
  const ports = catalogPorts(catalog.get(node.capability ?? ''), node.intent)
  if (node.capability !== 'video.generate' || node.intent !== 'create') return ports
  if (isTextToVideo(node.params)) return []
  return node.params?.referenceMode === 'first_last'
    ? ports.filter(({ key }) => key === 'referenceImage')
    : ports
}

/** The message key that says why the connection can't join the board; none when it can. */
export function checkConnection(
  board: Board,
  connection: Connection,
  catalog: CatalogByKey,
  multiInput: boolean,
) {
  const refusal = refusalOf(board, connection, catalog, multiInput)
  return refusal && `canvas.connect.${refusal}`
}

function refusalOf({ nodes, edges }: Board, wanted: Connection, catalog: CatalogByKey, multiInput: boolean) {
  if (wanted.source === wanted.target) return 'selfLoop'
  const dataOf = (key: string) => nodes.find(({ id }) => id === key)?.data
  const source = dataOf(wanted.source)
  const target = dataOf(wanted.target)
  if (!source || !target) return 'missing'
  if (!isStep(target)) return 'resourceNoUpstream'
  const port = nodeInputPorts(target, catalog).find(({ key }) => key === wanted.targetHandle)
  if (!port) return 'needPort'
  if (!port.mediaTypes.includes(outputType(source, catalog) ?? '')) return 'typeMismatch'

  const incoming = edges.filter((edge) => edge.target === wanted.target)
  const inPort = incoming.filter((edge) => edge.targetHandle === port.key)
  if (inPort.some((edge) => edge.source === wanted.source && outputPort(edge) === outputPort(wanted))) {
    return 'duplicated'
  }
  const feeders = inPort.map((edge) => dataOf(edge.source))
  const upstream = incoming.map((edge) => dataOf(edge.source))
  const broken = PORT_RULES.find(([, breaks]) =>
    breaks({ source, target, port, multiInput, feeders, upstream }),
  )
  if (broken) return broken[0]
  return downstreamOf([wanted.target], edges).has(wanted.source) ? 'cycle' : undefined
}

const outputPort = (edge: Connection) => edge.sourceHandle || DEFAULT_OUTPUT_PORT

function outputType(node: NodeSettings, catalog: CatalogByKey) {
  return isResource(node)
    ? node.resource?.type
    : catalog.get(node.capability ?? '')?.outputPort?.mediaTypes[0]
}

/** The given nodes and all that the edges lead to from them. */
export function downstreamOf(keys: string[], edges: Connection[]) {
  const reached = new Set(keys)
  for (const key of reached) {
    for (const edge of edges) if (edge.source === key) reached.add(edge.target)
  }
  return reached
}
