import { speaksLanguage } from '@/services/speech/voiceRules'
import type { VoiceRecord } from '@/session/records'
import { Feature } from '../Feature'

/** The voice that a video is dubbed with. */
export class TaskVoice extends Feature {
  pick = () => {
    if (this.app.requireSignIn()) this.app.state.voicePickerOpen = true
  }

  chooseTaskVoice = (voice: VoiceRecord) =>
    this.app.runner.runAction(async () => {
      const { models, quotes } = this.app
      this.closePicker()
      await quotes.fill('voice', () => models.library.voice(voice.id))
    })

  /** A voice that was deleted makes room for a suggestion. */
  forgetTaskVoice = ({ id }: VoiceRecord) => {
    const { models, quotes } = this.app
    if (models.taskForm.voice?.id !== id) return
    models.taskForm.empty('voice')
    void quotes.estimate()
  }

  closePicker = () => {
    this.app.state.voicePickerOpen = false
    this.app.audition.stopAudio()
  }

  /** Dubbing with one voice starts with one that speaks the target language. */
  async suggest(current: () => boolean) {
    const { library, taskForm } = this.app.models
    const { destLang, translationMode, voice } = taskForm
    if (translationMode !== 'dub-single' || (voice && speaksLanguage(voice, destLang))) return
    const voices = await library.recommendedVoices(destLang)
    if (current()) taskForm.voice = voices.find((item) => speaksLanguage(item, destLang))
  }
}
