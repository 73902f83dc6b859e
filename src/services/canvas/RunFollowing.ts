import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { readList } from '@/session/readList'
import { runsPath } from './CanvasDrafts'
import type { CanvasModel } from './CanvasModel'
import type {
  CanvasMaterials,
  CanvasRun,
  CanvasRunNode,
  CanvasRunSummary,
  PendingCanvasRun,
  RecordId,
} from './canvasRecords'
import {
  awaitsImages,
  editableNodeData,
  isRunActive,
  keepAddresses,
  mergeMaterials,
  mergeRunItem,
  picksOf,
  resultFor,
  RUN_PAGE_SIZE,
  runInputCount,
} from './runResults'

const POLL_INTERVAL = 4000

export const wholeMaterials = (reply?: Partial<CanvasMaterials> | null): CanvasMaterials => ({
  nodes: reply?.nodes ?? [],
  resources: reply?.resources ?? [],
})

/** Which results the board shows: those of one run, read again while it goes on, or the latest of each node. */
export class RunFollowing {
  readonly #reads = new Latest()
  #timer: ReturnType<typeof setTimeout> | undefined
  #visible = false
  /** The failure of a read that nobody asked for; it goes with the next good one. */
  #readError = ''

  constructor(private readonly model: CanvasModel) {}

  async load(runId: RecordId, page = 1, polled = false) {
    const { model } = this
    const [sameCanvas, latest] = [model.follow(), this.#reads.begin()]
    // A poll meanwhile would take the place of what was asked for.
    this.stop()
    const read = () =>
      model.library.api<CanvasRun>(`/canvas/runs/${runId}?page=${page}&size=${RUN_PAGE_SIZE}`)
    const show = (run: CanvasRun) => {
      this.#show(run, page, polled)
      polled = true
    }
    // A run may go on only a moment after a pick.
    await readList(model.library, () => sameCanvas() && latest(), read, show).finally(
      () => latest() && this.#schedule(),
    )
  }

  #show(run: CanvasRun, page: number, polled: boolean) {
    const { model } = this
    if (String(run.canvasId) !== model.id) throw new Error('canvas.partial.missingContext')
    const reloaded = String(model.run?.id) === String(run.id) && model.runPage === page
    const shownKey = reloaded ? model.currentItem?.itemKey : undefined
    if (polled && isRunActive(run.status)) keepAddresses(run, model.run!)
    model.run = run
    model.runPage = page
    model.itemIndex = Math.max(0, run.items?.findIndex(({ itemKey }) => itemKey === shownKey) ?? 0)
    const { status, totalNodes, finishedNodes, errorSummary } = run
    const row = model.runs.find(({ id }) => String(id) === String(run.id))
    if (row) Object.assign(row, { status, totalNodes, finishedNodes, errorSummary })
    if (model.error === this.#readError) model.error = ''
    this.apply()
    this.#schedule()
    if (polled && !isRunActive(status)) void this.#unasked(() => this.#refreshMaterials())
  }

  /** The run is paid and going, so a read that fails now is no failure of the launch: it shows as pending and is polled. */
  async showLaunched(id: RecordId, { canvasId, version, graphJson }: PendingCanvasRun) {
    const { model } = this
    const current = model.follow()
    model.run = {
      id,
      canvasId,
      canvasVersion: version,
      graphJson,
      status: 'PENDING',
      totalNodes: 0,
      finishedNodes: 0,
    }
    model.runPage = 1
    await this.#unasked(() => this.load(id))
    if (current()) await this.refreshRuns()
  }

  /** The runs of a canvas, also what was just paid and isn't listed yet: who can't see it would pay for it again. */
  async list(canvasId: string): Promise<CanvasRunSummary[]> {
    const { library } = this.model
    const listed = (await library.api<CanvasRunSummary[] | null>(runsPath(canvasId))) ?? []
    const unlisted = await this.unlisted(listed)
    return [...unlisted.filter((run) => String(run.canvasId) === canvasId), ...listed]
  }

  /** The runs of any canvas that were just paid and are not among the listed ones, newest first. */
  async unlisted(listed: CanvasRunSummary[] = []) {
    const { library } = this.model
    const ids = library.paid.unlistedRuns(listed.map(({ id }) => String(id)))
    // One that can't be read yet must keep nobody from the others.
    const runs = await Promise.all(
      ids.map((id) => library.api<CanvasRun | null>(`/canvas/runs/${id}`).catch(() => null)),
    )
    return runs.filter((run) => run !== null)
  }

  /** Reads again which runs the open canvas has. What was out of date on its board may be up to date now. */
  refreshRuns() {
    const { model } = this
    const current = model.follow()
    return this.#unasked(async () => {
      await Promise.all([
        readList(
          model.library,
          current,
          () => this.list(model.id),
          (runs) => (model.runs = runs),
        ),
        this.#refreshMaterials(),
      ])
      if (!current()) return
      if (model.error === this.#readError) model.error = ''
    })
  }

  apply() {
    const { nodes, historical, currentItem, materials } = this.model
    for (const node of nodes) {
      const latest = resultFor(node, materials.nodes)
      // What the run doesn't hold is taken from the latest output when a step after it is run.
      const shown = resultFor(node, currentItem?.nodes) ?? latest
      if (historical) node.data = editableNodeData(node.data)
      else if (shown) node.data = mergeRunItem(node.data, shown, { stale: latest?.stale })
    }
  }

  selectItem(index: number) {
    if (!this.model.run?.items?.[index]) return
    this.model.itemIndex = index
    this.apply()
  }

  async showMaterials() {
    const { model } = this
    const [sameCanvas, latest] = [model.follow(), this.#reads.begin()]
    this.stop()
    model.run = undefined
    const materials = await this.#readMaterials()
    if (!sameCanvas() || !latest()) return
    model.materials = materials
    model.nodes = mergeMaterials(model.nodes, materials.nodes)
  }

  canSelectImages({ state }: CanvasRunNode) {
    const { pending, historical, run, editable } = this.model
    if (pending) return false
    // A run that waits goes on with the steps that it was started with, whatever has become of the board.
    if (awaitsImages(state)) return true
    return state === 'SUCCESS' && !historical && runInputCount(run) === 1 && editable
  }

  async selectImages(nodeId: RecordId, indices: number[]) {
    const { currentItem, earlierPicks, pending } = this.model
    if (pending) return
    const node = currentItem?.nodes.find(({ id }) => id === nodeId)
    if (node?.state === 'SUCCESS' && !earlierPicks.has(nodeId)) earlierPicks.set(nodeId, picksOf(node))
    await this.act(`/canvas/run-nodes/${nodeId}/select`, { indices }, () => this.#refreshMaterials())
  }

  /** Changes the shown run and reads it again, also after a failure: the service may have done it all the same. */
  async act(path: string, body?: object, afterwards?: () => Promise<void>) {
    const { model } = this
    const { run, runPage, busy } = model
    if (busy || !run) return
    await model.whileBusy(async (current) => {
      try {
        await model.library.api(path, 'POST', body)
      } finally {
        if (current()) await this.#unasked(() => this.load(run.id, runPage))
      }
      if (current()) await afterwards?.()
    })
  }

  resume() {
    this.#visible = true
    this.#schedule()
  }

  pause() {
    this.#visible = false
    this.stop()
  }

  /** Polls no more until a run was read. */
  stop() {
    clearTimeout(this.#timer)
  }

  #schedule() {
    const { model } = this
    const { run } = model
    clearTimeout(this.#timer)
    if (!this.#visible || !run || !isRunActive(run.status)) return
    const poll = () => void this.#unasked(() => this.load(run.id, model.runPage, true))
    this.#timer = setTimeout(poll, POLL_INTERVAL)
  }

  async #unasked(read: () => Promise<void>) {
    const current = this.model.follow()
    try {
      await read()
    } catch (error) {
      if (current()) this.model.error = this.#readError = messageOf(error)
    }
  }

  async #refreshMaterials() {
    const current = this.model.follow()
    const materials = await this.#readMaterials()
    if (!current()) return
    this.model.materials = materials
    // A board that was edited keeps what it shows of its run.
    if (!this.model.historical) this.apply()
  }

  async #readMaterials() {
    return wholeMaterials(await this.model.library.api<CanvasMaterials>(`/canvas/${this.model.id}/materials`))
  }
}
