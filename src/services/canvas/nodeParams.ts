import { deepCopy } from '@/session/jsonValues'
import type { CanvasGraph, GraphNode, NodeParams } from './canvasRecords'

const VIDEO_DEFAULTS = {
  genMode: 1,
  referenceMode: 'omni',
  genModel: 'seedance_2_0',
  resolution: '480p',
  duration: 4,
  aspectRatio: 'adaptive',
}

/** What a new step starts with, by `capabilityKey` or by its capability alone. */
export const DEFAULT_NODE_PARAMS: Record<string, NodeParams> = {
  'image.generate:create': {
    genModel: 'seedream_5_lite',
    imageCount: 1,
    resolution: '2k',
    aspectRatio: '9:16',
  },
  'video.generate:create': VIDEO_DEFAULTS,
  'video.generate:restyle': VIDEO_DEFAULTS,
  'video.translate': { originalLang: 'auto', destLang: 'en', timbre: 'VOICE_CLONE' },
  'subtitle.translate': { originalLang: 'auto', destLang: 'en' },
  'multispeaker.translate': { originalLang: 'auto', destLang: 'en' },
  'video.erase': { subtitleRemoval: 1 },
  'audio.tts': { lang: 'auto', emotion: 'auto', textNormalization: 'auto' },
}

export const capabilityKey = (capability = '', intent?: string) =>
  intent ? `${capability}:${intent}` : capability

export const isBlank = (value: unknown) => value == null || (typeof value === 'string' && !value.trim())

/** A video is made from its text alone. */
export const isTextToVideo = (params?: NodeParams) => Number(params?.genMode) === 0

/** The parameters with the defaults of those that are missing; nothing that is set changes or moves. */
export function normalizeNodeParams(capability = '', intent?: string, params: NodeParams = {}): NodeParams {
  const defaults = DEFAULT_NODE_PARAMS[capabilityKey(capability, intent)] ?? DEFAULT_NODE_PARAMS[capability]
  const absent = absentOnPurpose(capability, params)
  const filled = { ...params }
  for (const [key, value] of Object.entries(defaults ?? {})) {
    if (isBlank(filled[key]) && !absent.includes(key)) filled[key] = value
  }
  return filled
}

function absentOnPurpose(capability: string, params: NodeParams) {
  if (capability !== 'video.generate') return isBlank(params.sourceLang) ? [] : ['originalLang']
  // The default sizes are those of the default model; another one may have none.
  const sizes = isBlank(params.genModel) ? [] : ['resolution', 'duration', 'aspectRatio']
  return isTextToVideo(params) ? [...sizes, 'referenceMode'] : sizes
}

/** Brings a node that an older version of the app saved up to date. */
export function migrateGraphNode(node: GraphNode): GraphNode {
  if (node.kind !== 'capability') return node
  const { capability } = node
  const generates = capability === 'image.generate' || capability === 'video.generate'
  const wasImageEdit = capability === 'image.generate' && node.intent === 'edit'
  const intent = wasImageEdit || (generates && !node.intent) ? 'create' : node.intent

  const params = normalizeNodeParams(capability, intent, node.params ?? {})
  if (wasImageEdit) params.referencePolicy = 'edit'
  delete params.llmModel
  if (capability === 'video.translate') {
    delete params.needLipSync
    delete params.syncStrategy
  }
  if (capability === 'video.erase' && ![1, 2].includes(Number(params.subtitleRemoval)))
    params.subtitleRemoval = 1

  const same = intent === node.intent && JSON.stringify(params) === JSON.stringify(node.params ?? {})
  return same ? node : { ...node, intent, params }
}

export function loadGraph(graph: Partial<CanvasGraph>): CanvasGraph {
  const { nodes, edges } = deepCopy(graph)
  return { nodes: (nodes ?? []).map(migrateGraphNode), edges: edges ?? [] }
}
