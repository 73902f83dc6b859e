import { reactive } from 'vue'
import type { AppController } from './AppController'

/** What the app does for one feature: its actions, the rules of its pages, and what its screens have open. */
export abstract class Feature {
  constructor(protected readonly app: AppController) {}

  /** Screen state that returns to these values when the session ends. */
  protected sessionState<State extends object>(initial: () => State) {
    const state = reactive(initial())
    this.app.sessionEnd.push(() => Object.assign(state, initial()))
    return state
  }
}
