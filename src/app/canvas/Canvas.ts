import { confirmQuestion } from '@/platform/dialogs'
import { RESOURCE_TYPES } from '@/services/canvas/boardEdits'
import { MAX_CANVAS_NAME } from '@/services/canvas/CanvasModel'
import type { CanvasRunNode, RecordId } from '@/services/canvas/canvasRecords'
import type { AssetRecord } from '@/session/records'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'

/** One output of a run node. */
export interface ArtifactReference {
  nodeId: RecordId
  index: number
  kind: string
}

/** The canvas page: the ways into it, and the outputs that leave it for the phone. */
export class Canvas extends Feature {
  readonly state = this.sessionState(() => ({
    /** What the page was asked to show: the id of a canvas, "new", or nothing for the list. */
    canvasEntry: '',
    canvasDownloadBusy: false,
  }))

  readonly page: PageRules = {
    title: () => this.app.message('canvas.title'),
    tab: 'agent',
    root: () => !this.#model.editing,
    fullHeight: () => this.#model.editing,
    offersSignIn: () => true,
    leave: () => this.#model.pause(),
    hidden: () => this.#model.pause(),
    enter: () => void this.#goOn(),
    shown: async (late) => {
      await this.#goOn(this.#model.editing ? undefined : this.#model.renewList())
      // Whoever was short of credits may have bought some on the website.
      await this.#model.renewQuote().catch(() => undefined)
      if (late) await this.#model.renewResults()
    },
    back: () => {
      if (!this.#model.editing) return false
      // The list loads when it appears.
      this.#model.editing = false
      this.#model.pause()
      return true
    },
    openTool: () => this.openCanvas(),
    useAssets: (assets) => this.#startWith(assets),
  }

  /** Shows the list, or one canvas with one of its runs. */
  openCanvas = async (canvasId?: RecordId, runId?: RecordId) => {
    const { models, navigation, runner } = this.app
    const { canvas, flow } = models
    this.state.canvasEntry = String(canvasId ?? '')
    canvas.launchRequested = ''
    if (!canvasId) canvas.editing = false
    navigation.go('canvas')
    if (!canvasId || !flow.owner) return
    await runner.runAction(() => this.#goOn(canvas.open(canvasId, runId)))
  }

  /** Whether a new canvas may take the place of the one that was never saved. */
  mayReplaceDraft = async () => {
    const { message, t } = this.app
    const draft = this.#model.unsavedDraft
    if (!draft?.graph.nodes.length) return true
    return confirmQuestion({
      title: message('canvas.home.replaceDraftTitle'),
      text: message('canvas.home.replaceDraftContent', { name: draft.name }),
      confirm: message('canvas.home.replaceDraft'),
      cancel: t('cancel'),
      danger: true,
    })
  }

  downloadCanvasArtifact = (file: ArtifactReference) => this.#download([file])

  downloadCanvasArtifacts = ({ id, artifacts }: CanvasRunNode) =>
    this.#download((artifacts ?? []).map(({ index, mediaKind }) => ({ nodeId: id, index, kind: mediaKind })))

  get #model() {
    return this.app.models.canvas
  }

  async #goOn(opened = this.#model.takeUpDraft()) {
    const { navigation, state } = this.app
    // The editor tells why a canvas did not open, and offers to try again.
    await opened.catch(() => undefined)
    if (state.page === 'canvas' && navigation.shown) this.#model.resume()
  }

  /** Saves one after another. The first that fails or is cancelled ends it: nothing after it may hide that. */
  async #download(files: ArtifactReference[]) {
    const { models, runner } = this.app
    if (this.state.canvasDownloadBusy || !files.length) return
    this.state.canvasDownloadBusy = true
    await runner.runAction(async () => {
      for (const { nodeId, index, kind } of files) {
        const { url, fileName } = await models.canvas.artifactDownload(nodeId, index)
        await this.#saveOnPhone(kind, url, fileName ?? '')
      }
    }, 'saved')
    this.state.canvasDownloadBusy = false
  }

  async #saveOnPhone(kind: string, url: string, name: string) {
    const { platform, t } = this.app
    if (kind === 'audio') {
      if (!(await platform.exportAudio?.(url, name))) throw new Error(t('exportAudioPending'))
      return
    }
    const save = kind === 'image' ? platform.saveImage : platform.saveVideo
    if (!save) throw new Error('IMAGE_EXPORT_UNAVAILABLE')
    await save(url, name)
  }

  /** A new canvas with one resource node for assets of one kind, else one for each. */
  async #startWith(assets: AssetRecord[]) {
    const canvas = this.#model
    const first = assets[0]!
    if (canvas.pending) throw new Error(this.app.t('agentUnknown'))
    if (assets.some(({ kind }) => !RESOURCE_TYPES.includes(kind))) throw new Error('INVALID_ASSET')
    if (!(await this.mayReplaceDraft())) return
    await canvas.list()
    if (!canvas.newCanvas(first.name.slice(0, MAX_CANVAS_NAME))) return
    const groups = assets.every(({ kind }) => kind === first.kind) ? [assets] : assets.map((asset) => [asset])
    for (const group of groups) {
      const key = canvas.addResource(group[0]!.kind)!
      if (group.length > 1) canvas.configureResource(key, 'runtime', 'primary', '')
      canvas.bindAssets(key, group)
    }
    this.state.canvasEntry = 'new'
  }
}
