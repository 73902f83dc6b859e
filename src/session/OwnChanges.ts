import { SETTLED_MS } from './readList'

interface Change<T> {
  /** When it was made, in milliseconds since 1970. */
  time: number
  /** The new values; none for a record that is gone. */
  values?: Partial<T>
  /** The record itself, where the user has just made it. */
  made?: T
}

/** What the user has just made or changed in a list, or taken out of it: it shows at once, whatever the service still lists. */
export class OwnChanges<T extends object> {
  readonly #changes = new Map<unknown, Change<T>>()

  constructor(private readonly idOf: (record: T) => unknown) {}

  /** Puts a new record first until the service lists it. */
  add(record: T) {
    this.#changes.set(this.idOf(record), { time: Date.now(), values: {}, made: record })
  }

  change(id: unknown, values: Partial<T>) {
    const known = this.#changes.get(id)
    this.#changes.set(id, { ...known, time: Date.now(), values: { ...known?.values, ...values } })
  }

  remove(id: unknown) {
    this.#changes.set(id, { time: Date.now() })
  }

  /** A list as it is by now. */
  applyTo(records: T[]) {
    const listed = new Set(records.map(this.idOf))
    const made = [...this.#changes].flatMap(([id, change]) =>
      change.made && isRecent(change) && !listed.has(id) ? [change.made] : [],
    )
    return [...made.toReversed(), ...records].flatMap((record) => {
      const change = this.#changes.get(this.idOf(record))
      if (!change || !isRecent(change)) return [record]
      return change.values ? [{ ...record, ...change.values }] : []
    })
  }

  /** Forgets them when somebody else may sign in. */
  clear() {
    this.#changes.clear()
  }
}

const isRecent = ({ time }: { time: number }) => Date.now() - time <= SETTLED_MS
