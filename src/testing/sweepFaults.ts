import { expect, test } from 'vitest'
import type { AppController } from '@/app/AppController'
import type { Fault } from './localService'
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
  /** Asks for other work of the same kind, which is made whatever becomes of the first. */
  other?: Step
  /** How often the service has charged; without it, the charges in the ledger. */
  charges?: (user: SignedInApp) => number
  /** The charges of one undisturbed run; one without it. */
  expected?: number
  /** The faults that it meets; all without it. */
  effects?: Effect[]
}

/** A bare error page, an empty reply, and none at all. */
const DEAD_ENDS = [
  { effect: 'status', message: '<html>' },
  { effect: 'status', status: 200, code: 0 },
  { effect: 'never-arrives' },
] as const

/** A "status" meets everything that is sent to one address, also later. Only a stream can be "cut". */
type Effect = Fault['effect']
export const EFFECTS: Effect[] = ['lose-reply', 'never-arrives', 'refuse', 'hold', 'status']
const SWEEP_MS = 120_000

/**
 * Meets each request of a flow with each fault, reloads, takes a way out, asks again for what was not paid, and only then
 * lets a held request arrive. The work has to be paid exactly once. Beside that, a request that arrives after the way out
 * must not stand in for other work, and a service that keeps failing must not lock the tool.
 */
export function sweepFaults(flow: PaidFlow) {
  const { prepare, start, expected = 1, other, charges = (user) => user.account().charges } = flow
  const again: Step = flow.again ?? ((app, user) => prepare(app, user).then(() => start(app, user)))

  /** Starts the work under a fault and loads the page again. */
  async function disturbed(...faults: Fault[]) {
    const user = await signedInApp()
    const { service } = user
    await prepare(user.app, user)
    await quiet()
    const before = { charges: charges(user), requests: service.log().length }
    for (const fault of faults) service.fault(fault)
    await start(user.app, user)
    user.app.navigation.dispose()
    await quiet()
    service.clearFaults()
    const answered = service.log().slice(before.requests)
    const paid = () => charges(user) - before.charges
    return { user, service, answered, paid, app: await reloadedApp(user.phone) }
  }

  /** Gives how many requests the service has answered. */
  async function paidOnce(effect: Effect, skip: number, wayOut: Step) {
    const { user, service, answered, paid, app } = await disturbed({ method: '*', path: '*', effect, skip })
    await wayOut(app, user)
    if (paid() < expected) await again(app, user)
    app.navigation.dispose()
    await service.deliver()
    expect(paid(), `at request ${skip + 1}`).toBe(expected)
    return answered.length
  }

  /** Whatever is sent to the address fails in one way, also on every way out, and so does every look-up. */
  async function failing(path: string, answer: (typeof DEAD_ENDS)[number]) {
    const faults = [
      { method: 'POST', path, times: Infinity, ...answer },
      { method: 'GET', path: '*/submissions/*', times: Infinity, ...answer },
    ]
    const { user, service, paid, app } = await disturbed(...faults)
    for (const wayOut of Object.values(flow.waysOut)) {
      for (const fault of faults) service.fault(fault)
      await wayOut(app, user).catch(() => undefined)
    }
    service.clearFaults()
    if (paid() < expected) await again(app, user)
    app.navigation.dispose()
    expect(paid(), `${path} ${JSON.stringify(answer)}`).toBe(expected)
  }

  const { effects = EFFECTS } = flow
  const once = effects.filter((effect) => effect !== 'status')
  const cases = Object.keys(flow.waysOut).flatMap((way) => once.map((effect) => [effect, way] as const))
  test.each(cases)(
    `${flow.name} is paid once, whatever request meets "%s" (%s)`,
    async (effect, way) => {
      const requests = await paidOnce(effect, Infinity, flow.waysOut[way]!)
      for (let skip = 0; skip < requests; skip++) await paidOnce(effect, skip, flow.waysOut[way]!)
    },
    SWEEP_MS,
  )

  if (effects.includes('status'))
    test(
      `${flow.name} locks nothing for good when the service keeps failing`,
      async () => {
        const { answered } = await disturbed(hold(Infinity))
        const paths = answered.filter(isPost).map(({ path }) => path.replace(/\d+/g, '*'))
        for (const path of new Set(paths)) for (const answer of DEAD_ENDS) await failing(path, answer)
      },
      SWEEP_MS,
    )

  if (!other) return
  test.each(Object.keys(flow.waysOut))(
    `${flow.name} that arrives late does not stand in for other work (%s)`,
    async (way) => {
      const { answered } = await disturbed(hold(Infinity))
      for (let skip = 0; skip < answered.filter(isPost).length; skip++) {
        const { user, service, paid, app } = await disturbed(hold(skip))
        await flow.waysOut[way]!(app, user)
        await service.deliver()
        const before = paid()
        await other(app, user)
        app.navigation.dispose()
        expect(paid(), `at request ${skip + 1}`).toBe(before + expected)
      }
    },
    SWEEP_MS,
  )
}

const hold = (skip: number): Fault => ({ method: 'POST', path: '*', effect: 'hold', skip })
const isPost = ({ method }: { method: string }) => method === 'POST'

/** Lets the loads end that nobody waits for. */
const quiet = () => new Promise((resolve) => setTimeout(resolve))
