import { reactive } from 'vue'
import { languageDisplayName } from '@/i18n/languages'
import { isOcrLanguage } from '@/services/tasks/ocrLanguages'
import { Feature } from '../Feature'

interface LanguageOption {
  value: string
  name: string
}

type Side = 'original' | 'target'

/** The languages that a video can be translated from and into. */
export class Languages extends Feature {
  readonly #lists = reactive<Record<Side, LanguageOption[]>>({ original: [], target: [] })

  /** The open list, named for the user. */
  get languageOptions() {
    const { models, state } = this.app
    const side = state.languagePicker || 'target'
    const fromScreen = side === 'original' && models.taskForm.readsScreen
    return this.#lists[side]
      .filter(({ value }) => !fromScreen || isOcrLanguage(value))
      .map(({ value }) => ({ value, name: this.langName(value, side) }))
  }

  langName = (code: string, side: Side) => {
    if (code === 'auto') return this.app.message('modal.common.autoDetect')
    const option = this.#lists[side].find(({ value }) => value === code)
    return languageDisplayName(code, this.app.state.locale) || option?.name || code
  }

  open = async (side: Side) => {
    const { runner, state } = this.app
    if (!this.app.requireSignIn()) return
    state.languagePicker = side
    if (!this.#lists[side].length) await runner.runAction(this.loadLanguageOptions)
    // The reason stands on the page, below the sheet.
    if (!this.#lists[side].length) state.languagePicker = ''
  }

  selectLanguage = (code: string) => {
    const { models, quotes, state } = this.app
    if (state.languagePicker === 'original') models.taskForm.originalLang = code
    else models.taskForm.destLang = code
    state.languagePicker = ''
    void quotes.estimate()
  }

  loadLanguageOptions = async () => {
    const { library, taskForm } = this.app.models
    if (taskForm.tool !== 'translate') return
    const [original, target] = await Promise.all(
      [2, 3].map((type) => library.api<LanguageOption[]>(`/common/option/video?type=${type}`)),
    )
    Object.assign(this.#lists, { original, target })
  }
}
