import { localizedMessage } from '@/i18n/texts'
import { isRefusal } from '@/session/isRefusal'
import { Latest } from '@/session/Latest'
import { LIP_AUDIO_LIMIT } from '@/session/mediaConstraints'
import { messageOf } from '@/session/messageOf'
import type { CostQuote } from '@/session/records'
import { isCredits } from '@/session/valueChecks'
import { Feature } from '../Feature'

const QUOTES_IN_FLIGHT = 4

/** What is priced and paid for. It is built once, so nothing that is chosen or arrives later gets into it. */
export type TaskOrder = ReturnType<Quotes['order']>

/** The price of the create screen's task, tied to the order it was made for, and the submission it allows. */
export class Quotes extends Feature {
  readonly #latest = new Latest()
  #quotedSignature = ''

  get canSubmit() {
    const { models, sources, state } = this.app
    const { flow, mediaImport, taskForm } = models
    const priced = state.quote && !state.quoteLoading && !this.problem
    if (sources.locked || mediaImport.busy || !priced || !flow.recovery?.assetId) return false
    if (taskForm.tool === 'erase' && state.freeRemaining !== null && state.freeRemaining <= 0) return false
    if (taskForm.tool === 'face' && !(taskForm.portrait && taskForm.portraitAgreed)) return false
    try {
      taskForm.validate()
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

  /** Works the price out anew; the newest inputs win. What is still on its way is waited for. */
  estimate = async () => {
    const { models, runner, state } = this.app
    const { flow, taskForm } = models
    this.resetQuote()
    if (!flow.owner || !flow.video || taskForm.choices.waiting) return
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

  /** Asks for a price where there is none. One that was asked for meanwhile may be about to be confirmed. */
  async ensure() {
    const { quote, quoteLoading } = this.app.state
    if (!quote && !quoteLoading) await this.estimate()
  }

  /** Opens the confirmation, or asks for a new price when the form has changed. */
  submit = () => {
    const { state, t } = this.app
    state.submitConfirm = this.canSubmit && this.#quoteSignature() === this.#quotedSignature
    if (state.submitConfirm) return
    void this.estimate()
    state.notice = t('quoteChanged')
  }

  confirmSubmit = async () => {
    const { navigation, runner, state } = this.app
    if (state.submitting) return
    const order = this.order()
    state.submitConfirm = false
    await runner.runAction(async () => {
      state.submitting = true
      try {
        await this.#send(order)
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

  /** All that is paid for, as the form shows it now. */
  order() {
    const { models, state } = this.app
    const { batch, flow, taskForm } = models
    const { faceMode, portraitAgreed, tool } = taskForm
    const lipAudio = tool === 'lip' ? taskForm.lipAudio : undefined
    const portrait = tool === 'face' ? taskForm.portrait : undefined
    return {
      task: taskForm.payload(),
      cost: state.quote?.cost ?? -1,
      assets: batch.assets,
      // The first video, which is no asset before it is uploaded.
      video: flow.video,
      quotes: batch.quotes,
      lipAudio,
      portrait,
      companionSize: (lipAudio ?? portrait)?.size,
      portraitAgreed,
      // The model is instructed in Chinese, whatever language the app shows.
      prompt: taskForm.isGenerated ? localizedMessage(`modal.${faceMode}Swap.editPrompt`, 'zh-CN') : '',
    }
  }

  async #send(order: TaskOrder) {
    const { models, resume, sources } = this.app
    const { batch, flow, personSwap } = models
    const { owner } = flow
    resume.restore()
    if (resume.unfinished) throw new Error('SUBMIT_UNKNOWN')
    await batch.loadLimits()
    this.#check(order)
    await resume.keepRefused(order.prompt ? personSwap : batch, () => this.#submit(order))
    // The workbench keeps a single task, and the next one starts without videos.
    if (flow.owner === owner && !flow.recovery?.taskId) sources.forgetVideos()
  }

  #submit(order: TaskOrder) {
    const { models, swap } = this.app
    const { assets, companionSize, cost, portraitAgreed, prompt, task } = order
    if (prompt) return swap.submit(order)
    if (assets.length > 1) return models.batch.submit(task, cost, order)
    return models.flow.submit({ ...task, portraitAgreed, companionSize, confirmedCost: cost })
  }

  #quoteSignature() {
    const { assets, task, video } = this.order()
    const videos = assets.map(({ id, timeSpan }) => [id, timeSpan])
    return JSON.stringify([task, videos, this.app.models.flow.recovery?.assetId, video?.duration])
  }

  #check({ assets, lipAudio, task, video }: TaskOrder) {
    const { models, sources } = this.app
    const constraint = sources.constraintOf(task)
    models.batch.checkCount(Math.max(1, assets.length), Number(task.taskType))
    for (const asset of assets) sources.checkAsset(asset, constraint)
    if (!assets.length && video) sources.check(video, constraint)
    if (lipAudio) sources.checkAsset(lipAudio, LIP_AUDIO_LIMIT)
  }

  async #price(current: () => boolean): Promise<CostQuote | null> {
    const { models, places, swap } = this.app
    const { batch, taskForm } = models
    if (!batch.videoLimits) await batch.loadLimits()
    if (!current()) return null
    this.#check(this.order())
    if (taskForm.isGenerated) return swap.price(current)
    if (taskForm.tool === 'translate') await places.suggestVoice(current)
    if (current() && taskForm.tool === 'erase') await this.#checkFreeQuota(current)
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
    const { batch, flow, library, taskForm } = this.app.models
    const single = { id: flow.recovery?.assetId ?? 0, timeSpan: flow.video?.duration ?? 0 }
    const items = batch.assets.length ? batch.assets : [single]
    const quotes: CostQuote[] = []
    let next = 0
    const work = async () => {
      while (next < items.length && current()) {
        const index = next++
        const body = taskForm.quote(Number(items[index]!.timeSpan))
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
}
