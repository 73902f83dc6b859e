import type { CompositionText } from '../../compositionJob'
import { during } from '../timeline'

/** The texts of a job by time. Each is painted once and kept while it shows. */
export class Captions<Painted> {
  #showing = new Map<CompositionText, Painted>()

  constructor(
    private readonly texts: CompositionText[],
    private readonly paint: (text: CompositionText) => Painted,
  ) {}

  /** The lowest first. */
  at(ms: number) {
    const due = during(this.texts, ms).filter(({ text }) => text.trim())
    this.#showing = new Map(due.map((text) => [text, this.#showing.get(text) ?? this.paint(text)]))
    return [...this.#showing.values()]
  }
}
