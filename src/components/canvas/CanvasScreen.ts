import { errorText } from '@/app/errorText'
import { localizedMessage, lookupText, type Locale } from '@/i18n/texts'
import { toast } from '@/platform/dialogs'
import type { CanvasModel } from '@/services/canvas/CanvasModel'
import type { BoardNode, CanvasGraph, CanvasRun, NodeSettings } from '@/services/canvas/canvasRecords'
import { NodeFault } from '@/services/canvas/NodeFault'
import { capabilityLabelKey } from '@/services/canvas/nodeGlyphs'
import { knownText } from '@/services/canvas/params/paramFields'
import { ReferenceRefusal } from '@/services/generation/referenceRules'
import { Choices } from '@/session/Choices'
import { isUsersWish } from '@/session/isUserCancelled'
import { parseJsonObject } from '@/session/jsonValues'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'

/** Failures whose text stands under another key than their message. */
const MESSAGE_KEYS: Record<string, string> = {
  INVALID_NAME: 'canvas.editor.needName',
  REFERENCE_LIMIT: 'canvas.param.referenceLimits',
  VIDEO_PREVIEW_UNAVAILABLE: 'canvas.run.regionPreviewUnavailable',
  'canvas.connect.needPort': 'canvas.editor.noPorts',
  'canvas.run.unestimated': 'canvas.run.quoteUnestimated',
}
const FLAT_KEYS: Record<string, string> = {
  ARRIVED_EARLIER: 'canvasRunArrivedEarlier',
  CANVAS_DRAFT_CONFLICT: 'canvasDraftConflict',
  SUBMIT_UNKNOWN: 'agentUnknown',
}

/** What all parts of the canvas page share: its model, its words, and the way it tells of a failure. */
export class CanvasScreen extends Model {
  /** The text of the last action that failed. */
  error = ''
  /** The key of the node that this failure means. */
  faultyKey = ''
  /** The key of the node whose sheet is open. */
  selectedKey = ''
  /** Files that were picked for a node and are on their way. */
  readonly choices = new Choices()
  /** The page is mounted. */
  alive = true

  constructor(
    readonly canvas: CanvasModel,
    private readonly localeOf: () => Locale,
    /** Asks before a new canvas takes the place of the one that was never saved. */
    readonly mayReplaceDraft: () => Promise<boolean>,
  ) {
    super()
  }

  get locale() {
    return this.localeOf()
  }

  get selected() {
    return this.node(this.selectedKey)
  }

  /** An edit during a conflict would overwrite the draft that the notice promises to keep. */
  get editable() {
    return this.canvas.editable && !this.canvas.draftConflict
  }

  /** The failure of an action, else that of the model. */
  get shownError() {
    return this.error || (this.canvas.error && this.errorText(this.canvas.error))
  }

  /** What every question on this page is given: it waits while the canvas is busy. */
  get question() {
    const { busy } = this.canvas
    return { locale: this.locale, action: this.t(busy ? 'loading' : 'confirm'), disabled: busy }
  }

  t = (key: string) => lookupText(key, this.locale)

  message = (key: string, params?: Record<string, unknown>) => localizedMessage(key, this.locale, params)

  node = (key: string) => this.canvas.nodes.find(({ id }) => id === key)

  nodeTitle = (node?: BoardNode) => (node ? this.titleOf(node.data) : '')

  titleOf({ resource, params, labelKey, capability, intent }: NodeSettings) {
    const own = resource ? resource.name : params?.name
    if (typeof own === 'string' && own.trim()) return own
    const kindKey = resource ? `canvas.resource.${resource.type}` : capabilityLabelKey(capability, intent)
    // The service may offer a step that has no name here yet.
    return knownText(labelKey, this.message) ?? knownText(kindKey, this.message) ?? capability ?? ''
  }

  portLabel = (key = 'source') => knownText(`canvas.port.${key}`, this.message) ?? key

  /** A partial run counts its own steps only, and says so. */
  progressOf({ finishedNodes: done, totalNodes: total, graphJson }: CanvasRun) {
    const steps =
      parseJsonObject<CanvasGraph>(graphJson).nodes?.filter(({ kind }) => kind === 'capability') ?? []
    const isPartial = total > 0 && total < steps.length
    return this.message(isPartial ? 'canvas.partial.progress' : 'canvas.run.cellProgress', { done, total })
  }

  /** Runs an action of the user and tells of its failure; gives its result, or nothing when it failed. */
  attempt<T>(action: () => T | Promise<T>) {
    return this.guarded(action, toast)
  }

  /** Loads something whose failure shows in its place, and so needs no toast. */
  load(action: () => Promise<void>) {
    return this.guarded(action)
  }

  private async guarded<T>(action: () => T | Promise<T>, announce?: (text: string) => void) {
    this.error = ''
    try {
      return await action()
    } catch (error) {
      if (!this.alive || isUsersWish(error)) return undefined
      this.error = this.errorText(error)
      this.faultyKey = error instanceof NodeFault ? error.nodeKey : ''
      announce?.(this.error)
      return undefined
    }
  }

  dismissError() {
    this.error = ''
    this.canvas.error = ''
  }

  errorText(error: unknown) {
    const message = messageOf(error)
    if (error instanceof ReferenceRefusal) return this.message(message, { name: error.assetName })
    if (Object.hasOwn(FLAT_KEYS, message)) return this.t(FLAT_KEYS[message]!)
    const key = Object.hasOwn(MESSAGE_KEYS, message) ? MESSAGE_KEYS[message]! : message
    if (!key.startsWith('canvas.')) return errorText(error, this.locale)
    const faulty = error instanceof NodeFault ? this.node(error.nodeKey) : undefined
    const name = this.nodeTitle(faulty ?? this.selected)
    const text = this.message(key, { name, count: this.canvas.quote?.unestimatedNodes ?? 0 })
    const namesNode = this.message(key).includes('{name}')
    return faulty && !namesNode ? this.message('canvas.editor.nodeFault', { name, text }) : text
  }
}
