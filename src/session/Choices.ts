import { Model } from './Model'

/**
 * What was chosen for the places of a form and is still on its way. A choice takes its place at the tap: an older answer
 * for that place is dropped, and the form can't be paid until the newest one has arrived.
 */
export class Choices extends Model {
  /** The turn of the choice that each place waits for. */
  turns: Record<string, number> = {}
  #lastTurn = 0

  get waiting() {
    return Object.keys(this.turns).length > 0
  }

  waitsFor(place: string) {
    return place in this.turns
  }

  /** Gives nothing, and hides a failure, when the place was taken or emptied meanwhile. */
  async fetch<T>(place: string, load: () => Promise<T>) {
    const turn = ++this.#lastTurn
    this.turns[place] = turn
    const current = () => this.turns[place] === turn
    try {
      const value = await load()
      return current() ? value : undefined
    } catch (error) {
      if (current()) throw error
      return undefined
    } finally {
      if (current()) this.drop(place)
    }
  }

  /** The place was emptied, or filled without a wait. */
  drop(place: string) {
    delete this.turns[place]
  }

  /** Nothing that is on its way counts any more. */
  clear() {
    this.turns = {}
  }
}
