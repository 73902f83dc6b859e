import { reactive } from 'vue'
import { languageDisplayName } from '@/i18n/languages'
import { isOcrLanguage } from '@/services/tasks/ocrLanguages'
import { Feature } from '../Feature'

interface LanguageOption {
  value: string
  name: string
}

type LanguageList = 'original' | 'target'

/** The languages that a video can be translated from and into. */
export class Languages extends Feature {
  readonly #lists = reactive<Record<LanguageList, LanguageOption[]>>({ original: [], target: [] })

  /** The open list, named for the user. */
  get languageOptions() {
    const { models, state } = this.app
    const list = state.languagePicker === 'original' ? 'original' : 'target'
    const readable = list === 'original' && models.taskForm.subtitleSource === 'screen'
    return this.#lists[list]
      .filter((option) => !readable || isOcrLanguage(option.value))
      .map((option) => ({ value: option.value, name: this.#label(option.value, option.name) }))
  }

  langName = (code: string, list: LanguageList) =>
    this.#label(code, this.#lists[list].find((option) => option.value === code)?.name ?? code)

  open = async (list: LanguageList) => {
    if (!this.app.requireSignIn()) return
    this.app.state.languagePicker = list
    if (this.#lists[list].length) return
    await this.app.runner.runAction(this.loadLanguageOptions)
    // The reason stands on the page, below the sheet.
    if (!this.#lists[list].length) this.app.state.languagePicker = ''
  }

  selectLanguage = (code: string) => {
    const { models, quotes, state } = this.app
    if (state.languagePicker === 'original') models.taskForm.originalLang = code
    else models.taskForm.destLang = code
    state.languagePicker = ''
    void quotes.estimate()
  }

  loadLanguageOptions = async () => {
    const { models } = this.app
    if (models.taskForm.tool !== 'translate') return
    const [original, target] = await Promise.all(
      [2, 3].map((type) => models.library.api<LanguageOption[]>(`/common/option/video?type=${type}`)),
    )
    Object.assign(this.#lists, { original, target })
  }

  #label(code: string, fallback: string) {
    if (code === 'auto') return this.app.message('modal.common.autoDetect')
    return languageDisplayName(code, this.app.state.locale) || fallback
  }
}
