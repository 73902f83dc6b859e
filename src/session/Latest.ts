import type { SessionCredential } from './records'

/** A test that is true while whoever is signed in now still is. */
export function whileSignedIn(credential: () => SessionCredential) {
  const { owner, token } = credential()
  return () => {
    const now = credential()
    return now.owner === owner && now.token === token
  }
}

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
    const signedIn = this.credential ? whileSignedIn(this.credential) : () => true
    return () => turn === this.#turn && signedIn()
  }

  /** Makes every turn that is still running a late one. */
  drop() {
    this.#turn++
  }
}
