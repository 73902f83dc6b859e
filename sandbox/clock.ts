export const HOUR = 3600_000
export const DAY = 24 * HOUR

/** Time that tasks and cooldowns live by; it can run faster than the day. */
export class TaskClock {
  #elapsed = 0
  #since = performance.now()
  #speed = 1

  /** Milliseconds since the start. */
  now() {
    return this.#elapsed + (performance.now() - this.#since) * this.#speed
  }

  /** Lets so much of its time pass; a stopped clock doesn't hold anybody up for good. */
  async wait(ms: number) {
    const real = ms / (this.#speed || 1)
    if (real >= 1) await new Promise((resolve) => setTimeout(resolve, real))
  }

  run(speed: number) {
    this.#elapsed = this.now()
    this.#since = performance.now()
    this.#speed = speed
  }
}

const EIGHT_HOURS = 8 * HOUR

/** The service writes times as "2026-03-01 09:30:00", in UTC+8. */
export function serviceTime(milliseconds: number) {
  return new Date(milliseconds + EIGHT_HOURS).toISOString().slice(0, 19).replace('T', ' ')
}

export const serviceDay = (milliseconds: number) => serviceTime(milliseconds).slice(0, 10)
