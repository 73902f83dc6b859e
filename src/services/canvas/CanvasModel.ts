import { computed } from 'vue'
import type { PlatformAdapter } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import { OwnChanges } from '@/session/OwnChanges'
import { readList } from '@/session/readList'
import type { AssetKind } from '@/session/records'
import { noneIfRefused } from '@/session/SentOrders'
import { whileBusy } from '@/session/writeAlone'
import * as edits from './boardEdits'
import { boardToGraph, boundAssetIds, graphToBoard } from './boardGraph'
import { arrangeNodes } from './boardLayout'
import { CanvasDrafts } from './CanvasDrafts'
import { CanvasLaunch } from './CanvasLaunch'
import type {
  BoardEdge,
  BoardNode,
  CanvasDraft,
  CanvasGraph,
  CanvasMaterials,
  CanvasQuote,
  CanvasRecord,
  CanvasRun,
  CanvasRunNode,
  CanvasRunStatus,
  CanvasRunSummary,
  CanvasSummary,
  CatalogEntry,
  LaunchItem,
  NodeParams,
  NodeResource,
  PartialMode,
  PendingCanvasRun,
  RecordId,
} from './canvasRecords'
import { CanvasSaving, holdsSent } from './CanvasSaving'
import { allowsMultiInput } from './connections'
import { graphSignature, savedSignature, sortedJson } from './graphSignature'
import { launchItems } from './launchRequests'
import { loadGraph } from './nodeParams'
import { RunFollowing, wholeMaterials } from './RunFollowing'
import { isRunActive, mergeMaterials } from './runResults'

export const MAX_CANVAS_NAME = 128
const EMPTY_GRAPH: CanvasGraph = { schemaVersion: 3, nodes: [], edges: [] }

/** The run is being made, or waits for a pick. */
const goesOn = (status?: CanvasRunStatus | null) => isRunActive(status) || status === 'AWAITING_SELECTION'

/** The user's canvases, and the one that is open: its board, its price and its runs. */
export class CanvasModel extends Model {
  canvases: CanvasSummary[] = []
  catalog: CatalogEntry[] = []
  /** The editor is shown, not the list. */
  editing = false
  loading = false
  /** Something is being saved, deleted, quoted, launched or changed in a run. */
  busy = false
  /** The message of the last list, open, save or poll that failed. */
  error = ''

  /** None for a canvas that was never saved. */
  canvas: CanvasRecord | undefined = undefined
  /** What `open` was last asked for. */
  targetId = ''
  targetRunId: RecordId | undefined = undefined
  name = ''
  nodes: BoardNode[] = []
  edges: BoardEdge[] = []
  schemaVersion = EMPTY_GRAPH.schemaVersion
  /** Name and graph at the last load or save, as JSON text. */
  saved = ''
  /** The device holds a draft that was made on another version. */
  draftConflict = false
  /** The device could not keep the last change. */
  draftFailed = false

  /** The id of the canvas whose launch sheet is to open once it has loaded. */
  launchRequested = ''
  quote: CanvasQuote | undefined = undefined

  runs: CanvasRunSummary[] = []
  /** None while the board shows the latest output of each node. */
  run: CanvasRun | undefined = undefined
  runPage = 1
  itemIndex = 0
  materials = wholeMaterials()
  /** By run node, the images that were picked before the user first picked others: the steps after it were made from them. */
  readonly earlierPicks = new Map<RecordId, string>()

  readonly drafts: CanvasDrafts
  /** Whose canvas is open. */
  #ownerId = 0
  readonly #listChanges = new OwnChanges<CanvasSummary>(({ id }) => String(id))
  /** The stored draft of the open canvas as this tab last read or wrote it. */
  #knownDraft = ''
  /** A turn for each canvas that is opened; a new token of the same user does not end it. */
  readonly #turns = new Latest(() => ({ owner: this.owner(), token: '' }))
  readonly #latestList = new Latest()
  readonly #saving = new CanvasSaving(this)
  readonly #launch: CanvasLaunch
  readonly #following = new RunFollowing(this)
  readonly #catalogByKey = computed(() => new Map(this.catalog.map((entry) => [entry.capability, entry])))
  readonly #graph = computed(() => boardToGraph(this.nodes, this.edges, this.schemaVersion))
  readonly #content = computed(() => sortedJson({ name: this.name, graph: this.graph }))
  readonly #runSignature = computed(() => savedSignature(this.run?.graphJson))
  readonly #historical = computed(
    () => Boolean(this.run) && this.#runSignature.value !== graphSignature(this.graph),
  )

  constructor(
    readonly library: AccountLibrary,
    platform: PlatformAdapter,
    readonly owner: () => number,
  ) {
    super()
    this.drafts = new CanvasDrafts(platform, owner)
    this.#launch = new CanvasLaunch(this)
  }

  /** A launch that the service is not known to have accepted. */
  get pending() {
    return this.#launch.order.pending
  }

  get mayGiveUp() {
    return this.#launch.order.mayGiveUp
  }

  get id() {
    return this.canvas ? String(this.canvas.id) : ''
  }

  /** The service may hold it, with runs: also after a first save that got no reply. */
  get mayBeSaved() {
    return Boolean(this.canvas || this.#saving.sent)
  }

  get catalogByKey() {
    return this.#catalogByKey.value
  }

  get graph() {
    return this.#graph.value
  }

  get multiInput() {
    return allowsMultiInput(this.schemaVersion)
  }

  get dirty() {
    return this.saved !== this.#content.value
  }

  get editable() {
    return this.canStartAnother && !(this.targetId && !this.canvas)
  }

  get canStartAnother() {
    return !this.busy && !this.loading && !this.pending
  }

  /** The held quote may be paid. */
  get canConfirm() {
    return !this.busy && Boolean(this.quote?.sufficient) && !this.quote?.unestimatedNodes
  }

  /** The draft of the canvas that was never saved. */
  get unsavedDraft() {
    return this.drafts.draft('')
  }

  get currentItem() {
    return this.run?.items?.[this.itemIndex]
  }

  /** The shown run executed another graph than the one on the board. */
  get historical() {
    return this.#historical.value
  }

  async list() {
    this.editing = false
    await this.#whileLoading(async () => {
      await Promise.all([this.#loadCanvases(), this.#loadCatalog()])
    })
  }

  /** Reads the list again in its place: a run that it shows may have gone on out of sight. */
  async renewList() {
    const showsOpenRun = this.canvases.some(({ latestRunStatus }) => goesOn(latestRunStatus))
    if (showsOpenRun && !this.loading) await this.#loadCanvases()
  }

  async #loadCanvases() {
    const [sameTurn, latest] = [this.follow(), this.#latestList.begin()]
    const read = () =>
      Promise.all([this.library.api<CanvasSummary[] | null>('/canvas'), this.#following.unlisted()])
    await readList(
      this.library,
      () => sameTurn() && latest(),
      read,
      ([canvases, paid]) => {
        this.canvases = this.#listChanges.applyTo(canvases ?? []).map((canvas) => {
          const run = paid.find(({ canvasId }) => String(canvasId) === String(canvas.id))
          return run ? { ...canvas, latestRunStatus: run.status } : canvas
        })
      },
    )
  }

  async ensureCatalog() {
    if (!this.catalog.length) await this.#loadCatalog()
  }

  async #loadCatalog() {
    const current = this.follow()
    const catalog = await this.library.api<CatalogEntry[] | null>('/canvas/node-catalog')
    if (current()) this.catalog = catalog ?? []
  }

  async open(canvasId: RecordId, runId?: RecordId) {
    if (this.busy) return
    const id = String(canvasId)
    this.#leaveCanvas()
    Object.assign(this, { targetId: id, targetRunId: runId, editing: true })
    await this.#whileLoading(async (current) => {
      const [record, runs, materials] = await Promise.all([
        this.library.api<CanvasRecord>(`/canvas/${id}`),
        this.#following.list(id),
        this.library.api<CanvasMaterials | null>(`/canvas/${id}/materials`),
        this.#loadCatalog(),
      ])
      if (!current()) return
      this.#showRecord(record)
      this.runs = runs
      this.materials = wholeMaterials(materials)
      this.#launch.order.restore()
      this.nodes = mergeMaterials(this.nodes, this.materials.nodes)
      await this.#nameAssets()
      if (current()) await this.#showRun(runId, current)
    })
  }

  /**
   * A run that is over may lack what was made last, or is being made, and the user goes on from that. So does whoever asked
   * for no run.
   */
  async #showRun(runId: RecordId | undefined, current: () => boolean) {
    if (runId) await this.loadRun(runId)
    if (!current() || goesOn(this.run?.status)) return
    // The service may list them in any order.
    const [newest] = this.runs.toSorted((a, b) => Number(b.id) - Number(a.id))
    if (newest && goesOn(newest.status)) {
      // Also while it can't be read it is known to go on, or it would be paid again.
      const { graphJson, version } = this.canvas!
      this.run = { ...newest, canvasId: this.id, canvasVersion: version, graphJson }
      await this.loadRun(newest.id).catch(() => undefined)
    }
    const { historical, run } = this
    const holdsLatest = !historical && String(run?.id) === String(newest?.id)
    if (!current() || holdsLatest || isRunActive(run?.status)) return
    this.run = undefined
    this.nodes = mergeMaterials(this.nodes, this.materials.nodes)
  }

  /** Asks again for the addresses of all that is shown. A board edited since its run shows the latest outputs then. */
  async renewResults() {
    const current = this.follow()
    const { editing, id, run, runPage } = this
    if (!editing || !id) return
    await Promise.all([this.refreshRuns(), run && this.loadRun(run.id, runPage)])
    if (current() && this.historical) this.nodes = mergeMaterials(this.nodes, this.materials.nodes)
  }

  /** Starts an unsaved canvas, in place of the one before; gives false when that can't be done now. */
  newCanvas(name: string, graph = EMPTY_GRAPH) {
    if (!this.canStartAnother) return false
    this.#leaveCanvas()
    Object.assign(this, { name, editing: true, launchRequested: '' })
    this.#ownerId = this.owner()
    this.setGraph(graph)
    this.persist()
    return true
  }

  async resumeDraft() {
    const draft = this.unsavedDraft
    if (!draft || !this.newCanvas(draft.name, draft.graph)) return
    this.#showDraft(draft)
    this.#saving.sent = draft.sent
    this.persist()
    await this.#nameAssets()
  }

  /** A draft that was made on another version goes on as a canvas of its own, so that neither writes over the other. */
  async restoreDraft() {
    if (!this.draftConflict || !this.canStartAnother) return
    const draft = this.drafts.draft(this.id)
    // Another tab may have taken it up or discarded it.
    if (!draft) return this.open(this.id)
    this.drafts.storeDraft('', { ...draft, sent: undefined })
    this.drafts.removeDraft(this.id)
    await this.resumeDraft()
  }

  async discardDraft() {
    if (this.busy || this.pending || !this.id) return
    this.drafts.removeDraft(this.id)
    await this.open(this.id)
  }

  async deleteCanvas(canvasId: RecordId) {
    if (this.busy || this.pending) return
    await this.whileBusy(async (current) => {
      await this.library.api(`/canvas/${canvasId}`, 'DELETE')
      if (!current()) return
      this.drafts.removeAll(String(canvasId))
      this.#listChanges.remove(String(canvasId))
      this.canvases = this.#listChanges.applyTo(this.canvases)
    })
  }

  clear() {
    this.#leaveCanvas()
    this.#ownerId = 0
    this.drafts.clear()
    this.earlierPicks.clear()
    this.#listChanges.clear()
    Object.assign(this, { canvases: [], catalog: [], launchRequested: '' })
    Object.assign(this, { loading: false, busy: false, editing: false })
  }

  setGraph(graph: Partial<CanvasGraph>) {
    this.schemaVersion = graph.schemaVersion ?? undefined
    Object.assign(this, graphToBoard(loadGraph(graph)))
  }

  /** The name or the board was changed: the price no longer holds, and the device keeps the new state. */
  changed() {
    if (!this.editable) return
    this.#launch.invalidateQuote()
    this.persist()
  }

  persist() {
    if (!this.#ownerId || this.#ownerId !== this.owner()) return
    this.draftFailed = !this.drafts.storeDraft(this.id, {
      version: this.canvas?.version ?? 0,
      name: this.name,
      graph: this.graph,
      runtimeBindings: edits.runtimeBindings(this),
      saved: !this.dirty,
      sent: this.#saving.sent,
    })
    this.#knownDraft = this.#storedDraft
  }

  /** Tabs share a canvas's draft. One that comes back into sight goes on from the other's work, instead of writing over it. */
  async takeUpDraft() {
    const stored = this.#storedDraft
    if (!this.editing || !this.editable || !stored || stored === this.#knownDraft) return
    await (this.id ? this.open(this.id, this.run?.id) : this.resumeDraft())
  }

  get #storedDraft() {
    return JSON.stringify(this.drafts.draft(this.id)) ?? ''
  }

  markSaved() {
    this.saved = this.#content.value
  }

  /** The service may list the open canvas, or its new name, only seconds after it was saved. */
  noteSaved(name: string, isNew: boolean) {
    if (isNew) this.#listChanges.add({ id: this.canvas!.id, name })
    else this.#listChanges.change(this.id, { name })
    this.canvases = this.#listChanges.applyTo(this.canvases)
  }

  addResource = (type: AssetKind) => this.#edit(() => edits.addResource(this, type))
  addCapability = (capability: string, intent?: string) =>
    this.#edit(() => edits.addCapability(this, this.catalogByKey, capability, intent))
  removeNode = (key: string) => this.#edit(() => edits.removeNode(this, key))
  connect = (source: string, target: string, targetHandle: string) =>
    this.#edit(() =>
      edits.connect(this, { source, target, targetHandle }, this.catalogByKey, this.multiInput),
    )
  disconnect = (edgeId: string) => this.#edit(() => edits.disconnect(this, edgeId))
  updateParams = (key: string, params: NodeParams, intent?: string) =>
    this.#edit(() => edits.updateParams(this, key, params, intent))
  bindAssets = (key: string, assets: edits.BoundAsset[]) =>
    this.#edit(() => edits.bindAssets(this, key, assets))
  changeResourceType = (key: string, type: AssetKind) =>
    this.#edit(() => edits.changeResourceType(this, key, type))
  configureResource = (
    key: string,
    bindingMode: NodeResource['bindingMode'],
    batchMode: NodeResource['batchMode'],
    name: string,
  ) => this.#edit(() => edits.configureResource(this, key, { name, bindingMode, batchMode }))
  arrange = () => this.#edit(() => void (this.nodes = arrangeNodes(this)))
  save = () => this.#saving.save()
  ensureSaved = () => this.#saving.ensureSaved()

  launchItems = () => launchItems(this)
  prepareRun = (items?: LaunchItem[]) => this.#launch.prepareRun(items)
  /** `fromRun` tells that the shown run was open, and not just the board. */
  preparePartial = (startNodeKey: string, mode: PartialMode, fromRun?: boolean) =>
    this.#launch.preparePartial(startNodeKey, mode, fromRun)
  renewQuote = () => this.#launch.renewQuote()
  invalidateQuote = () => this.#launch.invalidateQuote()
  /** These three give the id of the run once the service has accepted it. */
  confirmRun = () => this.#launch.confirm()
  recoverRun = () => this.#launch.recover()
  requotePending = () => this.#launch.requote()
  dropPending = () => this.#launch.drop()

  loadRun = (runId: RecordId, page?: number) => this.#following.load(runId, page)
  showLaunched = (runId: RecordId, launch: PendingCanvasRun) => this.#following.showLaunched(runId, launch)
  refreshRuns = () => this.#following.refreshRuns()
  selectItem = (index: number) => this.#following.selectItem(index)
  showMaterials = () => this.#following.showMaterials()
  resume = () => this.#following.resume()
  pause = () => this.#following.pause()
  canSelectImages = (node: CanvasRunNode) => this.#following.canSelectImages(node)
  selectImages = (nodeId: RecordId, indices: number[]) => this.#following.selectImages(nodeId, indices)
  submitRegions = (nodeId: RecordId, normalizedRegions: object[]) =>
    this.#following.act(`/canvas/run-nodes/${nodeId}/inputs/regions`, { normalizedRegions })
  retryNode = (nodeId: RecordId) => this.#following.act(`/canvas/runs/${this.run?.id}/nodes/${nodeId}/retry`)
  cancelRun = () => this.#following.act(`/canvas/runs/${this.run?.id}/cancel`)

  runtimePreview = (nodeId: RecordId) =>
    this.library.api<{ previewUrl: string }>(`/canvas/run-nodes/${nodeId}/input-preview`)
  saveArtifact = (nodeId: RecordId, index: number) =>
    this.library.api(`/canvas/run-nodes/${nodeId}/artifacts/${index}/save`, 'POST')
  saveAllArtifacts = (nodeId: RecordId) =>
    this.library.api(`/canvas/run-nodes/${nodeId}/artifacts/save-all`, 'POST')
  artifactDownload = (nodeId: RecordId, index: number) =>
    this.library.api<{ url: string; fileName?: string | null }>(
      `/canvas/run-nodes/${nodeId}/artifacts/${index}/download`,
    )

  /** A test that is true while the same user has the same canvas open. */
  follow() {
    return this.#turns.follow()
  }

  whileBusy<T>(work: (current: () => boolean) => Promise<T>) {
    return whileBusy(this, this.follow(), work)
  }

  async #whileLoading(work: (current: () => boolean) => Promise<void>) {
    const current = this.follow()
    this.#ownerId = this.owner()
    this.loading = true
    this.error = ''
    try {
      await work(current)
    } catch (error) {
      if (!current()) return
      this.error = messageOf(error)
      throw error
    } finally {
      if (current()) this.loading = false
    }
  }

  #edit<T>(change: () => T) {
    if (!this.editable) return undefined
    const result = change()
    this.changed()
    return result
  }

  #leaveCanvas() {
    this.draftFailed = false
    this.#turns.drop()
    this.#following.stop()
    this.invalidateQuote()
    this.#saving.sent = undefined
    Object.assign(this, { canvas: undefined, targetId: '', targetRunId: undefined, error: '' })
    Object.assign(this, { name: '', nodes: [], edges: [], saved: '', draftConflict: false })
    this.#launch.order.clear()
    Object.assign(this, { runs: [], run: undefined, runPage: 1, itemIndex: 0, materials: wholeMaterials() })
  }

  /** A draft that was made on this very version wins over it; one that was saved gives way to a newer version. */
  #showRecord(record: CanvasRecord) {
    this.setGraph(JSON.parse(record.graphJson || '{}'))
    this.canvas = record
    this.name = record.name
    this.markSaved()
    this.#knownDraft = this.#storedDraft
    const draft = this.drafts.draft(this.id)
    if (!draft) return
    if (draft.version === record.version || holdsSent(record, draft.sent)) this.#showDraft(draft)
    else if (draft.saved) edits.restoreRuntimeBindings(this, draft.runtimeBindings)
    else this.draftConflict = true
  }

  #showDraft({ name, graph, runtimeBindings }: CanvasDraft) {
    this.name = name
    this.setGraph(graph)
    edits.restoreRuntimeBindings(this, runtimeBindings)
  }

  async #nameAssets() {
    const current = this.follow()
    const ids = new Set(this.nodes.flatMap(({ data }) => boundAssetIds(data)))
    const names = new Map<number, string>()
    await Promise.allSettled(
      [...ids].map(async (id) => {
        const asset = await this.library.asset(id).catch(noneIfRefused)
        names.set(id, asset ? asset.name : '')
      }),
    )
    if (current()) edits.nameBoundAssets(this, names)
  }
}
