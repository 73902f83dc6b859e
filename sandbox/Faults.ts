import { FILES_PATH } from './Files.ts'

/** A request that meets "hold" looks lost to its sender, and arrives when the service is told to deliver it. */
const EFFECTS = ['lose-reply', 'never-arrives', 'hold', 'refuse', 'delay', 'status', 'cut'] as const

export interface Fault {
  method: string
  /** Below "/wembix", or a whole path of the service; "*" matches anything. */
  path: string
  effect: (typeof EFFECTS)[number]
  /** How many requests it meets; one when absent. */
  times?: number
  /** How many requests pass before it meets one. */
  skip?: number
  code?: number
  message?: string
  ms?: number
  status?: number
  /** After how many events "cut" ends a stream. */
  events?: number
}

/** The connection ended without a reply. Fails as a browser's own request does. */
export class ConnectionCut extends TypeError {
  constructor() {
    super('Failed to fetch')
  }
}

/** Troubles that the next requests meet, for trying how the app bears them. */
export class Faults {
  #waiting: { fault: Fault; skip: number; left: number; pattern: RegExp }[] = []

  add(fault: Fault) {
    if (!EFFECTS.includes(fault.effect)) throw new Error(`Unknown effect: ${fault.effect}`)
    const path = fault.path.replace(/^\/wembix(?=\/)/, '')
    const escaped = path.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*')
    this.#waiting.push({
      fault,
      skip: fault.skip ?? 0,
      left: fault.times ?? 1,
      pattern: new RegExp(`^${escaped}$`),
    })
  }

  clear() {
    this.#waiting = []
  }

  /** The fault that this request meets, counted as met. Uploads and downloads meet only those that name their path. */
  meet(method: string, path: string) {
    const [plain = ''] = path.split('?')
    const isFile = path.startsWith(FILES_PATH)
    const index = this.#waiting.findIndex(
      ({ fault, pattern }) =>
        ['*', method].includes(fault.method.toUpperCase()) &&
        (pattern.test(plain) || pattern.test(path)) &&
        fault.path.startsWith(FILES_PATH) === isFile,
    )
    const met = this.#waiting[index]
    if (met && met.skip-- > 0) return undefined
    if (met && --met.left <= 0) this.#waiting.splice(index, 1)
    return met?.fault
  }
}
