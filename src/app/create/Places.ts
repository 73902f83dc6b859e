import { speaksLanguage } from '@/services/speech/voiceRules'
import type { Place, TaskForm } from '@/services/tasks/TaskForm'
import { LIP_AUDIO_LIMIT, mediaInfoFromAsset, PORTRAIT_LIMIT } from '@/session/mediaConstraints'
import type { AssetRecord, MediaInfo, VoiceRecord } from '@/session/records'
import { Feature } from '../Feature'

/** What goes with the videos: the voice that dubs them, the portrait of a swap, and the sound that the lips follow. */
export class Places extends Feature {
  openVoices = () => {
    if (this.app.requireSignIn()) this.app.state.voicePickerOpen = true
  }

  closeVoices = () => {
    this.app.state.voicePickerOpen = false
    this.app.audition.stopAudio()
  }

  chooseTaskVoice = ({ id }: VoiceRecord) => {
    this.closeVoices()
    return this.#fill('voice', () => this.app.models.library.voice(id))
  }

  /** Dubbing with one voice starts with one that speaks the target language. */
  async suggestVoice(current: () => boolean) {
    const { library, taskForm } = this.app.models
    const { destLang, takesVoice, voice } = taskForm
    if (!takesVoice || (voice && speaksLanguage(voice, destLang))) return
    const voices = await library.recommendedVoices(destLang)
    if (current()) taskForm.voice = voices.find((item) => speaksLanguage(item, destLang))
  }

  /** Fails when something that went with the videos before the app was closed has left the library. Gives the portrait. */
  async ask({ lipAudio, portrait, voice }: Partial<TaskForm>) {
    const { library } = this.app.models
    const [urls] = await Promise.all([
      library.mediaUrls(portrait ? [portrait.fileId] : []),
      portrait?.assetId && library.asset(portrait.assetId),
      lipAudio && library.asset(lipAudio.id),
      voice && library.voice(voice.id),
    ])
    const path = urls[String(portrait?.fileId)]
    return path ? { ...portrait!, path } : undefined
  }

  pickImage = () =>
    this.app.runner.runAction(async () => {
      const { models, quotes, sources } = this.app
      const { flow, taskForm } = models
      if (!this.app.requireSignIn()) return
      const image = await flow.uploadImage((picked) => sources.check(picked, PORTRAIT_LIMIT))
      taskForm.empty('portrait')
      taskForm.portrait = { ...image, assetId: 0 }
      await quotes.estimate()
    })

  selectPortrait = ([asset]: AssetRecord[]) =>
    this.#fill('portrait', async () => {
      const { id: assetId, originalFileS3Id: fileId, size } = asset!
      const path = await this.app.models.collections.assetUrl(asset!)
      if (!path) throw new Error(this.app.t('error'))
      return { fileId, assetId, path, size }
    })

  uploadLipAudio = () =>
    this.app.runner.runAction(async () => {
      const { library, mediaImport } = this.app.models
      if (!this.app.requireSignIn()) return
      const check = (file: MediaInfo) => this.app.sources.check(file, LIP_AUDIO_LIMIT)
      const upload = await mediaImport.pickOne('audio', check)
      await this.#fill('lipAudio', async () => library.asset(await upload()))
    })

  selectLipAudio = async ([asset]: AssetRecord[]) => {
    this.app.sources.check(mediaInfoFromAsset(asset!), LIP_AUDIO_LIMIT)
    await this.#fill('lipAudio', async () => asset)
  }

  clear = (place: Place) => {
    this.app.models.taskForm.empty(place)
    return this.app.quotes.estimate()
  }

  /** Fills a place as soon as what was chosen has arrived. What is there stays until then, and can't be paid for. */
  #fill<P extends Place>(place: P, load: () => Promise<TaskForm[P]>) {
    const { models, quotes, runner } = this.app
    const { taskForm } = models
    return runner.runAction(async () => {
      // Another voice would go unseen in place of the chosen one.
      if (place === 'voice') taskForm.empty(place)
      quotes.resetQuote()
      try {
        const chosen = await taskForm.choices.fetch(place, load)
        if (!chosen) return
        taskForm.empty(place)
        taskForm[place] = chosen
      } catch (error) {
        // So would one that a new price suggests.
        if (place !== 'voice' || !taskForm.takesVoice) void quotes.estimate()
        throw error
      }
      await quotes.estimate()
    })
  }
}
