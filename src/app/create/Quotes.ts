import { loadTexts, localizedMessage } from '@/i18n/texts'
import type { Portrait } from '@/services/tasks/TaskForm'
import { Latest } from '@/session/Latest'
import type { CostQuote } from '@/session/records'
import { isCredits } from '@/session/valueChecks'
import { Feature } from '../Feature'

const QUOTES_IN_FLIGHT = 4

/** The price of the create screen's task, tied to what it was made for, and the submission it allows. */
export class Quotes extends Feature {
  readonly #latest = new Latest()
  /** The task that the price was worked out for. */
  #quoted = ''

  get canSubmit() {
    const { models, sources, state } = this.app
    const { flow, mediaImport, taskForm } = models
    const priced = state.quote && !state.quoteError
    // The library's own files are no part of the task.
    const loadingAudio = mediaImport.locked && !mediaImport.sendsQueue
    if (sources.locked || loadingAudio || !priced || !flow.recovery?.assetId) return false
    if (taskForm.tool === 'face' && !(taskForm.portrait && taskForm.portraitAgreed)) return false
    try {
      taskForm.validate()
      return true
    } catch {
      return false
    }
  }

  resetQuote = () => {
    this.#latest.drop()
    const unpriced = { quote: null, quoteError: '', quoteLoading: false, freeRemaining: null }
    Object.assign(this.app.state, unpriced, { submitConfirm: false })
  }

  /** Works the price out anew; the newest inputs win. What is still on its way is waited for. */
  estimate = async () => {
    const { models, runner, state, t } = this.app
    const { flow, personSwap, taskForm } = models
    this.resetQuote()
    // Whether a swap is offered is told without a video too.
    const offer = taskForm.isGenerated && personSwap.load()
    const chosen = flow.video || flow.recovery?.assetId
    if (!chosen || taskForm.choices.waiting) return
    const current = this.#latest.begin()
    state.quoteLoading = true
    try {
      const quote = await this.#price(current, offer)
      if (!current()) return
      state.quote = quote
      if (quote && quote.remaining < quote.cost) state.quoteError = t('insufficient')
      this.#quoted = JSON.stringify(taskForm.payload())
    } catch (error) {
      if (current()) state.quoteError = runner.errorText(error)
    } finally {
      if (current()) state.quoteLoading = false
    }
  }

  /** Opens the confirmation, or asks for a new price when the form has changed. */
  submit = () => {
    const { models, state, t } = this.app
    const unchanged = JSON.stringify(models.taskForm.payload()) === this.#quoted
    state.submitConfirm = this.canSubmit && unchanged
    if (state.submitConfirm) return
    void this.estimate()
    state.notice = t('quoteChanged')
  }

  confirmSubmit = async () => {
    const { models, resume, sources, state } = this.app
    const { batch, personSwap, taskForm } = models
    const send = this.#order()
    const checkAndSend = async () => {
      resume.restore()
      if (resume.unfinished) throw new Error('SUBMIT_UNKNOWN')
      await batch.loadLimits()
      sources.checkVideos()
      await send()
    }
    state.submitConfirm = false
    await resume.pay(taskForm.isGenerated ? personSwap : batch, checkAndSend, 'submitDone')
  }

  /** Takes all that is paid for from the form, and gives what sends it. Nothing that is chosen or arrives later gets in. */
  #order(): () => Promise<void> {
    const { models, state } = this.app
    const { batch, flow, personSwap, taskForm } = models
    const { faceMode, lipAudio, portrait, portraitAgreed, tool } = taskForm
    const { assets, quotes } = batch
    const companions = { erase: undefined, translate: undefined, face: portrait, lip: lipAudio }
    const task = taskForm.payload()
    const cost = state.quote?.cost ?? -1
    const companionSize = companions[tool]?.size
    if (taskForm.isGenerated) {
      return async () => {
        // The model is instructed in Chinese, whatever language the app shows.
        await loadTexts('zh-CN')
        const prompt = localizedMessage(`modal.${faceMode}Swap.editPrompt`, 'zh-CN')
        await personSwap.submit(assets, await this.#assetOf(portrait!), prompt, cost)
      }
    }
    if (assets.length > 1) return () => batch.submit(task, cost, { assets, quotes, companionSize })
    return () => flow.submit({ ...task, portraitAgreed, companionSize, confirmedCost: cost })
  }

  /** A portrait of the phone becomes an asset of the library before a swap is made with it. */
  async #assetOf(portrait: Portrait) {
    const path = `/file/app-upload/${portrait.fileId}/media-asset`
    const body = { name: 'portrait', duration: 0 }
    portrait.assetId ||= (await this.app.models.library.api<{ id: number }>(path, 'POST', body)).id
    return { id: portrait.assetId, size: portrait.size }
  }

  async #price(current: () => boolean, offer: Promise<void> | false): Promise<CostQuote | null> {
    const { models, places, sources } = this.app
    const { batch, flow, library, taskForm } = models
    // Every other price tells the balance itself.
    const balance = taskForm.isGenerated && library.account()
    await Promise.all([offer, balance, batch.videoLimits ?? batch.loadLimits(), sources.describe(current)])
    if (!current() || !flow.video) return null
    sources.checkVideos()
    if (taskForm.isGenerated) return this.#swapPrice()
    // A video of the phone has its price before the library knows it.
    const picked = { id: 0, timeSpan: flow.video.duration }
    const videos = batch.assets.length ? batch.assets : [picked]
    await places.suggestVoice(current)
    if (taskForm.tool === 'erase') await this.#checkFreeQuota(current)
    const quotes: CostQuote[] = []
    const waiting = videos.entries()
    const work = async () => {
      for (const [index, { timeSpan }] of waiting) {
        if (!current()) return
        const body = taskForm.quote(Number(timeSpan))
        quotes[index] = await library.api('/user/right/take/off/right/describe', 'POST', body)
      }
    }
    await Promise.all(Array.from({ length: QUOTES_IN_FLIGHT }, work))
    if (!current()) return null
    const cost = quotes.reduce((sum, quote) => sum + quote.cost, 0)
    const remaining = Math.min(...quotes.map((quote) => quote.remaining))
    if (!isCredits(cost) || !Number.isFinite(remaining)) throw new Error('QUOTE_CHANGED')
    batch.quotes = Object.fromEntries(videos.map(({ id }, index) => [id, quotes[index]!]))
    return { cost, remaining, details: quotes.flatMap((quote) => quote.details ?? []) }
  }

  /** A head or person swap has a rate for each second, so it has no price before the library has measured the videos. */
  #swapPrice(): CostQuote | null {
    const { models, totalCredits } = this.app
    const { batch, personSwap, taskForm } = models
    const { available, error } = personSwap
    // The rate may have changed since it was last looked up.
    if (error || !available) throw new Error(`modal.${taskForm.faceMode}Swap.unavailable`)
    const prices = batch.assets.map((video) => personSwap.quote(video) ?? NaN)
    const cost = prices.reduce((sum, price) => sum + price, 0)
    if (!isCredits(cost)) throw new Error('QUOTE_UNAVAILABLE')
    return prices.length ? { cost, remaining: totalCredits ?? 0, details: [] } : null
  }

  async #checkFreeQuota(current: () => boolean) {
    const { models, state } = this.app
    const { enabled, needPay, remaining } = await models.flow.quota('view')
    if (needPay) throw new Error('PAYMENT_NOT_READY')
    if (!enabled || !current()) return
    state.freeRemaining = remaining
    if (remaining < Math.max(1, models.batch.assets.length)) throw new Error('PAYMENT_NOT_READY')
  }
}
