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

  constructor(private readonly slot: SecureSlot) {}

  async load() {
    const revision = this.#revision
    await this.#queue
    const text = await this.slot.read()
    if (revision !== this.#revision || !text) return undefined
    const credential = parseCredential(text)
    if (!credential) await this.clear()
    return credential
  }

  save({ owner, token }: SessionCredential) {
    this.#revision++
    const text = JSON.stringify({ version: VERSION, owner, token })
    return this.#enqueue(() => this.slot.write(text))
  }

  /** Empties the slot. With a token, a newer credential stays: another tab may have signed in anew. */
  clear(token = '') {
    this.#revision++
    return this.#enqueue(async () => {
      const stored = token && (await this.slot.read().catch(() => undefined))
      const newer = stored && parseCredential(stored)
      if (!newer || newer.token === token) await this.slot.remove()
    })
  }

  #enqueue<T>(operation: () => Promise<T>) {
    const outcome = this.#queue.then(operation, operation)
    this.#queue = outcome
    // Whoever asked for the operation hears of its failure; the queue itself must not report it again.
    outcome.catch(() => undefined)
    return outcome
  }
}

function parseCredential(text: string): SessionCredential | undefined {
  const { version, owner, token } = parseJsonObject(text)
  const valid = version === VERSION && isId(owner) && isFilledText(token) && token.length <= MAX_TOKEN_LENGTH
  return valid ? { owner, token } : undefined
}
