import { isRefusal } from '@/session/isRefusal'
import { parseJsonObject } from '@/session/jsonValues'
import { messageOf } from '@/session/messageOf'
import type { CanvasModel } from './CanvasModel'
import type { CanvasRecord, CanvasSummary, RecordId, SentCanvas } from './canvasRecords'
import { sortedJson } from './graphSignature'
import { NodeFault } from './NodeFault'
import { validateGraph } from './validateGraph'

/** The stored canvas is the one that this device sent. */
export const holdsSent = (record: CanvasRecord, sent?: SentCanvas) =>
  record.name === sent?.name &&
  sortedJson(parseJsonObject(record.graphJson)) === sortedJson(parseJsonObject(sent.graphJson))

/** Brings the open canvas to the service, always on the version that was last loaded. */
export class CanvasSaving {
  /** A save that the service may have taken, while the version that it got is not known here. */
  sent: SentCanvas | undefined = undefined

  constructor(private readonly model: CanvasModel) {}

  /** Gives false when the canvas can't be saved now, or is no longer open. */
  async save() {
    const { model } = this
    const sameCanvas = model.follow()
    await model.ensureCatalog()
    if (!sameCanvas() || !model.editable) return false
    if (model.draftConflict) throw new Error('CANVAS_DRAFT_CONFLICT')
    const issue = validateGraph(model.graph, model.catalogByKey)
    if (issue) throw new NodeFault(issue.messageKey, issue.nodeKey)
    model.error = ''
    return model.whileBusy(async (current) => {
      try {
        await this.#send(current)
      } catch (error) {
        if (!current()) return false
        model.error = messageOf(error)
        throw error
      }
      return current()
    })
  }

  /** A run executes the stored graph, so it must be the one on the board. Gives false as `save` does. */
  async ensureSaved() {
    const { model } = this
    if (!model.editable) return false
    if (model.dirty || this.sent) return this.save()
    const sameCanvas = model.follow()
    const { version } = await model.whileBusy(() => this.#read())
    if (!sameCanvas()) return false
    if (version === model.canvas?.version) return true
    await model.open(model.id)
    throw new Error('canvas.editor.changedElsewhere')
  }

  async #send(current: () => boolean) {
    const { model } = this
    const body = { name: model.name.trim(), graphJson: JSON.stringify(model.graph) }
    if (!body.name) throw new Error('INVALID_NAME')
    const isNew = !model.id
    await (isNew ? this.#create(body, current) : this.#update(body, current))
    if (!current()) return
    model.noteSaved(body.name, isNew)
    const record = await this.#read()
    if (!current()) return
    model.canvas = record
    model.markSaved()
    this.#remember(undefined)
  }

  async #create(body: SentCanvas, current: () => boolean) {
    const { library } = this.model
    const listed = (await library.api<CanvasSummary[] | null>('/canvas')) ?? []
    const made = await this.#madeBySent(listed)
    if (!current()) return
    if (made) {
      this.#own(made, undefined)
      return this.#update(body, current)
    }
    this.#remember({
      ...body,
      namesakes: listed.filter(({ name }) => name === body.name).map(({ id }) => id),
    })
    const id = await library.api<RecordId>('/canvas', 'POST', { ...body, version: null })
    if (current()) this.#own({ id, ...body, version: 0 }, body)
  }

  /** A first save carries no key. When its reply was lost, its canvas is the new one that holds what was sent. */
  async #madeBySent(listed: CanvasSummary[]) {
    const { sent } = this
    for (const { id, name } of listed) {
      if (name !== sent?.name || sent.namesakes?.includes(id)) continue
      const record = await this.#read(id)
      if (holdsSent(record, sent)) return record
    }
    return undefined
  }

  /** From now on the canvas has its id, so that no later save makes a second one. */
  #own(record: CanvasRecord, sent: SentCanvas | undefined) {
    this.model.canvas = record
    this.model.drafts.removeDraft('')
    this.#remember(sent)
  }

  async #update(body: SentCanvas, current: () => boolean) {
    const { model } = this
    if (this.sent) {
      const record = await this.#read()
      if (!current()) return
      if (holdsSent(record, this.sent)) model.canvas = record
    }
    const before = this.sent
    this.#remember(body)
    try {
      await model.library.api(`/canvas/${model.id}`, 'PUT', { ...body, version: model.canvas?.version })
    } catch (error) {
      if (current() && isRefusal(error)) this.#remember(before)
      throw error
    }
  }

  #read(id: RecordId = this.model.id) {
    return this.model.library.api<CanvasRecord>(`/canvas/${id}`)
  }

  #remember(sent: SentCanvas | undefined) {
    this.sent = sent
    this.model.persist()
  }
}
