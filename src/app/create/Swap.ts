import { loadTexts } from '@/i18n/texts'
import type { FaceMode } from '@/services/tasks/TaskForm'
import type { CostQuote } from '@/session/records'
import { Feature } from '../Feature'
import type { TaskOrder } from './Quotes'

/** Swaps a face, a head or a whole person for that of a portrait. */
export class Swap extends Feature {
  setFaceMode = async (mode: FaceMode) => {
    const { models, quotes, sources } = this.app
    const { personSwap, taskForm } = models
    if (sources.locked) return
    personSwap.clear()
    // Each mode asks for a consent of its own.
    if (mode !== taskForm.faceMode) taskForm.portraitAgreed = false
    taskForm.faceMode = mode
    personSwap.mode = mode === 'head' ? 'head' : 'person'
    quotes.resetQuote()
    if (mode !== 'face') await personSwap.load()
    await quotes.ensure()
  }

  async price(current: () => boolean): Promise<CostQuote | null> {
    const { models, totalCredits } = this.app
    const { batch, collections, flow, personSwap, taskForm } = models
    const assetId = flow.recovery?.assetId
    await Promise.all([loadTexts('zh-CN'), !personSwap.models.length && personSwap.load()])
    if (!current()) return null
    if (!personSwap.available) throw new Error(`modal.${taskForm.faceMode}Swap.unavailable`)
    if (!batch.assets.length && assetId) {
      const asset = await collections.assetDetail(assetId)
      if (current()) batch.assets = [asset]
    }
    if (!batch.assets.length || !current()) return null
    const prices = batch.assets.map((video) => personSwap.quote(video))
    if (prices.includes(undefined)) throw new Error('QUOTE_UNAVAILABLE')
    const cost = prices.reduce<number>((sum, price) => sum + price!, 0)
    return { cost, remaining: totalCredits ?? 0, details: [] }
  }

  async submit({ assets, cost, portrait, prompt }: TaskOrder) {
    if (!portrait) throw new Error('INVALID_IMAGE')
    const id = (portrait.assetId ||= await this.#assetOf(portrait.fileId))
    await this.app.models.personSwap.submit(assets, { id, size: portrait.size }, prompt, cost)
  }

  async #assetOf(fileId: number) {
    const path = `/file/app-upload/${fileId}/media-asset`
    const body = { name: 'portrait', duration: 0 }
    return (await this.app.models.library.api<{ id: number }>(path, 'POST', body)).id
  }
}
