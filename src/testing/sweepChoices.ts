import { expect, test } from 'vitest'
import type { AppController } from '@/app/AppController'
import { signedInApp, type SignedInApp } from './testApp'

type Step = (app: AppController, user: SignedInApp) => unknown

/** A form that ends in a paid order, as a person fills it in. */
export interface PaidForm {
  name: string
  /** Opens the form and fills in all but the places. */
  prepare: Step
  /** For each place the taps that choose something for it, one after the other. The last one counts. */
  places: Record<string, Step[]>
  /** The button that leads to the payment works. */
  ready: (app: AppController) => boolean
  /** The taps that pay for what the form shows. */
  confirm: Step
  /** What the screen shows of the order, in the words of `sent`. */
  shown: (app: AppController) => unknown
  /** The end of the address that the order goes to, and what its body asks for. */
  path: string
  sent: (body: any) => unknown
}

/**
 * Chooses for every place of a form, lets the replies arrive in every order, and confirms as soon as the form allows it.
 * It must not allow it while a choice is on its way. What is sent is what was shown, whatever arrives or is tapped since.
 */
export function sweepChoices(form: PaidForm) {
  const { path, places, ready, sent, shown } = form
  const taps = Object.values(places).flatMap((choices) =>
    choices.map((choose, index) => ({ choose, counts: index === choices.length - 1 })),
  )

  /** Confirms after so many arrivals, and gives what was paid; nothing when the form can't be paid then. */
  async function pay(order: number[], arrived: number) {
    const user = await signedInApp()
    const { app } = user
    await form.prepare(app, user)
    const line = slowLine(user)
    const replies: (() => unknown)[] = []
    for (const { choose } of taps) replies.push(await line.tap(choose))
    for (const index of order.slice(0, arrived)) await replies[index]!()

    const waiting = taps.some(({ counts }, index) => counts && order.indexOf(index) >= arrived)
    const moment = `replies ${order.join(', ')}, confirmed after ${arrived}`
    expect(ready(app), moment).toBe(!waiting)
    if (waiting) return undefined

    const confirmed = structuredClone(shown(app))
    const outcome = await line.tap(form.confirm)
    for (const index of order.slice(arrived)) await replies[index]!()
    for (const { choose, counts } of taps) if (!counts) await (await line.tap(choose))()
    await outcome()
    app.navigation.dispose()
    const orders = user.service.log().filter((request) => request.path.endsWith(path))
    const paid = orders.map(({ body }) => sent(body))
    expect(paid, moment).toEqual([confirmed])
    return confirmed
  }

  test(`${form.name} is paid as it was shown, in whatever order its choices arrive`, async () => {
    const paid: unknown[] = []
    for (const order of ordersOf(taps.map((_, index) => index))) {
      for (let arrived = 0; arrived <= order.length; arrived++) paid.push(await pay(order, arrived))
    }
    const [first, ...others] = paid.filter((each) => each !== undefined)
    for (const other of others) expect(other).toEqual(first)
  })
}

/** Holds back what is asked for by a tap until it is let through. */
function slowLine(user: SignedInApp) {
  const { app, phone } = user
  const { request } = phone
  let held: Promise<void> | undefined
  phone.request = async <T>(...sent: Parameters<typeof request>) => {
    const opened = held
    const reply = request<T>(...sent)
    await Promise.allSettled([reply, opened])
    return reply
  }
  return {
    /** Gives what lets the replies through and waits for what comes of them. */
    async tap(step: Step) {
      let open: () => void
      held = new Promise((resolve) => (open = resolve))
      const done = Promise.resolve(step(app, user)).catch(() => undefined)
      await new Promise((resolve) => setTimeout(resolve))
      held = undefined
      return () => {
        open()
        return done
      }
    },
  }
}

function ordersOf(items: number[]): number[][] {
  if (items.length < 2) return [items]
  return items.flatMap((item) =>
    ordersOf(items.filter((other) => other !== item)).map((rest) => [item, ...rest]),
  )
}
