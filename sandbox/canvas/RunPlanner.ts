import { FIXTURE_SECONDS } from '../fixtures.ts'
import { Input } from '../Input.ts'
import type { Asset, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Voices } from '../voices/Voices.ts'
import { catalogEntry } from './catalog.ts'
import { feedersOf, isStep, reach, stepsInOrder } from './graph.ts'
import { hasResult, latestOutput } from './materials.ts'
import type { Canvas, CanvasGraph, GraphNode, Run, RunItem, RunNode } from './records.ts'
import { CANVAS_REFUSALS } from './refusals.ts'
import { mainInput, STEPS } from './steps.ts'

const MOST_ITEMS = 500
const REFERENCE_KEYS = ['refImageAssetId', 'endFrameAssetId', 'referenceAssetIds']

/** Turns the request for a run into its items, checked and priced. Nothing is stored or charged. */
export class RunPlanner {
  readonly #graph: CanvasGraph

  constructor(
    private readonly sandbox: Sandbox,
    private readonly user: User,
    canvas: Canvas,
    /** The earlier runs of the canvas, newest first. */
    private readonly runs: Run[],
  ) {
    this.#graph = canvas.graph
  }

  full(request: Input) {
    const { items } = request.fields
    if (!Array.isArray(items) || !items.length || items.length > MOST_ITEMS) return request.refuse('items')
    return items.map((fields, index) => {
      const item = this.#item(new Input(fields), `item-${index + 1}`)
      for (const step of stepsInOrder(this.#graph)!) item.nodes.push(this.#node(step, item))
      return item
    })
  }

  partial(request: Input) {
    const graph = this.#graph
    const start = request.text('startNodeKey')
    if (!graph.nodes.some((node) => node.key === start && isStep(node)))
      throw new Refusal(CANVAS_REFUSALS.noStep)
    const mode = request.text('mode', { pattern: /^(NODE_ONLY|WITH_DOWNSTREAM)$/ })
    const executed = mode === 'NODE_ONLY' ? new Set([start]) : reach(graph, [start], 'downstream')
    const involved = reach(graph, executed, 'upstream')

    const base = this.#baseItem(request)
    const item = this.#item(request.record('item'), base?.key ?? 'item-1')
    if (base) {
      item.primary ??= base.primary
      item.overrides = this.#languages(base, executed)
    }
    for (const step of stepsInOrder(graph)!.filter(({ key }) => involved.has(key))) {
      const node = executed.has(step.key) ? this.#node(step, item) : this.#reused(step, base)
      if (node) item.nodes.push(node)
    }
    return [item]
  }

  /** The request does not repeat the languages that its item was run in. A step that was set to another one since takes that. */
  #languages({ nodes, overrides }: RunItem, executed: Set<string>) {
    const languages = { ...overrides }
    for (const key of Object.keys(overrides).filter((step) => executed.has(step))) {
      const isThis = ({ step }: RunNode) => step.key === key
      const earlier = nodes.find(isThis) ?? latestOutput(this.runs, isThis)?.node
      const destLang = this.#graph.nodes.find((node) => node.key === key)?.params?.destLang
      if (destLang !== earlier?.step.params?.destLang) languages[key] = { destLang: destLang as string }
    }
    return languages
  }

  #baseItem(request: Input) {
    if (!request.has('baseRunId')) return undefined
    const run = this.runs.find(({ id }) => id === request.id('baseRunId'))
    const item = run?.items.find(({ key }) => key === request.text('baseItemKey'))
    if (!item) throw new Refusal('notFound')
    return item
  }

  #item(fields: Input, key: string): RunItem {
    const ids = new Input(fields.fields.inputAssetIds)
    const resources = this.#graph.nodes.filter(({ resource }) => resource)
    const assets = new Map<string, Asset>()
    for (const { key: nodeKey, resource } of resources) {
      const id = ids.optionalWhole(nodeKey) ?? resource?.assetIds?.[0]
      if (id === undefined) continue
      const asset = this.sandbox.library.asset(this.user, id)
      assets.set(nodeKey, asset.kind === resource?.type ? asset : ids.refuse(nodeKey))
    }
    const batch = resources.find(({ resource }) => resource?.batchMode === 'primary')
    const primary = batch
      ? assets.get(batch.key)
      : (mainInput([...assets.values()]) ?? [...assets.values()][0])
    const overrides = Object.entries(new Input(fields.fields.paramOverrides).fields).map(
      ([nodeKey, override]) =>
        [nodeKey, { destLang: new Input(override).text('destLang', { max: 16 }) }] as const,
    )
    return { key, assets, primary, overrides: Object.fromEntries(overrides), nodes: [] }
  }

  #node(step: GraphNode, item: RunItem): RunNode {
    const params = new Input({ ...step.params, ...item.overrides[step.key] })
    const feeders = feedersOf(this.#graph, step.key)
    for (const feeder of feeders) {
      if (!isStep(feeder) && !item.assets.has(feeder.key)) params.refuse('inputAssetIds')
      if (isStep(feeder) && !item.nodes.some((node) => node.step.key === feeder.key)) {
        throw new Refusal(CANVAS_REFUSALS.upstream)
      }
    }
    this.#checkSettings(step, params, feeders)
    return {
      id: 0,
      step,
      params: params.fields,
      state: 'WAITING',
      since: 0,
      cost: STEPS[step.capability!]!.price(params, this.#inputSeconds(step, item)),
      attempts: 0,
      outputs: [],
      picks: [],
      taken: {},
      reused: false,
    }
  }

  #checkSettings({ capability }: GraphNode, params: Input, feeders: GraphNode[]) {
    const required = catalogEntry(capability)?.requiredKeys ?? []
    if (required.some((key) => !params.has(key))) throw new Refusal(CANVAS_REFUSALS.unset)
    const references = REFERENCE_KEYS.flatMap((key) => params.fields[key] ?? [])
    for (const id of references) this.sandbox.library.asset(this.user, Number(id))
    const { timbre } = params.fields
    if (timbre && timbre !== 'VOICE_CLONE') this.sandbox.part(Voices).get(this.user, timbre)
    const fromReferences = capability === 'video.generate' && params.optionalWhole('genMode') === 1
    if (fromReferences && !references.length && !feeders.length)
      throw new Refusal(CANVAS_REFUSALS.noReference)
  }

  /** What the board shows of the step. Nothing can be made from images that still wait for the pick. */
  #reused(step: GraphNode, base?: RunItem): RunNode | undefined {
    const isResult = (node: RunNode) =>
      node.step.key === step.key && node.step.capability === step.capability && hasResult(node)
    const earlier = base?.nodes.find(isResult) ?? latestOutput(this.runs, isResult)?.node
    return earlier?.state === 'SUCCESS' ? { ...earlier, cost: 0, charge: undefined, reused: true } : undefined
  }

  /** How long the video or sound will be that reaches a step; 0 when none does. */
  #inputSeconds(step: GraphNode, item: RunItem): number {
    const inputs = feedersOf(this.#graph, step.key).map((feeder) => {
      const asset = item.assets.get(feeder.key)
      return {
        feeder,
        asset,
        kind: asset?.kind ?? catalogEntry(feeder.capability)?.outputPort?.mediaTypes[0] ?? '',
      }
    })
    const main = mainInput(inputs)
    if (!main) return 0
    if (main.asset) return Number(main.asset.timeSpan)
    return Number(main.feeder.params?.duration) || this.#inputSeconds(main.feeder, item) || FIXTURE_SECONDS
  }
}
