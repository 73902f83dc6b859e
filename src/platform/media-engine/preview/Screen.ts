import type { EngineWorker } from '../startWorker'

const pixels = (length: number) => Math.round(length * devicePixelRatio)

/** The canvas that the worker draws on, wherever the page wants it shown. */
export class Screen {
  readonly #canvas = document.createElement('canvas')
  readonly #sizes = new ResizeObserver(([entry]) => this.#resize(entry!.contentRect))
  #wantedMs = 0
  #outdated = false
  #drawing?: Promise<void>

  constructor(
    private readonly worker: EngineWorker,
    private readonly onFailure: () => void,
  ) {
    // It takes the size of its place and never gives it one.
    this.#canvas.style.cssText = 'display:block;width:100%;height:100%;object-fit:contain;contain:size'
    this.#canvas.ariaHidden = 'true'
    worker.call('useCanvas', this.#canvas.transferControlToOffscreen()).catch(onFailure)
    this.#sizes.observe(this.#canvas)
  }

  attach(view: Element | null) {
    if (view) view.append(this.#canvas)
    else this.#canvas.remove()
  }

  /** Shows a time as soon as the worker can; of the times asked for meanwhile only the last is drawn. */
  show(ms: number) {
    this.#wantedMs = ms
    this.#outdated = true
    return (this.#drawing ??= this.#draw())
  }

  close() {
    this.#sizes.disconnect()
    this.#canvas.remove()
  }

  async #draw() {
    try {
      while (this.#outdated) {
        this.#outdated = false
        await this.worker.call('show', this.#wantedMs)
      }
    } finally {
      this.#drawing = undefined
    }
  }

  #resize({ width, height }: DOMRectReadOnly) {
    // A preview that is folded away keeps its picture.
    if (width < 1 || height < 1) return
    this.worker.call('resize', pixels(width), pixels(height)).catch(this.onFailure)
    // WebKit may lose what is drawn before the canvas was on the screen once.
    requestAnimationFrame(() => void this.show(this.#wantedMs).catch(this.onFailure))
  }
}
