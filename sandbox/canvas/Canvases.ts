import { createHmac, randomBytes } from 'node:crypto'
import { Input } from '../Input.ts'
import type { User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { readGraph } from './graph.ts'
import type { Canvas, PartialRunRequest, Run, RunRequest } from './records.ts'
import { CANVAS_REFUSALS } from './refusals.ts'
import { costOf, executedNodes, RunEngine, type Place } from './RunEngine.ts'
import { RunPlanner } from './RunPlanner.ts'

/** A run of the whole canvas, or from one node. */
type Launch = RunRequest | PartialRunRequest

type Content = Pick<Canvas, 'name' | 'graphJson'> & Partial<Canvas>

/** The users' canvases and their runs. */
export class Canvases {
  readonly engine: RunEngine
  readonly #canvases = new Map<number, Canvas>()
  readonly #runs = new Map<number, Run>()
  /** The id of the run that a user's idempotency key has started. */
  readonly #launched = new Map<string, number>()
  readonly #quoteSecret = randomBytes(32)

  constructor(private readonly sandbox: Sandbox) {
    this.engine = new RunEngine(sandbox)
  }

  of(user: User) {
    const own = [...this.#canvases.values()].filter(({ owner }) => owner === user.id)
    return own.toSorted((a, b) => b.updateTime - a.updateTime || b.id - a.id)
  }

  get(user: User, id: number) {
    const canvas = this.#canvases.get(id)
    if (canvas?.owner !== user.id) throw new Refusal('notFound')
    return canvas
  }

  create(user: User, content: Content) {
    return this.keep(this.draft(user, content))
  }

  keep(canvas: Canvas) {
    this.#canvases.set(canvas.id, canvas)
    return canvas
  }

  /** A canvas that can be priced, but is nobody's until it is kept. */
  draft(user: User, { name, graphJson, fromAgent = false }: Content): Canvas {
    const graph = readGraph(graphJson)
    const id = this.sandbox.nextId()
    return {
      id,
      owner: user.id,
      name,
      graphJson,
      graph,
      version: 1,
      fromAgent,
      updateTime: Date.now(),
    }
  }

  update(canvas: Canvas, { name, graphJson, version }: Pick<Canvas, 'name' | 'graphJson' | 'version'>) {
    if (version !== canvas.version) throw new Refusal(CANVAS_REFUSALS.version)
    Object.assign(canvas, {
      name,
      graphJson,
      graph: readGraph(graphJson),
      version: version + 1,
      updateTime: Date.now(),
    })
  }

  remove(canvas: Canvas) {
    for (const run of this.runsOf(canvas)) {
      this.engine.cancel(run)
      this.#runs.delete(run.id)
    }
    this.#canvases.delete(canvas.id)
  }

  /** Newest first. */
  runsOf({ id }: Canvas) {
    return [...this.#runs.values()].filter(({ canvas }) => canvas.id === id).toReversed()
  }

  run(user: User, id: number) {
    const run = this.#runs.get(id)
    if (run?.user.id !== user.id) throw new Refusal('notFound')
    return run
  }

  place(user: User, nodeId: number): Place {
    for (const run of this.#runs.values()) {
      for (const item of run.user.id === user.id ? run.items : []) {
        const node = item.nodes.find(({ id }) => id === nodeId)
        if (node) return { run, item, node }
      }
    }
    throw new Refusal('notFound')
  }

  quote(user: User, canvas: Canvas, launch: Launch) {
    const items = this.plan(user, canvas, launch)
    const nodes = executedNodes({ items })
    const estimatedCredits = costOf(nodes)
    const balanceCredits = this.sandbox.credits.balance(user).total
    const quoted = JSON.stringify([user.id, canvas.id, canvas.version, launch, estimatedCredits])
    return {
      estimatedCredits,
      quoteToken: createHmac('sha256', this.#quoteSecret).update(quoted).digest('base64url'),
      sufficient: estimatedCredits <= balanceCredits,
      unestimatedNodes: 0,
      itemCount: items.length,
      totalNodes: nodes.length,
      balanceCredits,
    }
  }

  /** A key that was accepted before gives its first run, whatever else the request holds; a new one needs its quote. */
  accept(user: User, canvasId: number, launch: Launch, idempotencyKey: string, quoteToken: string) {
    const key = `${user.id} ${idempotencyKey}`
    const known = this.#launched.get(key)
    if (known) return known
    const canvas = this.get(user, canvasId)
    if (!quoteToken || quoteToken !== this.quote(user, canvas, launch).quoteToken)
      throw new Refusal(CANVAS_REFUSALS.quote)
    const { id } = this.start(user, canvas, launch)
    this.#launched.set(key, id)
    return id
  }

  /** Charges a run and starts it. */
  start(user: User, canvas: Canvas, launch: Launch) {
    const { nextId } = this.sandbox
    const items = this.plan(user, canvas, launch)
    const run: Run = { id: nextId(), user, canvas: { ...canvas }, createTime: Date.now(), items }
    for (const node of items.flatMap(({ nodes }) => nodes)) node.id = nextId()
    this.engine.open(run, executedNodes(run))
    this.#runs.set(run.id, run)
    return run
  }

  settle() {
    for (const run of this.#runs.values()) this.engine.advance(run)
  }

  /** The items that a launch would run, each node with its cost. */
  plan(user: User, canvas: Canvas, launch: Launch) {
    const planner = new RunPlanner(this.sandbox, user, canvas, this.runsOf(canvas))
    return 'items' in launch ? planner.full(new Input(launch)) : planner.partial(new Input(launch))
  }
}
