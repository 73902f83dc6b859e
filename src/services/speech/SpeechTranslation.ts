import { Latest } from '@/session/Latest'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { SpeechDraft } from './SpeechDraft'

/** Which field of the draft is translated into which. */
const FORWARD = { source: 'originalText', from: 'originalLanguage', target: 'text', to: 'language' } as const
const REVERSE = { source: 'text', from: 'language', target: 'originalText', to: 'originalLanguage' } as const
type Direction = typeof FORWARD | typeof REVERSE
/** The fingerprint of a script that belongs to no source any more. */
const REPLACED = '{}'

/** Keeps a draft's script and its source text saying the same. An edit made meanwhile wins over a translation. */
export class SpeechTranslation extends Model {
  translating = false
  /**
   * The source and the two languages that the script belongs to; the user's own words belong to no second one. Empty for one
   * that was never translated.
   */
  translatedFingerprint = ''
  /** What the last translation into each field has written. */
  #written = { text: '', originalText: '' }
  readonly #latest = new Latest()

  constructor(private readonly draft: SpeechDraft) {
    super()
  }

  /** The script is no translation of the source as it stands. */
  get outdated() {
    return ![this.#fingerprint(), this.#fingerprint('')].includes(this.translatedFingerprint)
  }

  /** The script belongs to another source, or is in another language, than what stands there now. */
  get foreign() {
    return this.translatedFingerprint !== '' && this.outdated
  }

  async intoScript() {
    if (this.outdated && !this.foreign && this.draft.originalText.trim()) {
      // The script was to be replaced: it must not be sold when the translation fails.
      this.translatedFingerprint = REPLACED
      this.draft.invalidate()
    }
    await this.#translate(FORWARD)
  }

  intoSource() {
    return this.#translate(REVERSE)
  }

  /** Two filled texts belong together from here on: only a new source is translated again. */
  settle(destination?: string) {
    const { text, originalText } = this.draft
    this.translatedFingerprint = text.trim() && originalText.trim() ? this.#fingerprint(destination) : ''
  }

  /** What the user writes counts, in any language, also where a translation is on its way or has failed. */
  overrule() {
    this.#stop()
    if (this.draft.mode === 'translate') this.settle('')
  }

  clear() {
    this.#stop()
    this.translatedFingerprint = ''
    this.#written = { text: '', originalText: '' }
  }

  #stop() {
    this.#latest.drop()
    this.translating = false
  }

  async #translate({ source, from, target, to }: Direction) {
    const { draft } = this
    const current = this.#latest.begin()
    const texts = () => JSON.stringify([draft[source], draft[from], draft[target], draft[to]])
    const before = texts()
    draft.error = ''
    this.translating = Boolean(draft[source].trim())
    if (!this.translating) return
    try {
      const translation = await this.#request(draft[source], draft[from], draft[to])
      if (!current() || texts() !== before) return
      if (!translation.trim()) throw new Error('TRANSLATION_EMPTY')
      const changed = translation !== draft[target]
      const ownWords = changed && draft[target].trim() !== '' && draft[target] !== this.#written[target]
      // A script of the user's own that is brought back counts for the source as it stands.
      if (ownWords && target === 'text') this.settle('')
      // The tones stay with a script that stays.
      const newScript = changed && target === 'text'
      if (ownWords || (newScript && draft.markers.length)) draft.holdOverwrite()
      // What the user has typed stays theirs when the translation says the very same.
      if (changed) draft[target] = this.#written[target] = translation
      if (newScript) draft.markers = []
      this.settle()
      await draft.estimate()
    } catch (error) {
      if (current()) draft.error = messageOf(error)
    } finally {
      if (current()) this.translating = false
    }
  }

  async #request(originalNewText: string, originalLang: string, destLang: string) {
    const body = {
      originalNewText,
      originalLang,
      destText: '',
      destLang,
      type: 3,
      keepFinalPunctuation: true,
    }
    const items = await this.draft.library.api<{ index: number; translatedText: string }[] | null>(
      '/subtitle/translation4Vad',
      'POST',
      body,
    )
    return (items ?? [])
      .toSorted((a, b) => a.index - b.index)
      .map((item) => item.translatedText)
      .join('')
  }

  #fingerprint(destination = this.draft.language) {
    const { originalText, originalLanguage } = this.draft
    return JSON.stringify({ source: originalText, language: originalLanguage, destination })
  }
}
