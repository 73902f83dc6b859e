import type { CanvasNodeState, CanvasRunStatus } from '../../src/services/canvas/canvasRecords.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { shortened } from '../shortened.ts'
import { feedersOf, isStep, reach } from './graph.ts'
import { pickedOutputs } from './materials.ts'
import type { Media, Run, RunItem, RunNode } from './records.ts'
import { CANVAS_REFUSALS } from './refusals.ts'
import { mainInput, mediaOfAsset, mixOf, outputsOf, STEPS } from './steps.ts'

/** By the task clock. */
const QUEUE_MS = 500
const STEP_MS = 5000
const ERASE_BY_HAND = 2

const DEAD_ENDS: CanvasNodeState[] = ['FAILED', 'SKIPPED', 'CANCELLED']
const GOING: CanvasNodeState[] = ['READY', 'SUBMITTED', 'RUNNING', 'AWAITING_INPUT']

const INPUT_GONE = {
  code: 'INPUT_MISSING',
  message: '输入的素材已被删除，积分已退回',
  messageEn: 'The input was deleted. Your credits were returned.',
  retryable: false,
  specificMessage: true,
}

/** Where a node stands. */
export interface Place {
  run: Run
  item: RunItem
  node: RunNode
}

export const isFinished = ({ state }: RunNode) => state === 'SUCCESS' || DEAD_ENDS.includes(state)
const awaitsPick = ({ state }: RunNode) => state === 'AWAITING_SELECTION' || state === 'AWAITING_IMAGE_SET'
export const isImageSet = ({ params }: RunNode) => params.outputMode === 'set'

/** The nodes that a run executes itself. */
export const executedNodes = ({ items }: Pick<Run, 'items'>) =>
  items.flatMap(({ nodes }) => nodes).filter(({ reused }) => !reused)

export const costOf = (nodes: RunNode[]) => nodes.reduce((sum, { cost }) => sum + cost, 0)

export function statusOf(run: Run): CanvasRunStatus {
  const nodes = executedNodes(run)
  const some = (...states: CanvasNodeState[]) => nodes.some(({ state }) => states.includes(state))
  if (some('CANCELLED')) return 'CANCELLED'
  if (nodes.every(({ state, attempts }) => !attempts && (state === 'WAITING' || state === 'READY')))
    return 'PENDING'
  if (some(...GOING)) return 'RUNNING'
  if (nodes.some(awaitsPick)) return 'AWAITING_SELECTION'
  if (!some('FAILED')) return 'SUCCESS'
  return some('SUCCESS') ? 'PARTIAL_FAILED' : 'FAILED'
}

/** Takes runs through their graphs. A run is paid at its start; what it then doesn't deliver is given back. */
export class RunEngine {
  constructor(private readonly sandbox: Sandbox) {}

  /** Charges the nodes in one sum and lets them wait for their turn. */
  open(run: Run, nodes: RunNode[]) {
    const charge = this.sandbox.credits.spend(run.user, costOf(nodes), run.canvas.name)
    const since = this.sandbox.clock.now()
    for (const node of nodes) Object.assign(node, { charge, since, state: 'WAITING', failure: undefined })
    this.advance(run)
  }

  /** Catches up with the clock, however long nobody has asked. */
  advance(run: Run) {
    for (const item of run.items) {
      for (const node of item.nodes) while (this.#moveOn({ run, item, node }));
    }
  }

  cancel(run: Run) {
    for (const node of executedNodes(run).filter((open) => !isFinished(open))) {
      // Images that were made are delivered, picked or not.
      if (awaitsPick(node)) node.charge = undefined
      if (node.task?.status === 0) node.task.status = 4
      this.#end(run, node, 'CANCELLED')
    }
  }

  retry({ run, item, node }: Place) {
    if (node.state !== 'FAILED' || statusOf(run) === 'CANCELLED') throw new Refusal(CANVAS_REFUSALS.movedOn)
    const dependants = reach(run.canvas.graph, [node.step.key], 'downstream')
    this.open(run, [
      node,
      ...item.nodes.filter(({ step, state }) => dependants.has(step.key) && state === 'SKIPPED'),
    ])
  }

  /** A later pick changes no step that has run: those are out of date then. */
  select({ run, node }: Place, indices: number[]) {
    if (!awaitsPick(node) && node.state !== 'SUCCESS') throw new Refusal(CANVAS_REFUSALS.movedOn)
    const known = indices.every((index) => node.outputs[index]?.kind === 'image')
    if (!known || !indices.length || (indices.length > 1 && !isImageSet(node))) {
      throw new Refusal('invalid', { field: 'indices' })
    }
    node.picks = [...new Set(indices)].toSorted((a, b) => a - b)
    this.#enter(node, 'SUCCESS', this.sandbox.clock.now())
    this.advance(run)
  }

  setRegions({ node }: Place, regions: object[]) {
    if (node.state !== 'AWAITING_INPUT') throw new Refusal(CANVAS_REFUSALS.movedOn)
    node.regions = regions
    this.#enter(node, 'READY', this.sandbox.clock.now())
  }

  /** What reaches a node; none when an asset was deleted meanwhile. */
  inputsOf({ run, item, node }: Place): Media[] | undefined {
    const inputs: Media[] = []
    for (const feeder of feedersOf(run.canvas.graph, node.step.key)) {
      const asset = item.assets.get(feeder.key)
      if (asset && !this.sandbox.library.assets.has(asset.id)) return undefined
      if (asset) inputs.push(mediaOfAsset(this.sandbox, run.user, asset))
      else inputs.push(...pickedOutputs(item.nodes.find(({ step }) => step.key === feeder.key)!))
    }
    return inputs
  }

  /** Gives true when the node has come into another state. */
  #moveOn(place: Place) {
    const { node } = place
    const { state, since } = node
    const queued = this.sandbox.clock.now() - since >= QUEUE_MS
    if (state === 'WAITING') this.#leaveWaiting(place)
    else if (state === 'READY' && queued) this.#submit(place)
    else if (state === 'SUBMITTED' && queued) this.#enter(node, 'RUNNING', since + QUEUE_MS)
    else if (state === 'RUNNING') this.#collect(place)
    return node.state !== state
  }

  #leaveWaiting({ run, item, node }: Place) {
    const feeders = feedersOf(run.canvas.graph, node.step.key).filter(isStep)
    const before = item.nodes.filter(({ step }) => feeders.some(({ key }) => key === step.key))
    if (before.some(({ state }) => DEAD_ENDS.includes(state))) return this.#end(run, node, 'SKIPPED')
    if (before.some(({ state }) => state !== 'SUCCESS')) return
    for (const done of before) node.taken[done.step.key] = pickedOutputs(done).map(({ fileId }) => fileId)
    const byHand =
      node.step.capability === 'video.erase' && Number(node.params.subtitleRemoval) === ERASE_BY_HAND
    const since = Math.max(node.since, ...before.map((done) => done.since))
    this.#enter(node, byHand && !node.regions ? 'AWAITING_INPUT' : 'READY', since)
  }

  #submit(place: Place) {
    const { run, item, node } = place
    const { tasks } = this.sandbox
    const inputs = this.inputsOf(place)
    node.attempts++
    if (!inputs) {
      node.failure = INPUT_GONE
      return this.#end(run, node, 'FAILED')
    }
    const main = mainInput(inputs)
    const wording = node.params.prompt ?? node.params.text
    const text = typeof wording === 'string' ? wording : undefined
    const plan = {
      taskType: STEPS[node.step.capability!]!.taskType,
      name: shortened(text ?? '', 24) || (item.primary?.name ?? run.canvas.name),
      cost: node.cost,
      params: { ...node.params, ...mixOf(inputs), normalizedRegions: node.regions },
      asset: main?.asset,
      text,
    }
    const startedAt = node.since + QUEUE_MS
    node.task = Object.assign(tasks.create(run.user, plan, ''), {
      startedAt,
      length: STEP_MS,
      attempts: node.attempts,
    })
    if (main) {
      const format = this.sandbox.files.find(run.user, main.fileId)?.format
      Object.assign(node.task, {
        sourceFileId: main.fileId,
        coverFileId: main.coverFileId,
        seconds: main.seconds,
        format,
      })
    }
    tasks.all.set(node.task.id, node.task)
    this.#enter(node, 'SUBMITTED', startedAt)
  }

  #collect({ run, node }: Place) {
    const task = node.task!
    const end = task.startedAt + task.length
    if (task.status === 0 && this.sandbox.clock.now() >= end) this.sandbox.tasks.settle()
    if (task.status === 0) return
    node.outputs = outputsOf(this.sandbox, task, run.user)
    if (!node.outputs.length) {
      node.failure = task.failure ?? INPUT_GONE
      return this.#end(run, node, 'FAILED')
    }
    if (node.outputs.length > 1)
      return this.#enter(node, isImageSet(node) ? 'AWAITING_IMAGE_SET' : 'AWAITING_SELECTION', end)
    node.picks = [0]
    this.#enter(node, 'SUCCESS', end)
  }

  #enter(node: RunNode, state: CanvasNodeState, since: number) {
    Object.assign(node, { state, since })
  }

  #end(run: Run, node: RunNode, state: CanvasNodeState) {
    if (node.charge) this.sandbox.credits.giveBack(run.user, node.charge, node.cost)
    Object.assign(node, { state, charge: undefined })
  }
}
