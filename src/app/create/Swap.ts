import { loadTexts, localizedMessage } from '@/i18n/texts'
import { PORTRAIT_LIMIT } from '@/session/mediaConstraints'
import type { AssetRecord, CostQuote } from '@/session/records'
import { Feature } from '../Feature'
import type { FaceMode } from '../state'

/** Swaps a face, a head or a whole person for that of a portrait. */
export class Swap extends Feature {
  /** A head or person swap, which has a price and a submission of its own. */
  get isGenerated() {
    const { faceMode, selectedTool } = this.app.state
    return selectedTool.key === 'face' && faceMode !== 'face'
  }

  setFaceMode = async (mode: FaceMode) => {
    const { models, quotes, state } = this.app
    const { personSwap } = models
    if (personSwap.busy || personSwap.pending) return
    personSwap.clear()
    // Each mode asks for a consent of its own.
    if (mode !== state.faceMode) state.portraitAgreed = false
    state.faceMode = mode
    personSwap.mode = mode === 'head' ? 'head' : 'person'
    if (mode !== 'face') await personSwap.load()
    await quotes.estimate()
  }

  pickImage = async () => {
    const { models, runner, sources } = this.app
    if (!this.app.requireSignIn()) return
    await runner.runAction(async () => {
      const image = await models.flow.uploadImage((picked) => sources.check(picked, PORTRAIT_LIMIT))
      await this.#takePortrait(image.fileId, 0, image.path)
    })
  }

  pickImageLibrary = () => {
    if (this.app.requireSignIn()) this.app.state.imagePickerOpen = true
  }

  selectPortrait = ([asset]: AssetRecord[]) =>
    this.app.runner.runAction(async () => {
      const { models, quotes, sources, state, t } = this.app
      if (!asset) return
      sources.checkAsset(asset, PORTRAIT_LIMIT)
      state.imagePickerOpen = false
      state.portraitPath = ''
      state.portraitFileId = 0
      state.portraitAgreed = false
      quotes.resetQuote()
      const url = await models.taskForm.choices.fetch('portrait', () => models.collections.assetUrl(asset))
      if (url === undefined) return
      if (!url) throw new Error(t('error'))
      await this.#takePortrait(asset.originalFileS3Id, asset.id, url)
    })

  async price(current: () => boolean): Promise<CostQuote | null> {
    const { models, state, totalCredits } = this.app
    const { personSwap } = models
    if (!personSwap.models.length) await personSwap.load()
    if (!current()) return null
    if (!personSwap.available) throw new Error(`modal.${state.faceMode}Swap.unavailable`)
    const videos = await this.#videos()
    if (!videos.length || !current()) return null
    const prices = videos.map((video) => personSwap.quote(video))
    if (prices.includes(undefined)) throw new Error('QUOTE_UNAVAILABLE')
    const cost = prices.reduce<number>((sum, price) => sum + price!, 0)
    return { cost, remaining: totalCredits ?? 0, details: [] }
  }

  /** What the form shows now, ready to be sent. */
  order(cost: number) {
    const { models, state } = this.app
    const { faceMode, portraitAssetId, portraitFileId } = state
    return async () => {
      const portrait = portraitAssetId || (await this.#portraitAsset(portraitFileId))
      // The model is instructed in Chinese, whatever language the app shows.
      await loadTexts('zh-CN')
      const prompt = localizedMessage(`modal.${faceMode}Swap.editPrompt`, 'zh-CN')
      await models.personSwap.submit(await this.#videos(), portrait, prompt, cost)
    }
  }

  async #videos(): Promise<AssetRecord[]> {
    const { batch, collections, flow } = this.app.models
    if (batch.assets.length) return batch.assets
    return flow.recovery?.assetId ? [await collections.assetDetail(flow.recovery.assetId)] : []
  }

  async #portraitAsset(fileId: number) {
    const { models } = this.app
    const path = `/file/app-upload/${fileId}/media-asset`
    const { id } = await models.library.api<{ id: number }>(path, 'POST', { name: 'portrait', duration: 0 })
    return id
  }

  async #takePortrait(fileId: number, assetId: number, path: string) {
    const { quotes, state } = this.app
    state.portraitFileId = fileId
    state.portraitAssetId = assetId
    state.portraitPath = path
    state.portraitAgreed = false
    await quotes.estimate()
  }
}
