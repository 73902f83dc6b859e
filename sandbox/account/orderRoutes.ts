import { Hono } from 'hono'
import { serviceTime } from '../clock.ts'
import type { Input } from '../Input.ts'
import type { User } from '../records.ts'
import { Refusal, type ServiceLanguage } from '../refusals.ts'
import { bodyOf, languageOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { CATALOG, CATEGORIES, itemOf, named, yuan, type Item } from './catalog.ts'
import { Orders } from './Orders.ts'
import { Subscriptions } from './Subscriptions.ts'

const CHANNELS = ['wechat', 'alipay']

export function orderRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  const orders = () => sandbox.part(Orders)
  const offerOf = (user: User, body: Input) =>
    orders().offer(user, itemOf(body.text('specCode')), body.optionalWhole('couponId', { min: 1 }))

  function orderOf(user: User, body: Input) {
    const order = orders()
      .of(user)
      .find(({ orderNo }) => orderNo === body.text('orderNo'))
    if (!order) throw new Refusal('notFound')
    return order
  }

  function describeItem(user: User, item: Item, language: ServiceLanguage) {
    const subscriptions = sandbox.part(Subscriptions)
    return {
      specCode: item.code,
      specLevel: item.level,
      name: named(item.names, language),
      reallyPrice: item.fen,
      priceUsdCents: item.cents,
      includedQuota: item.credits,
      timbreCloneQuota: item.voices,
      effectiveDuration: item.days,
      canBuy: subscriptions.actionFor(user, item) !== 'UNAVAILABLE',
      userCurrentSpec: subscriptions.of(user)?.item === item,
    }
  }

  routes.get('/product/spec/list/new', (context) => {
    const listOf = (category: string) =>
      CATALOG.filter((item) => item.category === category).map((item) =>
        describeItem(userOf(context), item, languageOf(context)),
      )
    return ok(context, Object.fromEntries(CATEGORIES.map((category) => [category, listOf(category)])))
  })

  routes.get('/order/app/capabilities', (context) => ok(context, { channels: CHANNELS }))

  routes.post('/order/quote', async (context) => {
    const { item, fen, action, until } = offerOf(userOf(context), await bodyOf(context))
    const saved = fen < item.fen ? `¥${yuan(item.fen - fen)}` : undefined
    return ok(context, {
      payAmountFen: fen,
      purchaseAction: action,
      originalPrice: `¥${yuan(item.fen)}`,
      couponDeduction: saved,
      totalDiscounts: saved,
      specExpireAt: serviceTime(until).replace(' ', 'T'),
    })
  })

  routes.post('/order/app/create', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const [requestId, channel] = [body.text('requestId', { min: 36, max: 36 }), body.text('payChannel')]
    if (!CHANNELS.includes(channel)) body.refuse('payChannel')
    const confirmed = { action: body.text('expectedPurchaseAction'), fen: body.whole('expectedPayAmountFen') }
    const { orderNo, fen, action, payload } =
      orders().byRequest(user, requestId) ??
      orders().place(user, offerOf(user, body), confirmed, requestId, channel)
    return ok(context, { orderNo, payAmountFen: fen, purchaseAction: action, payQRCodeInfo: payload })
  })

  routes.post('/order/pay-initiated', async (context) => {
    orderOf(userOf(context), await bodyOf(context))
    return ok(context)
  })

  routes.get('/order/app/submissions/:requestId', (context) =>
    ok(context, orders().byRequest(userOf(context), context.req.param('requestId'))?.orderNo),
  )

  routes.post('/order/query/status', async (context) => {
    const asked = (await bodyOf(context)).texts('orderNos')
    const found = orders()
      .of(userOf(context))
      .filter(({ orderNo }) => asked.includes(orderNo))
    return ok(context, Object.fromEntries(found.map(({ orderNo, status }) => [orderNo, status])))
  })

  routes.post('/order/retire-payment-attempt', async (context) => {
    const order = orderOf(userOf(context), await bodyOf(context))
    orders().close(order)
    return ok(context, order.status)
  })

  return routes
}

/** The payment provider's side: the app's test cashier sends the payment parameters that it was given. */
export function cashier(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  routes.post('/cashier/:step{bill|pay}', async (context) => {
    const orders = sandbox.part(Orders)
    const order = orders.byPayload(await context.req.text())
    if (!order) return context.text('No such order', 404)
    orders.closeStale()
    return context.json(
      context.req.param('step') === 'pay' ? { paid: orders.pay(order) } : { amount: yuan(order.fen) },
    )
  })
  return routes
}
