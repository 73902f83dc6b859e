import { expect, test } from 'vitest'
import { boardToGraph, graphToBoard } from './boardGraph'
import { arrangeNodes } from './boardLayout'
import type { CanvasGraph, CatalogEntry, GraphNode, InputPort, NodeParams } from './canvasRecords'
import { checkConnection } from './connections'
import { graphSignature, savedSignature } from './graphSignature'
import { loadGraph, normalizeNodeParams } from './nodeParams'
import { validateGraph } from './validateGraph'

const port = (key: string, media: string, more?: Partial<InputPort>) => ({
  key,
  mediaTypes: [media],
  ...more,
})
const entry = (capability: string, output: string, ...inputPorts: InputPort[]): [string, CatalogEntry] => [
  capability,
  { capability, inputPorts, outputPort: { mediaTypes: [output] } },
]
const CATALOG = new Map([
  entry('image.generate', 'image', port('referenceImage', 'image', { maxCount: 2 })),
  entry(
    'video.generate',
    'video',
    port('referenceImage', 'image', { maxCount: 2, argumentKey: 'referenceAssetIds' }),
    port('referenceVideo', 'video'),
  ),
  entry('video.face_swap', 'video', port('source', 'video', { required: true }), port('targetFace', 'image')),
  entry('video.assemble', 'video', port('segments', 'video', { maxCount: 3 })),
])

const step = (capability: string, params?: NodeParams, intent?: string) =>
  ({ kind: 'capability', capability, params, intent }) as const
const resource = (type: 'image' | 'video', batchMode: 'single' | 'primary' = 'single') =>
  ({ kind: 'resource', resource: { type, bindingMode: 'runtime', batchMode } }) as const

/** Nodes by name; a digit at the end of a key makes a further one of the kind. */
const KINDS: Record<string, Omit<GraphNode, 'key'>> = {
  photo: resource('image'),
  clip: resource('video', 'primary'),
  draw: step('image.generate'),
  edit: step('image.generate', { referencePolicy: 'edit' }),
  set: step('image.generate', { outputMode: 'set' }),
  omni: step('video.generate', { referenceMode: 'omni' }),
  frames: step('video.generate', { referenceMode: 'first_last' }, 'create'),
  text: step('video.generate', { genMode: 0 }, 'create'),
  swap: step('video.face_swap'),
  join: step('video.assemble'),
  gone: step('video.retired'),
}

/** A graph from words such as "photo>draw.referenceImage", or a key alone. */
function graphOf(words: string, schemaVersion = 3): CanvasGraph {
  const parts = words.split(' ').map((word) => word.split(/[>.]/) as [string, string?, string?])
  const keys = new Set(parts.flatMap((part) => part.slice(0, 2) as string[]))
  return {
    schemaVersion,
    nodes: [...keys].map((key) => ({ key, ...KINDS[key.replace(/\d$/, '')]! })),
    edges: parts.flatMap(([from, to, toPort]) => (to ? [{ from, to, toPort }] : [])),
  }
}

test.each([
  ['draw>draw.referenceImage', 3, 'selfLoop'],
  ['draw>photo.source', 3, 'resourceNoUpstream'],
  ['photo>text.referenceImage', 3, 'needPort'],
  ['clip>frames.referenceVideo', 3, 'needPort'],
  ['clip>draw.referenceImage', 3, 'typeMismatch'],
  ['photo>omni.referenceImage photo>omni.referenceImage', 3, 'duplicated'],
  ['photo>omni.referenceImage photo2>omni.referenceImage', 3, undefined],
  ['photo>omni.referenceImage photo2>omni.referenceImage', 0, 'singlePortInput'],
  ['photo>omni.referenceImage photo2>omni.referenceImage photo3>omni.referenceImage', 3, 'portFull'],
  ['set>swap.targetFace', 0, 'imageSetNeedsOmni'],
  ['set>omni.referenceImage', 3, undefined],
  ['draw>swap.targetFace', 0, 'assetOnlyPort'],
  ['draw>swap.targetFace', 3, undefined],
  ['clip>join.segments', 3, 'assembleGeneratedOnly'],
  ['photo>draw.referenceImage photo2>draw.referenceImage', 3, 'singleResourcePort'],
  ['draw>frames.referenceImage draw2>frames.referenceImage', 3, 'multiRefNeedsOmni'],
  ['photo>omni.referenceImage draw>omni.referenceImage', 3, 'refImageMixedSources'],
  ['draw>omni.referenceImage swap>omni.referenceVideo', 0, 'singleCapabilityUpstream'],
  ['swap>swap2.source swap2>swap3.source swap3>swap.source', 3, 'cycle'],
])('the last edge of %s (schema %i) meets %s', (words, schemaVersion, refusal) => {
  const { nodes, edges } = graphToBoard(graphOf(words))
  const refused = checkConnection(
    { nodes, edges: edges.slice(0, -1) },
    edges.at(-1)!,
    CATALOG,
    schemaVersion >= 3,
  )
  expect(refused).toBe(refusal && `canvas.connect.${refusal}`)
})

test.each([
  ['photo', 'validate.noCapability', undefined],
  ['gone', 'validate.unavailableCapability', 'gone'],
  ['text', 'validate.invalidIntent', 'text'],
  ['clip>draw.referenceImage clip2', 'validate.multiplePrimary', undefined],
  ['clip>draw.referenceImage', 'connect.typeMismatch', 'draw'],
  ['edit', 'validate.requiredPort', 'edit'],
  ['photo>swap.targetFace', 'validate.requiredPort', 'swap'],
  ['omni>join.segments', 'validate.assembleMinSegments', 'join'],
  ['draw photo', 'validate.unconnectedResource', 'photo'],
])('%s is not saved: %s', (words, key, nodeKey) =>
  expect(validateGraph(graphOf(words), CATALOG)).toEqual({ messageKey: `canvas.${key}`, nodeKey }),
)

test('the assets of the next run and the results never reach the saved graph', () => {
  const { nodes, edges } = graphToBoard(graphOf('photo>swap.targetFace'))
  Object.assign(nodes[0]!.data, { runtimeAssetIds: [7], state: 'SUCCESS' })
  nodes[1]!.position = { x: 0.4, y: 10.6 }
  expect(JSON.parse(JSON.stringify(boardToGraph(nodes, edges)))).toEqual({
    nodes: [
      { key: 'photo', ...resource('image'), x: 60, y: 120 },
      { key: 'swap', kind: 'capability', capability: 'video.face_swap', x: 0, y: 11 },
    ],
    edges: [{ from: 'photo', fromPort: 'artifact', to: 'swap', toPort: 'targetFace' }],
  })
})

test('older nodes are brought up to date when they are loaded', () => {
  const [image, erase, translate] = loadGraph({
    nodes: [
      { key: 'a', ...step('image.generate', { llmModel: 'x' }, 'edit') },
      { key: 'b', ...step('video.erase', { subtitleRemoval: 3 }) },
      { key: 'c', ...step('video.translate', { sourceLang: 'ja', needLipSync: true, syncStrategy: 1 }) },
    ],
  }).nodes
  expect([image?.intent, image?.params?.referencePolicy, image?.params?.llmModel]).toEqual([
    'create',
    'edit',
    undefined,
  ])
  expect(erase?.params).toEqual({ subtitleRemoval: 1 })
  expect(translate?.params).toEqual({ sourceLang: 'ja', destLang: 'en', timbre: 'VOICE_CLONE' })
})

test('what the form has taken from a video step is not filled in again', () => {
  const params = { prompt: 'rain', genMode: 0, genModel: 'other' }
  expect(JSON.stringify(normalizeNodeParams('video.generate', 'create', params))).toBe(JSON.stringify(params))
})

test('a signature knows parameters and edges, but neither places, titles nor order', () => {
  const graph = loadGraph(graphOf('photo>omni.referenceImage clip>omni.referenceVideo'))
  const signature = savedSignature(JSON.stringify(graph))
  const changed = (params: NodeParams) =>
    graph.nodes.map((node) => (node.params ? { ...node, x: 9, params: { ...params, ...node.params } } : node))
  expect(
    graphSignature({ nodes: changed({ name: 'x' }).toReversed(), edges: graph.edges.toReversed() }),
  ).toBe(signature)
  expect(graphSignature({ ...graph, nodes: changed({ prompt: 'x' }) })).not.toBe(signature)
  expect(graphSignature({ ...graph, edges: graph.edges.slice(1) })).not.toBe(signature)
  expect(savedSignature('{')).toBeUndefined()
})

test('arranged image sets leave each other room', () => {
  const board = graphToBoard(graphOf('set set2'))
  for (const { data } of board.nodes) data.images = [0, 1].map((index) => ({ index, url: '' }))
  expect(arrangeNodes(board).map(({ position }) => position.y)).toEqual([80, 488])
})

test.each([
  ['swap>swap2 swap>swap3 swap2>swap4 swap3>swap4', ['80 160', '440 80', '440 240', '800 160']],
  ['swap>swap2 swap2>swap', ['80 80', '440 80']],
])('%s is arranged in centred columns', (words, places) => {
  const nodes = arrangeNodes(graphToBoard(graphOf(words)))
  expect(nodes.map(({ position }) => `${position.x} ${position.y}`)).toEqual(places)
})
