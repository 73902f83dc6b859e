// oxlint-disable unicorn/require-post-message-target-origin -- a worker has no origin to name
type Operations<T> = { [Name in keyof T]: (...args: never[]) => unknown }
type Call = { id: number; name: string; args: unknown[] }
type Answer = { id: number; value?: unknown; failure?: string }
type Port = Pick<Worker, 'postMessage' | 'addEventListener'>

/** Lets the page and a worker call each other's operations. A failure arrives with its message alone. */
export class Line<Theirs extends Operations<Theirs>> {
  readonly #waiting = new Map<number, { resolve: (value: never) => void; reject: (error: Error) => void }>()
  #lastId = 0
  #cutBy?: Error

  constructor(
    private readonly port: Port,
    private readonly ours: object,
  ) {
    port.addEventListener('message', ({ data }: MessageEvent<Call | Answer>) => {
      if ('name' in data) void this.#answer(data)
      else this.#settle(data)
    })
  }

  call<Name extends keyof Theirs>(name: Name, ...args: Parameters<Theirs[Name]>) {
    return new Promise<Awaited<ReturnType<Theirs[Name]>>>((resolve, reject) => {
      if (this.#cutBy) throw this.#cutBy
      const id = ++this.#lastId
      this.#waiting.set(id, { resolve, reject })
      const handedOver = (args as unknown[]).filter((arg) => arg instanceof OffscreenCanvas)
      this.port.postMessage({ id, name, args }, handedOver)
    })
  }

  /** Fails every call, those under way and those to come. */
  cut(reason: Error) {
    this.#cutBy ??= reason
    for (const { reject } of this.#waiting.values()) reject(reason)
    this.#waiting.clear()
  }

  async #answer({ id, name, args }: Call) {
    if (this.#cutBy) return
    try {
      const value = await (this.ours as Record<string, (...args: unknown[]) => unknown>)[name]!(...args)
      this.port.postMessage({ id, value })
    } catch (error) {
      this.port.postMessage({ id, failure: error instanceof Error ? error.message : String(error) })
    }
  }

  #settle({ id, value, failure }: Answer) {
    const call = this.#waiting.get(id)
    this.#waiting.delete(id)
    if (failure === undefined) call?.resolve(value as never)
    else call?.reject(new Error(failure))
  }
}
