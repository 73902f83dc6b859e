import type { SecureSlot } from '@/platform/types'
import { parseJsonObject } from './jsonValues'
import type { SessionCredential } from './records'
import { isFilledText, isId } from './valueChecks'

const VERSION = 1
const MAX_TOKEN_LENGTH = 512

/** The credential in protected storage. Writes run strictly one after the other. */
export class SessionVault {
  #queue: Promise<unknown> = Promise.resolve()
  #revision = 0
  /** Whose credential this tab has stored or read; 0 when it could not be kept. */
  #owner = 0

  constructor(private readonly slot: SecureSlot) {}

  async load() {
    const revision = this.#revision
    await this.#queue
    const text = await this.slot.read()
    if (revision !== this.#revision || !text) return undefined
    const credential = parseCredential(text)
    if (!credential) await this.clear()
    else this.#owner = credential.owner
    return credential
  }

  /** The token that another tab may have stored since; empty when it has signed out or signed somebody else in. */
  latestToken() {
    return this.#enqueue(async () => {
      if (!this.#owner) return undefined
      try {
        const stored = parseCredential(await this.slot.read())
        return stored?.owner === this.#owner ? stored.token : ''
      } catch {
        return undefined
      }
    })
  }

  save({ owner, token }: SessionCredential) {
    this.#revision++
    const text = JSON.stringify({ version: VERSION, owner, token })
    return this.#enqueue(async () => {
      await this.slot.write(text)
      this.#owner = owner
    })
  }

  /** Empties the slot. With a token, only of that one's credential: another tab may have signed in anew. */
  clear(token?: string) {
    this.#revision++
    return this.#enqueue(async () => {
      this.#owner = 0
      if (token !== undefined && (await this.#holdsOther(token))) return
      await this.slot.remove()
    })
  }

  async #holdsOther(token: string) {
    try {
      return parseCredential(await this.slot.read())?.token !== token
    } catch {
      return false
    }
  }

  #enqueue<T>(operation: () => Promise<T>) {
    const outcome = this.#queue.then(operation, operation)
    this.#queue = outcome
    // Whoever asked for the operation hears of its failure; the queue itself must not report it again.
    outcome.catch(() => undefined)
    return outcome
  }
}

function parseCredential(text: string | undefined): SessionCredential | undefined {
  const { version, owner, token } = parseJsonObject(text)
  const valid = version === VERSION && isId(owner) && isFilledText(token) && token.length <= MAX_TOKEN_LENGTH
  return valid ? { owner, token } : undefined
}
