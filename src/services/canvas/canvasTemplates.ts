import { localizedMessage } from '@/i18n/texts'
import { deepCopy } from '@/session/jsonValues'
import { DEFAULT_OUTPUT_PORT } from './boardGraph'
import type { CanvasGraph, GraphEdge, GraphNode, NodeParams, NodeResource } from './canvasRecords'

export interface CanvasTemplate {
  key: string
  /** The packaged picture, below "/static". */
  cover: string
  /** By node key, the parameters that start with a text in the user's language. */
  textParams?: Record<string, string[]>
  graph: CanvasGraph
}

type Place = [x: number, y: number]

function resource(
  key: string,
  [x, y]: Place,
  type: NodeResource['type'],
  batchMode: NodeResource['batchMode'],
) {
  return {
    key,
    kind: 'resource',
    resource: { type, bindingMode: 'runtime', batchMode },
    x,
    y,
  } satisfies GraphNode
}

function step(key: string, [x, y]: Place, use: string, params?: NodeParams): GraphNode {
  const [capability, intent] = use.split(':')
  return { key, kind: 'capability', capability, intent, params, x, y }
}

const edge = (from: string, to: string, toPort: string): GraphEdge => ({
  from,
  fromPort: DEFAULT_OUTPUT_PORT,
  to,
  toPort,
})

/** The template with the title that its texts hold for each node. */
function titled(template: CanvasTemplate) {
  for (const node of template.graph.nodes)
    node.labelKey = `canvas.templates.${template.key}.nodes.${node.key}`
  return template
}

const image = (aspectRatio: string) => ({ imageCount: 1, genModel: 'seedream_5_lite', aspectRatio })
const productImage = (aspectRatio: string) => ({ referencePolicy: 'identity', ...image(aspectRatio) })
const productSet = { outputMode: 'set', ...productImage('1:1'), imageCount: 2 }
const video = (aspectRatio: string) => ({
  genMode: 1,
  referenceMode: 'omni',
  genModel: 'seedance_2_0',
  resolution: '480p',
  duration: 4,
  aspectRatio,
})

export const CANVAS_TEMPLATES: CanvasTemplate[] = [
  titled({
    key: 'storyboard',
    cover: '/images/canvas/tpl-storyboard.webp',
    textParams: { concepts: ['prompt'], motion: ['prompt'] },
    graph: {
      nodes: [
        step('concepts', [260, 160], 'image.generate:create', image('9:16')),
        step('motion', [560, 160], 'video.generate:create', video('9:16')),
      ],
      edges: [edge('concepts', 'motion', 'referenceImage')],
    },
  }),
  titled({
    key: 'videoLocalization',
    cover: '/images/canvas/tpl-video-localization.webp',
    graph: {
      nodes: [
        resource('sourceVideo', [40, 180], 'video', 'primary'),
        step('translate', [300, 180], 'video.translate', {
          originalLang: 'auto',
          destLang: 'en',
          timbre: 'VOICE_CLONE',
        }),
        step('lipSync', [560, 180], 'video.lip_sync'),
        resource('targetFace', [790, 390], 'image', 'single'),
        step('faceSwap', [820, 180], 'video.face_swap'),
        step('cleanup', [1080, 180], 'video.erase', { subtitleRemoval: 1 }),
      ],
      edges: [
        edge('sourceVideo', 'translate', 'source'),
        edge('translate', 'lipSync', 'source'),
        edge('lipSync', 'faceSwap', 'source'),
        edge('targetFace', 'faceSwap', 'targetFace'),
        edge('faceSwap', 'cleanup', 'source'),
      ],
    },
  }),
  titled({
    key: 'productPitch',
    cover: '/images/canvas/tpl-product-pitch.webp',
    textParams: { heroVisual: ['prompt'], productVideo: ['prompt'] },
    graph: {
      schemaVersion: 3,
      nodes: [
        resource('productImage', [40, 180], 'image', 'primary'),
        step('heroVisual', [300, 180], 'image.generate:create', productImage('9:16')),
        step('productVideo', [570, 180], 'video.generate:create', video('9:16')),
      ],
      edges: [
        edge('productImage', 'heroVisual', 'referenceImage'),
        edge('heroVisual', 'productVideo', 'referenceImage'),
      ],
    },
  }),
  titled({
    key: 'dramaRestyle',
    cover: '/images/canvas/tpl-drama-restyle.webp',
    textParams: { restyledShot: ['prompt'] },
    graph: {
      nodes: [
        resource('sourceShot', [40, 120], 'video', 'primary'),
        resource('styleReference', [40, 340], 'image', 'single'),
        step('restyledShot', [390, 220], 'video.generate:restyle', video('adaptive')),
      ],
      edges: [
        edge('sourceShot', 'restyledShot', 'referenceVideo'),
        edge('styleReference', 'restyledShot', 'referenceImage'),
      ],
    },
  }),
  titled({
    key: 'ecommerceImageSet',
    cover: '/images/canvas/tpl-ecommerce-image-set.webp',
    textParams: { heroShot: ['prompt'], sceneSet: ['prompt'], detailSet: ['prompt'] },
    graph: {
      schemaVersion: 3,
      nodes: [
        resource('productOriginal', [40, 220], 'image', 'primary'),
        step('heroShot', [300, 220], 'image.generate:create', productImage('1:1')),
        step('sceneSet', [600, 100], 'image.generate:create', productSet),
        step('detailSet', [600, 360], 'image.generate:create', productSet),
      ],
      edges: [
        edge('productOriginal', 'heroShot', 'referenceImage'),
        edge('heroShot', 'sceneSet', 'referenceImage'),
        edge('heroShot', 'detailSet', 'referenceImage'),
      ],
    },
  }),
]

/** The graph that a canvas made from the template starts with. */
export function templateGraph({ key, textParams = {}, graph }: CanvasTemplate, locale: string) {
  const copy = deepCopy(graph)
  for (const node of copy.nodes) {
    for (const name of textParams[node.key] ?? []) {
      const text = localizedMessage(`canvas.templates.${key}.params.${node.key}.${name}`, locale)
      node.params = { ...node.params, [name]: text }
    }
  }
  return copy
}
