import { Hono } from 'hono'
import { serviceTime } from '../clock.ts'
import type { User } from '../records.ts'
import type { ServiceLanguage } from '../refusals.ts'
import { bodyOf, languageOf, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { named } from './catalog.ts'
import { numberedPage } from './numberedPage.ts'
import { Orders } from './Orders.ts'

const TIME = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/

/** The friends who have signed up through each user's link. */
export class Invitations {
  readonly all: { id: number; owner: number; phone: string; credits: number; time: number }[] = []
}

type Rows = (sandbox: Sandbox, user: User, language: ServiceLanguage) => { id: number; createTime: string }[]

const LISTS: Record<string, Rows> = {
  '/usage/record/page/query': (sandbox, user) =>
    sandbox.credits
      .of(user)
      .filter(({ type, amount }) => (type === 'charge' || type === 'refund') && amount !== 0)
      .map(({ id, type, title, amount, taskId, taskType, time }) => ({
        id,
        name: title,
        entryType: type === 'refund' ? 'REFUND' : 'CONSUME',
        consumeQuota: Math.abs(amount),
        targetId: taskId,
        taskModelType: taskType,
        consumeTime: time,
        createTime: time,
      })),
  '/order/list': (sandbox, user, language) =>
    sandbox
      .part(Orders)
      .paidOf(user)
      .map(({ id, orderNo, fen, item, paidTime, until }) => ({
        id,
        orderNo,
        payAmount: fen,
        productSpecInfo: { name: named(item.names, language), includedQuota: item.credits },
        paySuccessTime: serviceTime(paidTime!),
        createTime: serviceTime(paidTime!),
        expireTime: serviceTime(until),
      })),
  '/invite/page/query': (sandbox, user) =>
    sandbox
      .part(Invitations)
      .all.filter(({ owner }) => owner === user.id)
      .map(({ id, phone, credits, time }) => ({
        id,
        phone: `${phone.slice(0, 3)}****${phone.slice(-4)}`,
        rewardCount: credits,
        createTime: serviceTime(time),
      })),
  '/user/checkin/page': (sandbox, user) =>
    sandbox.credits
      .of(user)
      .filter(({ type }) => type === 'checkin')
      .map(({ id, amount, time }) => ({ id, creditsAwarded: amount, createTime: time })),
}

/** The four lists of the ledger, newest first and within the dates asked for. */
export function ledgerRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  for (const [path, rowsOf] of Object.entries(LISTS)) {
    routes.post(path, async (context) => {
      const body = await bodyOf(context)
      const start = body.optionalText('startTime', { pattern: TIME })
      const end = body.optionalText('endTime', { pattern: TIME })
      const rows = rowsOf(sandbox, userOf(context), languageOf(context))
        .filter(({ createTime }) => createTime >= start && (!end || createTime <= end))
        .toSorted((a, b) => b.createTime.localeCompare(a.createTime) || b.id - a.id)
      return numberedPage(context, body, rows)
    })
  }
  return routes
}
