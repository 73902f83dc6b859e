/** Lets pieces of work run one after the other, whether they fail or not. */
export class Turns {
  #last: Promise<unknown> = Promise.resolve()

  take<T>(work: () => Promise<T>) {
    const done = this.#last.then(work)
    this.#last = done.catch(() => {})
    return done
  }
}
