import { LIP_AUDIO_LIMIT } from '@/session/mediaConstraints'
import type { AssetRecord } from '@/session/records'
import { Feature } from '../Feature'

/** The sound that a lip sync follows in place of the video's own. */
export class LipAudio extends Feature {
  uploadLipAudio = async () => {
    const { models, runner, sources } = this.app
    if (!this.app.requireSignIn()) return
    await runner.runAction(async () => {
      const { collections, mediaImport } = models
      const assetId = await mediaImport.uploadOne('audio', (file) => sources.check(file, LIP_AUDIO_LIMIT))
      await this.use(await collections.assetDetail(assetId))
    })
  }

  pickLibrary = () => {
    if (this.app.requireSignIn()) this.app.state.audioPickerOpen = true
  }

  selectLipAudio = ([asset]: AssetRecord[]) =>
    this.app.runner.runAction(async () => {
      if (asset) await this.use(asset)
    })

  async use(asset: AssetRecord) {
    const { quotes, sources, state } = this.app
    sources.checkAsset(asset, LIP_AUDIO_LIMIT)
    state.lipAudio = asset
    state.audioPickerOpen = false
    await quotes.estimate()
  }

  clear = async () => {
    this.app.state.lipAudio = null
    await this.app.quotes.estimate()
  }
}
