import { afterEach, expect, test, vi } from 'vitest'
import { isSettled, mayGiveUp } from '@/services/account/pendingPurchase'
import type { PurchaseStore } from '@/services/account/PurchaseStore'
import { messageOf } from '@/session/messageOf'
import { Orders } from '@/testing/localService'
import { sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, signedInPhone, toolOf } from '@/testing/testApp'
import type { AppController } from '../AppController'

type Phone = Awaited<ReturnType<typeof signedInPhone>>
type Pay = NonNullable<Phone['phone']['payNative']>

const PLAN = 'BASE_MONTH'

afterEach(() => vi.useRealTimers())

const rises = (user: Phone) =>
  user.service.state(PHONE_NUMBER).ledger.filter(({ type }) => type === 'purchase').length
function ordersOf({ service: { sandbox } }: Phone) {
  return sandbox
    .part(Orders)
    .of(sandbox.accounts.byPhone(PHONE_NUMBER)!)
    .map(({ status }) => status)
}

/** What the purchase sheet offers, until nothing is pending. */
async function settle(purchase: PurchaseStore) {
  if (purchase.pending && mayGiveUp(purchase.pending)) await purchase.abandon()
  if (purchase.pending?.status === 'WAITING_PAY') await purchase.cancel()
  if (purchase.pending && isSettled(purchase.pending)) purchase.dismiss()
  expect(purchase.pending).toBeUndefined()
}

/** A user in front of a quote, whose cashier does as the test says. */
async function buyer(cashier: (pay: () => Promise<string>) => Promise<string> = (pay) => pay()) {
  const user = await signedInPhone()
  const pay: Pay = user.phone.payNative!
  user.phone.payNative = (...payment) => cashier(() => pay(...payment))
  const { purchase, library, flow } = await user.run()
  user.phone.payNative = pay
  await purchase.prepare(PLAN, 0)
  return { ...user, purchase, library, flow }
}

sweepFaults({
  name: 'a plan with a coupon',
  async prepare({ models }) {
    await models.accountExtras.redeem('SAVE10')
    await models.purchase.prepare(PLAN, models.accountExtras.coupons[0]!.id)
  },
  start: ({ models }) => models.purchase.pay().catch(() => undefined),
  waysOut: { closed: ({ models }) => settle(models.purchase) },
  async again({ models: { purchase, accountExtras } }) {
    await accountExtras.load('coupons')
    await purchase.prepare(PLAN, accountExtras.coupons[0]!.id)
    await purchase.pay()
    expect(purchase.pending?.status).toBe('PAY_SUCCESS')
  },
  // An order that is left open could still be paid.
  charges: (user) => ordersOf(user).filter((status) => status !== 'CLOSED').length,
})

test.each<[string, Parameters<typeof buyer>[0], error: string, paid: number]>([
  ['is paid', undefined, '', 1],
  ['is cancelled', async () => 'cancel', 'PAYMENT_CANCELLED', 0],
  ['is left open', async () => 'unknown', 'PAYMENT_UNKNOWN', 0],
  ['claims a success without paying', async () => 'success', '', 0],
  ['pays but says it was cancelled', (pay) => pay().then(() => 'cancel'), 'PAYMENT_CANCELLED', 1],
])(
  'when the cashier %s, the service decides and buying is possible again',
  async (_, cashier, error, paid) => {
    const user = await buyer(cashier)
    const { purchase } = user
    await purchase.pay()
    expect([purchase.error, purchase.pending?.status]).toEqual([error, paid ? 'PAY_SUCCESS' : 'WAITING_PAY'])
    expect(user.library.balance).toBe(paid ? 5900 : 0)
    await expect(purchase.prepare(PLAN, 0)).rejects.toThrow('PURCHASE_PENDING')
    await settle(purchase)
    expect([ordersOf(user), rises(user)]).toEqual([[paid ? 'PAY_SUCCESS' : 'CLOSED'], paid])

    const again = (await reloadedApp(user.phone)).models.purchase
    await again.prepare(PLAN, 0)
    await again.pay()
    expect(rises(user)).toBe(paid + 1)
  },
)

test('an order that is paid after a reload is not closed, and its credits are shown', async () => {
  let pay: (() => Promise<string>) | undefined
  const user = await buyer((waiting) => new Promise(() => (pay = waiting)))
  void user.purchase.pay()
  await vi.waitUntil(() => pay)
  const { purchase, library } = (await reloadedApp(user.phone)).models
  expect(purchase.pending?.status).toBe('WAITING_PAY')
  await pay!()
  await purchase.cancel()
  expect([purchase.pending?.status, library.balance]).toEqual(['PAY_SUCCESS', 5900])
})

test('the old balance does not count as credited when the account cannot be read after paying', async () => {
  const { purchase, service } = await buyer()
  service.fault({ method: 'GET', path: '/user/right/current/right', effect: 'never-arrives', times: 2 })
  await expect(purchase.pay()).rejects.toThrow('request:fail')
  expect([purchase.pending?.status, purchase.credited]).toEqual(['PAY_SUCCESS', false])
  await purchase.refresh()
  expect(purchase.credited).toBe(true)
})

test('a payment counts as credited only once the balance holds it', async () => {
  const { purchase, library, service } = await buyer()
  await library.account()
  service.lag(60_000)
  await library.account()
  await purchase.pay()
  expect([purchase.pending?.status, purchase.credited]).toEqual(['PAY_SUCCESS', false])
  service.lag(0)
  await library.account()
  expect(purchase.credited).toBe(true)
})

test('a successful check takes back that the line was lost, but not that the payment was cancelled', async () => {
  const lost = await buyer()
  lost.service.fault({ method: 'POST', path: '/order/app/create', effect: 'lose-reply' })
  await expect(lost.purchase.pay()).rejects.toThrow('request:fail')
  const cancelled = await buyer(async () => 'cancel')
  await cancelled.purchase.pay()
  await Promise.all([lost.purchase.check(), cancelled.purchase.check()])
  expect([lost.purchase.error, cancelled.purchase.error]).toEqual(['', 'PAYMENT_CANCELLED'])
})

test('a status from before the payment does not stand for it', async () => {
  const user = await buyer(async (pay) => {
    const { request } = user.phone
    user.phone.request = async (...call) => {
      user.phone.request = request
      const early = await request<never>(...call)
      await pay()
      return early
    }
    void user.purchase.refresh()
    return 'success'
  })
  await user.purchase.pay()
  expect(user.purchase.pending?.status).toBe('PAY_SUCCESS')
})

test.each<[string, (app: AppController) => unknown]>([
  ['the plans', (app) => app.navigation.go('pricing')],
  ['home', (app) => app.navigation.show()],
])('%s asks for an open order until it is paid, though the payments are down', async (_, open) => {
  const { app, service, state } = await signedInApp()
  const { purchase } = app.models
  await purchase.prepare(PLAN, 0)
  vi.useFakeTimers()
  service.fault({ method: 'POST', path: '/order/query/status', effect: 'never-arrives', times: 3 })
  await expect(purchase.pay()).rejects.toThrow('request:fail')
  expect(purchase.pending?.status).toBe('WAITING_PAY')
  await open(app)
  expect(state.notice).toBe('')
  await vi.advanceTimersByTimeAsync(10_000)
  await vi.waitFor(() => expect(purchase.credited).toBe(true))
  app.navigation.dispose()
})

test('who was short of credits for a swap may pay it as soon as those that were bought have arrived', async () => {
  const { app, service, state } = await signedInApp()
  const videos = [1, 2, 3, 4, 5, 6, 7, 8].map((video) =>
    service.addAsset(PHONE_NUMBER, { name: `${video}.mp4`, seconds: 290 }),
  )
  await app.tools.useAssets(videos, toolOf('face'))
  await app.create.setFaceMode('head')
  expect(state.quoteError).toBeTruthy()
  vi.useFakeTimers()
  service.lag(5000)
  await app.models.library.account()
  app.navigation.go('pricing')
  await app.models.purchase.prepare(PLAN, 0)
  await app.models.purchase.pay()
  app.navigation.back()
  await vi.advanceTimersByTimeAsync(7000)
  expect(state).toMatchObject({ quoteError: '', quote: { remaining: 5900 } })
})

test('a price that has changed is not paid', async () => {
  const refused = await buyer()
  refused.purchase.quote!.payAmountFen--
  await expect(refused.purchase.pay()).rejects.toMatchObject({ code: 1311 })
  expect([refused.purchase.pending, ordersOf(refused)]).toEqual([undefined, []])
  expect((await reloadedApp(refused.phone)).models.purchase.pending).toBeUndefined()

  const user = await signedInPhone()
  const { request } = user.phone
  user.phone.request = async <T>(...asked: Parameters<typeof request>) => {
    const reply = await request<T>(...asked)
    if (asked[0] === '/order/app/create') Object.assign(Object(reply.result), { payAmountFen: 3901 })
    return reply
  }
  const { purchase } = await user.run()
  await purchase.prepare(PLAN, 0)
  await expect(purchase.pay()).rejects.toThrow('QUOTE_CHANGED')
  await settle(purchase)
  expect(ordersOf(user)).toEqual(['CLOSED'])
})

test('a request that arrives just before it is abandoned is kept, so that its order can be closed', async () => {
  const user = await buyer()
  user.service.fault({ method: 'POST', path: '/order/app/create', effect: 'hold' })
  await expect(user.purchase.pay()).rejects.toThrow('request:fail')
  await user.service.deliver()
  await user.purchase.abandon()
  expect(user.purchase.pending?.status).toBe('WAITING_PAY')
})

test('a look-up from before the order arrived does not abandon it', async () => {
  const user = await buyer()
  user.service.fault({ method: 'POST', path: '/order/app/create', effect: 'hold' })
  await expect(user.purchase.pay()).rejects.toThrow('request:fail')
  const { request } = user.phone
  user.phone.request = async (...call) => {
    user.phone.request = request
    const early = await request<never>(...call)
    await user.service.deliver()
    return early
  }
  await Promise.all([user.purchase.refresh(), user.purchase.abandon()])
  expect(user.purchase.pending?.status).toBe('WAITING_PAY')
})

test('an order that another tab gave up before it was made is still known after a reload', async () => {
  const user = await buyer(async () => 'cancel')
  const other = (await user.run()).purchase
  const { request } = user.phone
  user.phone.request = async (...call) => {
    if (call[0] === '/order/app/create') {
      other.restore()
      await other.refresh()
      await other.abandon()
    }
    return request(...call)
  }
  await user.purchase.pay()
  expect((await reloadedApp(user.phone)).models.purchase.pending?.status).toBe('WAITING_PAY')
})

test('a tab shows no price of its own beside the order of another', async () => {
  const user = await buyer(async () => 'cancel')
  const other = (await user.run()).purchase
  await other.prepare('POINTS_800', 0)
  await user.purchase.pay()
  await expect(other.pay()).rejects.toThrow('PURCHASE_PENDING')
  expect([other.pending?.status, other.quote]).toEqual(['WAITING_PAY', undefined])
})

test('two tabs that pay at once make one order, and a stale tab leaves a newer record alone', async () => {
  const user = await buyer(async () => 'cancel')
  const other = (await user.run()).purchase
  await other.prepare(PLAN, 0)
  expect(await Promise.all([user.purchase.pay(), other.pay().catch(messageOf)])).toContain('PURCHASE_PENDING')
  expect(ordersOf(user)).toEqual(['WAITING_PAY'])

  await user.purchase.cancel()
  await user.purchase.prepare('POINTS_800', 0)
  await user.purchase.pay()
  await other.refresh()
  other.dismiss()
  expect((await reloadedApp(user.phone)).models.purchase.pending).toEqual(user.purchase.pending)
})

test('without room on the phone no order is asked for', async () => {
  const user = await signedInPhone({
    storeDraft() {
      throw new Error('full')
    },
  })
  const { purchase } = await user.run()
  await purchase.prepare(PLAN, 0)
  await expect(purchase.pay()).rejects.toThrow('full')
  expect([purchase.pending, purchase.busy, ordersOf(user)]).toEqual([undefined, false, []])
})

test('without room for the number of a paid order, the same thing can be bought again', async () => {
  const user = await signedInPhone()
  const { storeDraft } = user.phone
  user.phone.storeDraft = (owner, key, value) => {
    if (JSON.stringify(value).includes('"taskId":"')) throw new Error('full')
    storeDraft!(owner, key, value)
  }
  const { purchase } = await user.run()
  for (const count of [1, 2]) {
    await purchase.prepare('POINTS_800', 0)
    await purchase.pay()
    purchase.dismiss()
    expect(rises(user)).toBe(count)
  }
})

test('the cashier does not open after a sign-out', async () => {
  const cashier = vi.fn(async () => 'cancel')
  const user = await buyer(cashier)
  const { request } = user.phone
  user.phone.request = async (...call) => {
    if (call[0] === '/order/pay-initiated') {
      void user.flow.clearSession()
      user.purchase.clear()
    }
    return request(...call)
  }
  await expect(user.purchase.pay()).rejects.toThrow('SESSION_CHANGED')
  expect(cashier).not.toHaveBeenCalled()
})

test('a sign-out at the cashier touches nothing of the next session, and the order returns', async () => {
  const user = await buyer((pay) => {
    user.purchase.clear()
    return pay()
  })
  await expect(user.purchase.pay()).rejects.toThrow('SESSION_CHANGED')
  expect(user.purchase).toMatchObject({ pending: undefined, error: '', busy: false })
  expect((await reloadedApp(user.phone)).models.purchase.pending?.status).toBe('PAY_SUCCESS')
})
