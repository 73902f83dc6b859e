import type { CDPSession, Locator, Page } from '@playwright/test'

type Place = [x: number, y: number]

/** A finger on the phone's glass. Unlike a mouse it scrolls, and nobody counts its taps. */
export class Finger {
  constructor(private readonly screen: CDPSession) {}

  static async on(page: Page) {
    await page.evaluate(countNoTaps)
    return new Finger(await page.context().newCDPSession(page))
  }

  /** Comes down at a share of the target's width, slides on by so many pixels, and lifts. */
  async swipe(target: Locator, share: number, [dx, dy]: Place = [0, 0], steps = 8) {
    const [x, y] = await placeIn(target, share)
    await this.#touch('touchStart', Date.now(), [x, y])
    for (let step = 1; step <= steps; step++) {
      await this.#touch('touchMove', Date.now(), [x + (dx * step) / steps, y + (dy * step) / steps])
      await target.page().waitForTimeout(16)
    }
    await this.#touch('touchEnd', Date.now())
  }

  /** The second half finds the page as the first has left it, or even with its `outcome`. */
  async doubleTap(target: Locator, outcome?: Locator) {
    const place = await placeIn(target, 0.5)
    const start = Date.now()
    await this.#tap(start, place)
    await outcome?.waitFor()
    await this.#tap(start + 200, place)
  }

  /** Sent as one, so that a slow machine makes no long press of it. */
  #tap(ms: number, place: Place) {
    return Promise.all([this.#touch('touchStart', ms, place), this.#touch('touchEnd', ms + 60)])
  }

  #touch(type: 'touchStart' | 'touchMove' | 'touchEnd', ms: number, ...places: Place[]) {
    const touchPoints = places.map(([x, y]) => ({ x, y }))
    return this.screen.send('Input.dispatchTouchEvent', { type, timestamp: ms / 1000, touchPoints })
  }
}

/** On a phone every tap is a first click; a desktop's browser counts them. */
function countNoTaps() {
  const counted = Object.getOwnPropertyDescriptor(UIEvent.prototype, 'detail')!
  Object.defineProperty(UIEvent.prototype, 'detail', {
    get(this: UIEvent) {
      return Math.min(1, counted.get!.call(this))
    },
  })
}

async function placeIn(target: Locator, share: number): Promise<Place> {
  const { x, y, width, height } = (await target.boundingBox())!
  return [x + share * width, y + height / 2]
}
