import { markRaw } from 'vue'
import type { PlatformAdapter } from '@/platform/types'

interface Place<Order> {
  load: () => unknown
  store: (record: Order) => void
  remove: () => void
}

/** A draft of one user. */
export const draftPlace = (platform: PlatformAdapter, owner: number, key: string): Place<object> => ({
  load: () => owner && platform.loadDraft?.(owner, key),
  store: (record) => platform.storeDraft?.(owner, key, record),
  remove: () => platform.removeDraft?.(owner, key),
})

/** The one place on the device for a feature's open order. Every tab shares it, so none touches another one's order. */
export class StoredOrder<Order extends object> {
  constructor(
    private readonly place: Place<Order>,
    /** Whether a record that was read is whole and open. */
    private readonly isOpen: (record: Partial<Order>) => unknown,
    private readonly idOf: (record: Order) => unknown,
  ) {
    markRaw(this)
  }

  load() {
    const record = Object(this.place.load()) as Partial<Order>
    return this.isOpen(record) ? (record as Order) : undefined
  }

  /** This order as the device has it now; none when it is gone or another has taken its place. */
  latest(record?: Order) {
    const stored = this.load()
    return stored && record && this.idOf(stored) === this.idOf(record) ? stored : undefined
  }

  /** An open order that is not this one. */
  other(record?: Order) {
    return this.latest(record) ? undefined : this.load()
  }

  /** Fails when the place is taken, or the device has no room. */
  store(record: Order) {
    if (this.other(record)) throw new Error('SUBMIT_UNKNOWN')
    this.place.store(record)
  }

  /** Notes what has become of an order, unless its record is gone. It is true with or without room on the device. */
  update(record: Order) {
    try {
      if (this.latest(record)) this.place.store(record)
    } catch {
      // The request id still finds it.
    }
  }

  remove(record?: Order) {
    if (!this.other(record)) this.place.remove()
  }
}
