import { expect, test } from 'vitest'
import type { AppController } from '@/app/AppController'
import { reloadedApp, signedInApp, type SignedInApp } from './testApp'

type Step = (app: AppController, user: SignedInApp) => Promise<unknown>

/** One thing that costs money, as a person does it. */
export interface PaidFlow {
  name: string
  /** Everything up to the last tap. */
  prepare: Step
  /** The last tap; it ends when the app has done what it can. */
  start: Step
  /** Each way that the app offers after a reload, by name, taken until nothing is open. It may meet nothing open. */
  waysOut: Record<string, Step>
  /** Asks for what is still unpaid once more, which shows that the tool is usable. Without it: `prepare` and `start`. */
  again?: Step
  /** How often the service has charged; without it, the charges in the ledger. */
  charges?: (user: SignedInApp) => number
  /** The charges of one undisturbed run; one without it. */
  expected?: number
  /** The faults that it meets; all without it. */
  effects?: Effect[]
}

export const EFFECTS = ['lose-reply', 'never-arrives', 'refuse', 'hold'] as const
/** Only a stream can be cut. */
type Effect = (typeof EFFECTS)[number] | 'cut'
const SWEEP_MS = 120_000

/**
 * Meets each request of a flow with each fault, reloads, takes a way out, asks again for what was not paid, and only then
 * lets a held request arrive. The work has to be paid exactly once.
 */
export function sweepFaults(flow: PaidFlow) {
  const { prepare, start, expected = 1, charges = (user) => user.account().charges } = flow
  const again: Step = flow.again ?? ((app, user) => prepare(app, user).then(() => start(app, user)))

  /** Gives how many requests the service has answered. */
  async function disturbed(effect: Effect, skip: number, wayOut: Step) {
    const user = await signedInApp()
    const { service } = user
    await prepare(user.app, user)
    await quiet()
    const before = { charges: charges(user), requests: service.log().length }
    service.fault({ method: '*', path: '*', effect, skip })
    await start(user.app, user)
    user.app.navigation.dispose()
    await quiet()
    service.clearFaults()
    const answered = service.log().slice(before.requests)

    const app = await reloadedApp(user.phone)
    await wayOut(app, user)
    if (charges(user) - before.charges < expected) await again(app, user)
    app.navigation.dispose()
    await service.deliver()
    expect(charges(user) - before.charges, `at request ${skip + 1}`).toBe(expected)
    return answered.length
  }

  const cases = Object.keys(flow.waysOut).flatMap((way) =>
    (flow.effects ?? EFFECTS).map((effect) => [effect, way] as const),
  )
  test.each(cases)(
    `${flow.name} is paid once, whatever request meets "%s" (%s)`,
    async (effect, way) => {
      const requests = await disturbed(effect, Infinity, flow.waysOut[way]!)
      for (let skip = 0; skip < requests; skip++) await disturbed(effect, skip, flow.waysOut[way]!)
    },
    SWEEP_MS,
  )
}

/** Lets the loads end that nobody waits for. */
const quiet = () => new Promise((resolve) => setTimeout(resolve))
