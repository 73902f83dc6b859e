import type { PlatformAdapter } from '@/platform/types'
import { contentOf } from './jsonValues'
import type { SessionCredential } from './records'

export interface Account {
  platform: Pick<PlatformAdapter, 'loadDraft' | 'storeDraft' | 'touchedAt'>
  session: () => SessionCredential
}

/**
 * When a list is read again after a write, in milliseconds from it. The lists, counts and balances of a large service may tell
 * of a write only seconds later.
 */
const LOOKS_MS = [2000, 6000, 15_000, 40_000]
/** No list tells of a write later than that. */
export const SETTLED_MS = LOOKS_MS.at(-1)!
/** How long the screen has to be left alone, so that nothing moves under a finger. */
const CALM_MS = 1000
const DRAFT_KEY = 'last-write'

/** The user may have changed something on the service. Every tab gets to know, and the page after a reload. */
export function noteWrite({ platform, session }: Account) {
  try {
    platform.storeDraft?.(session().owner, DRAFT_KEY, Date.now())
  } catch {
    // On a full device the lists are as they were read.
  }
}

/** Whether the service's lists tell of all that the user has changed. */
export const isSettled = (account: Account) => !nextLook(account, Date.now())

/**
 * Reads a list, a count or a balance and shows it. What may yet lack the last write is read again, unseen, and shown where it
 * tells anything new. `readAll` brings all that is shown by then, if `read` brings only a part.
 */
export async function readList<T>(
  account: Account,
  current: () => boolean,
  read: () => Promise<T>,
  show: (reply: T) => void,
  readAll = read,
) {
  const reply = await read()
  if (!current()) return
  const next = nextLook(account, Date.now())
  // What the user changes on the screen meanwhile must not count as news.
  const content = next ? contentOf(reply) : ''
  show(reply)
  if (next) void followWrites(account, current, readAll, show, content)
}

async function followWrites<T>(
  account: Account,
  current: () => boolean,
  read: () => Promise<T>,
  show: (reply: T) => void,
  shown: string,
) {
  let looked = Date.now()
  // What nobody has asked for again by then is out of sight, or has settled: further writes are not its own.
  let end = looked + SETTLED_MS
  const last = end + SETTLED_MS
  while (current()) {
    const next = nextLook(account, looked)
    if (!next || next > end) return
    const calm = (account.platform.touchedAt?.() ?? 0) + CALM_MS
    const wait = Math.max(next, calm) - Date.now()
    if (wait > 0) {
      // Another write meanwhile puts the look off, and so does a touch.
      await new Promise((resolve) => setTimeout(resolve, wait))
      continue
    }
    looked = Date.now()
    try {
      const reply = await read()
      const content = contentOf(reply)
      if (!current() || content === shown) continue
      shown = content
      // The rest of the news may come later still. Only once: works that run make news all the time.
      end = last
      show(reply)
    } catch {
      // Nobody waits for it, and the next look may go well.
    }
  }
}

/** When to read again what was last read at a time; nothing when the lists have settled by then. */
function nextLook({ platform, session }: Account, looked: number) {
  const written = Number(platform.loadDraft?.(session().owner, DRAFT_KEY) ?? 0)
  // The clock was set back since.
  if (written > Date.now()) return undefined
  return LOOKS_MS.map((ms) => written + ms).find((time) => time > looked)
}
