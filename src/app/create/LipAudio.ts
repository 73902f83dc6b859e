import { LIP_AUDIO_LIMIT } from '@/session/mediaConstraints'
import type { AssetRecord } from '@/session/records'
import { Feature } from '../Feature'

/** The sound that a lip sync follows in place of the video's own. */
export class LipAudio extends Feature {
  uploadLipAudio = async () => {
    const { models, quotes, runner, sources } = this.app
    if (!this.app.requireSignIn()) return
    await runner.runAction(async () => {
      const { collections, mediaImport } = models
      const upload = await mediaImport.pickOne('audio', (file) => sources.check(file, LIP_AUDIO_LIMIT))
      await quotes.fill('lipAudio', async () => collections.assetDetail(await upload()))
    })
  }

  selectLipAudio = ([asset]: AssetRecord[]) =>
    this.app.runner.runAction(async () => {
      if (asset) await this.use(asset)
    })

  async use(asset: AssetRecord) {
    const { models, quotes, sources, state } = this.app
    sources.checkAsset(asset, LIP_AUDIO_LIMIT)
    models.taskForm.empty('lipAudio')
    models.taskForm.lipAudio = asset
    state.assetPicker = ''
    await quotes.estimate()
  }

  clear = () => {
    this.app.models.taskForm.empty('lipAudio')
    return this.app.quotes.estimate()
  }
}
