import { lookupText } from '@/i18n/texts'
import { toast } from '@/platform/dialogs'
import { isUsersWish } from '@/session/isUserCancelled'
import type { AppController } from './AppController'
import { errorText } from './errorText'

/** Runs what the user asked for and tells of its failures; keeps the one polling timer. */
export class Runner {
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(private readonly app: AppController) {}

  /** Runs an action of the user. It never fails itself, so callers go on after a failure. */
  async runAction(action: () => unknown, successKey = '') {
    const { state } = this.app
    const stayed = this.stay()
    state.notice = ''
    try {
      await action()
      if (successKey) toast(lookupText(successKey, state.locale))
    } catch (error) {
      if (!stayed() || isUsersWish(error)) return
      state.notice = this.errorText(error)
      toast(state.notice)
    }
  }

  /** Runs a load that nobody asked for: it reports its failure, but never takes a notice away that is being read. */
  async background(load: () => Promise<unknown>) {
    const { state } = this.app
    const stayed = this.stay()
    try {
      await load()
    } catch (error) {
      if (stayed() && !state.notice) state.notice = this.errorText(error)
    }
  }

  /** A test that is true while the same user is on the same page, so that a failure still concerns them. */
  stay() {
    const { models, state } = this.app
    const { page } = state
    const { sessionRevision } = models.flow
    return () => state.page === page && models.flow.sessionRevision === sessionRevision
  }

  errorText(error: unknown) {
    return errorText(error, this.app.state.locale)
  }

  /** Starts the timer that fits the page shown, or none. It goes on while nothing runs: a list may learn of a task late. */
  schedule(delay = this.app.page.poll?.delay) {
    this.stop()
    const { models, navigation, page } = this.app
    const { poll } = page
    if (!navigation.shown || !models.flow.owner || !poll) return
    this.#timer = setTimeout(() => {
      if (!poll.due()) return this.schedule()
      void poll.tick().finally(() => this.schedule())
    }, delay)
  }

  stop() {
    clearTimeout(this.#timer)
  }
}
