import { isRefusal } from '@/session/isRefusal'
import { Latest } from '@/session/Latest'
import { LIP_AUDIO_LIMIT } from '@/session/mediaConstraints'
import { messageOf } from '@/session/messageOf'
import type { CostQuote } from '@/session/records'
import type { SubmissionInput } from '@/session/submission'
import { FACE_SWAP, LIP_SYNC } from '@/session/taskTypes'
import { isCredits } from '@/session/valueChecks'
import { Feature } from '../Feature'

const QUOTES_IN_FLIGHT = 4

/** The price of the create screen's task, tied to the inputs it was made for, and the submission it allows. */
export class Quotes extends Feature {
  readonly #latest = new Latest()
  #quotedSignature = ''

  get canSubmit() {
    const { models, sources, state } = this.app
    const { flow, mediaImport, taskForm } = models
    const tool = state.selectedTool.key
    const priced = state.quote && !state.quoteLoading && !this.problem
    if (sources.locked || mediaImport.busy || !priced || !flow.recovery?.assetId) return false
    if (tool === 'erase' && state.freeRemaining !== null && state.freeRemaining <= 0) return false
    if (tool === 'face' && !(state.portraitFileId && state.portraitAgreed)) return false
    try {
      taskForm.validate(tool)
      return true
    } catch {
      return false
    }
  }

  /** Why the task has no price, or can't be paid; empty when it can. */
  get problem() {
    const { quote, quoteError } = this.app.state
    const short = quote && quote.remaining < quote.cost
    return quoteError || (short ? this.app.t('insufficient') : '')
  }

  resetQuote = () => {
    const { state } = this.app
    this.#latest.drop()
    this.#quotedSignature = ''
    state.quote = null
    state.freeRemaining = null
    state.quoteError = ''
    state.quoteLoading = false
    state.submitConfirm = false
  }

  /** Works the price out anew; the newest inputs win. */
  estimate = async () => {
    const { models, runner, state } = this.app
    this.resetQuote()
    if (!models.flow.owner || !models.flow.video || models.taskForm.choices.waiting) return
    const current = this.#latest.begin()
    state.quoteLoading = true
    try {
      const quote = await this.#price(current)
      if (!current()) return
      state.quote = quote
      this.#quotedSignature = quote ? this.#quoteSignature() : ''
    } catch (error) {
      if (current()) state.quoteError = runner.errorText(error)
    } finally {
      if (current()) state.quoteLoading = false
    }
  }

  /** Opens the confirmation after the last checks. */
  submit = () => {
    const { models, runner, state, t } = this.app
    const tool = state.selectedTool.key
    if (this.#quoteSignature() !== this.#quotedSignature) {
      void this.estimate()
      state.notice = t('quoteChanged')
      return
    }
    try {
      models.taskForm.validate(tool)
    } catch (error) {
      state.notice = runner.errorText(error)
      return
    }
    state.submitConfirm = true
  }

  confirmSubmit = async () => {
    const { navigation, runner, state } = this.app
    if (state.submitting) return
    const cost = state.quote?.cost ?? -1
    // What is paid is what the form shows now, whatever is chosen or arrives during the last checks.
    const send = this.app.swap.isGenerated ? this.app.swap.order(cost) : this.#order(cost)
    state.submitConfirm = false
    await runner.runAction(async () => {
      state.submitting = true
      try {
        await this.#send(send)
      } catch (error) {
        const outdated = messageOf(error) === 'QUOTE_CHANGED' || isRefusal(error)
        if (outdated && !this.app.resume.unfinished) void this.estimate()
        throw error
      } finally {
        state.submitting = false
      }
      if (state.page === 'create') await navigation.returnHome()
    }, 'submitDone')
  }

  #order(cost: number) {
    const { batch, flow } = this.app.models
    const input = this.#submission(cost)
    if (batch.assets.length <= 1) return () => flow.submit(input)
    const { confirmedCost, portraitAgreed, ...task } = input
    return () => batch.submit(task, cost)
  }

  async #send(send: () => Promise<void>) {
    const { models, resume, sources, swap } = this.app
    const { batch, flow, personSwap } = models
    const { owner } = flow
    resume.restore()
    if (resume.unfinished) throw new Error('SUBMIT_UNKNOWN')
    await batch.loadLimits()
    this.#checkMedia()
    await resume.keepRefused(swap.isGenerated ? personSwap : batch, send)
    // The workbench keeps a single task, and the next one starts without videos.
    if (flow.owner === owner && !flow.recovery?.taskId) sources.forgetVideos()
  }

  /** Everything that the price depends on. */
  #quoteSignature() {
    const { models, state } = this.app
    const { batch, flow, taskForm } = models
    return JSON.stringify({
      tool: state.selectedTool.key,
      form: taskForm.payload(state.selectedTool.key),
      assets: batch.assets.map((asset) => ({ id: asset.id, duration: asset.timeSpan })),
      faceMode: state.faceMode,
      asset: flow.recovery?.assetId ?? null,
      duration: flow.video?.duration ?? null,
      portrait: state.portraitFileId,
    })
  }

  #checkMedia() {
    const { models, sources, state } = this.app
    const { batch, flow } = models
    batch.checkCount(Math.max(1, batch.assets.length), sources.taskType)
    for (const asset of batch.assets) sources.checkAsset(asset)
    if (!batch.assets.length && flow.video) sources.check(flow.video, sources.videoConstraint)
    if (state.selectedTool.key === 'lip' && state.lipAudio)
      sources.checkAsset(state.lipAudio, LIP_AUDIO_LIMIT)
  }

  async #price(current: () => boolean): Promise<CostQuote | null> {
    const { models, state, swap, taskVoice } = this.app
    const { batch } = models
    if (!batch.videoLimits) await batch.loadLimits()
    if (!current()) return null
    this.#checkMedia()
    if (swap.isGenerated) return swap.price(current)
    if (state.selectedTool.key === 'translate') await taskVoice.suggest(current)
    if (current() && state.selectedTool.key === 'erase') await this.#checkFreeQuota(current)
    return current() ? this.#priceItems(current) : null
  }

  async #checkFreeQuota(current: () => boolean) {
    const { models, state } = this.app
    const { enabled, needPay, remaining } = await models.flow.quota('view')
    if (!current()) return
    if (needPay) throw new Error('PAYMENT_NOT_READY')
    if (!enabled) return
    state.freeRemaining = remaining
    if (remaining < Math.max(1, models.batch.assets.length)) throw new Error('PAYMENT_NOT_READY')
  }

  async #priceItems(current: () => boolean): Promise<CostQuote | null> {
    const { models, state } = this.app
    const { batch, flow, library, taskForm } = models
    const single = { id: flow.recovery?.assetId ?? 0, timeSpan: flow.video?.duration ?? 0 }
    const items = batch.assets.length ? batch.assets : [single]
    const quotes: CostQuote[] = []
    let next = 0
    const work = async () => {
      while (next < items.length && current()) {
        const index = next++
        const body = taskForm.quote(state.selectedTool.key, Number(items[index]!.timeSpan))
        quotes[index] = await library.api<CostQuote>('/user/right/take/off/right/describe', 'POST', body)
      }
    }
    await Promise.all(Array.from({ length: Math.min(QUOTES_IN_FLIGHT, items.length) }, work))
    if (!current()) return null
    const total = {
      cost: quotes.reduce((sum, quote) => sum + quote.cost, 0),
      remaining: Math.min(...quotes.map((quote) => quote.remaining)),
      details: quotes.flatMap((quote) => quote.details ?? []),
    }
    const valid = isCredits(total.cost) && Number.isFinite(total.remaining)
    if (!valid) throw new Error('QUOTE_CHANGED')
    batch.quotes = Object.fromEntries(items.map((item, index) => [String(item.id), quotes[index]!]))
    return total
  }

  /** The task as the service takes it, with the consent and the confirmed price. */
  #submission(confirmedCost: number): SubmissionInput {
    const { models, state } = this.app
    const { faceMode, lipAudio, portraitAgreed, portraitFileId, selectedTool } = state
    if (selectedTool.key === 'face' && faceMode === 'face') {
      return { taskType: FACE_SWAP, imageS3Id: portraitFileId, portraitAgreed, confirmedCost }
    }
    if (selectedTool.key === 'lip') {
      return { taskType: LIP_SYNC, ...(lipAudio && { audioAssetId: lipAudio.id }), confirmedCost }
    }
    return { ...models.taskForm.payload(selectedTool.key), confirmedCost }
  }
}
