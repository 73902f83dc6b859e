import { DAY, HOUR, serviceTime } from '../clock.ts'
import type { Seed } from '../Seed.ts'
import { itemOf } from './catalog.ts'
import { Coupons } from './Coupons.ts'
import { OpenApi } from './developerRoutes.ts'
import { Invoices, ISSUING_MS } from './Invoices.ts'
import { Invitations } from './ledgerRoutes.ts'
import { Orders } from './Orders.ts'

const INVITE_CREDITS = 100
const CALLS = 26
const REQUESTS = [
  'POST /open/v1/tasks/translate',
  'GET /open/v1/tasks/20931',
  'POST /open/v1/speech',
  'GET /open/v1/voices',
]

/** Bought so long ago that nothing is left of them. */
const PAST_ORDERS: [code: string, daysAgo: number][] = [
  ['BASE_MONTH', 59],
  ['POINTS_800', 52],
  ['POINTS_800', 45],
  ['BASE_MONTH', 33],
]

const ago = (days: number) => Date.now() - days * (DAY + 0.3 * HOUR)

export function seedAccount(seed: Seed) {
  seedRewards(seed)
  seedCoupons(seed)
  seedInvoices(seed)
  seedOpenApi(seed)
}

function seedRewards({ sandbox, user }: Seed) {
  for (const days of [9, 3, 2]) sandbox.credits.checkIn(user, ago(days))
  for (const [phone, days] of [['13912340217', 21] as const, ['18612348840', 4] as const]) {
    sandbox
      .part(Invitations)
      .all.push({ id: sandbox.nextId(), owner: user.id, phone, credits: INVITE_CREDITS, time: ago(days) })
    sandbox.credits.raise(user, 'grant', INVITE_CREDITS, 'packs', '邀请奖励')
  }
}

function seedCoupons({ sandbox, user }: Seed) {
  const coupons = sandbox.part(Coupons)
  coupons.add(user, 'RETURN', { batchTitle: '老用户回馈', rewardType: 'DISCOUNT', amountFen: 500 }, ago(2))
  coupons.add(
    user,
    'LAUNCH',
    { batchTitle: '上线纪念', rewardType: 'DISCOUNT', amountFen: 2000, minOrderFen: 9900 },
    ago(50),
  )
  coupons.add(
    user,
    'NEW',
    { batchTitle: '新用户礼包', rewardType: 'POINTS', points: 2000 },
    ago(59),
  ).usedTime = ago(59)
}

function seedInvoices({ sandbox, user, named }: Seed) {
  const orders = PAST_ORDERS.map(([code, days]) => {
    const item = itemOf(code)!
    const offer = { item, fen: item.fen, action: 'ACTIVATE_NOW', until: ago(days) + item.days * DAY }
    return Object.assign(sandbox.part(Orders).add(user, offer, ago(days)), {
      status: 'PAY_SUCCESS',
      paidTime: ago(days),
    })
  })
  const invoices = sandbox.part(Invoices)
  const company = {
    companyName: named(['杭州晚秋影像有限公司', 'Late Autumn Pictures Ltd']),
    taxNumber: '91330100MA0000TEST',
  }
  invoices.saveTitle(user, { ...company, titleType: 1, isDefault: true })
  for (const [index, fails] of [false, true].entries()) {
    const { orderNo, createTime } = orders[index]!
    const invoice = invoices.apply(user, [orderNo], company, 'finance@example.com', createTime + DAY)
    Object.assign(invoice, { fails, since: invoice.since - ISSUING_MS })
  }
}

function seedOpenApi({ sandbox, user }: Seed) {
  const openApi = sandbox.part(OpenApi)
  const apiKeyPrefix = openApi.addKey(user, ago(18)).slice(0, 7)
  for (let index = 0; index < CALLS; index++) {
    const [method, path] = REQUESTS[index % REQUESTS.length]!.split(' ')
    const refused = index % 9 === 2
    openApi.of(user).calls.push({
      id: String(sandbox.nextId()),
      apiKeyPrefix,
      method,
      path,
      statusCode: refused ? 429 : 200,
      durationMs: refused ? undefined : 60 + ((index * 137) % 420),
      createdAt: serviceTime(ago(index / 3 + 0.1)),
    })
  }
}
