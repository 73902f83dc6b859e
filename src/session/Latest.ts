import type { SessionCredential } from './records'

/**
 * The one answer to late replies: `begin` starts a turn and gives a test that is true while no newer turn began and
 * the same user is signed in.
 */
export class Latest {
  #turn = 0

  constructor(private readonly credential?: () => SessionCredential) {}

  begin() {
    this.#turn++
    return this.follow()
  }

  /** A test for work that joins the running turn without making it a late one. */
  follow() {
    const turn = this.#turn
    const start = this.credential?.()
    return () => {
      if (turn !== this.#turn) return false
      if (!start) return true
      const now = this.credential!()
      return now.owner === start.owner && now.token === start.token
    }
  }

  /** Makes every turn that is still running a late one. */
  drop() {
    this.#turn++
  }
}
