import { afterEach, expect, test, vi } from 'vitest'
import { PHONE_NUMBER, signedInPhone } from '@/testing/testApp'
import { InvoiceApplication } from './InvoiceApplication'
import { lastDays, ledgerDateOf, ledgerTimes } from './ledgerDays'
import { LEDGER_LINES } from './ledgerRows'

afterEach(() => vi.unstubAllEnvs())

/** A user with the past that the local service gives to a new account. */
async function longTimeUser() {
  const user = await signedInPhone()
  const { sandbox } = user.service
  sandbox.seed(sandbox.accounts.byPhone(PHONE_NUMBER)!, 'en')
  return { ...user, ...(await user.run()) }
}

test('the ledger goes page by page, keeps to its dates and shows the last tab asked for', async () => {
  const { account, service } = await longTimeUser()
  const { ledger } = account
  await ledger.reload()
  await Promise.all([ledger.more(), ledger.more()])
  expect([ledger.page, ledger.rows.length]).toEqual([2, Math.min(40, ledger.total)])
  const lines = ledger.rows.map((row) => LEDGER_LINES.consume(row, (key) => key))
  expect(lines.find(({ gain }) => gain)).toMatchObject({ change: expect.stringMatching(/^\+\d/), taskId: 0 })
  await ledger.reload()
  service.sandbox.credits.spend(service.sandbox.accounts.byPhone(PHONE_NUMBER)!, 1, 'booked meanwhile')
  await ledger.more()
  expect(new Set(ledger.rows.map(({ id }) => id)).size).toBe(ledger.rows.length)
  await ledger.renew()
  expect([ledger.rows[0]?.name, ledger.page]).toEqual(['booked meanwhile', 2])

  service.fault({ method: 'POST', path: '/order/list', effect: 'delay', ms: 20 })
  await Promise.all([ledger.show('purchase'), ledger.show('checkin')])
  expect(ledger.rows.map((row) => row.creditsAwarded)).toEqual([20, 20, 20])
  await ledger.limitTo(ledgerTimes(lastDays(7)))
  expect(ledger.total).toBe(2)
})

test.each([
  ['Asia/Shanghai', '2026-03-01 00:00:00', '2026-03-01 23:59:59'],
  ['UTC', '2026-03-01 08:00:00', '2026-03-02 07:59:59'],
  ['America/Los_Angeles', '2026-03-01 16:00:00', '2026-03-02 15:59:59'],
])('a day in %s goes out as times of UTC+8, and comes back as that day', (zone, startTime, endTime) => {
  vi.stubEnv('TZ', zone)
  expect(ledgerTimes({ start: '2026-03-01', end: '2026-03-01' })).toEqual({ startTime, endTime })
  expect([startTime, endTime, '', 'soon'].map(ledgerDateOf)).toEqual(['2026-03-01', '2026-03-01', '', ''])
})

test('a code is redeemed once, and its credits are there at once', async () => {
  const { accountExtras, library } = await longTimeUser()
  await library.account()
  const before = library.balance
  const first = accountExtras.redeem(' CREDITS100 ')
  await expect(accountExtras.redeem('CREDITS100')).rejects.toThrow('BUSY')
  await first
  await expect(accountExtras.redeem('CREDITS100')).rejects.toThrow('已经兑换过')
  expect([library.balance - before, accountExtras.busy]).toEqual([100, false])
})

test('the invoice goes to the company that was confirmed, also when the chosen title is deleted', async () => {
  const { accountExtras: extras } = await longTimeUser()
  await extras.load('invoice')
  const form = new InvoiceApplication(extras)
  form.receiverEmail = 'finance@example.com'
  form.newTitle.companyName = ' Harbour Films '
  const apply = async () => {
    await form.submit()
    return extras.invoices.find(({ requestNo }) => requestNo === form.requestNo)?.companyName
  }
  form.toggleOrder(extras.orders[0]!.orderNo)
  expect([form.company.companyName, await apply()]).toEqual(Array(2).fill('Late Autumn Pictures Ltd'))

  form.toggleOrder(extras.orders[0]!.orderNo)
  await extras.deleteTitle(extras.titles[0]!)
  expect(form.canConfirm).toBe(false)
  Object.assign(form.newTitle, { taxNumber: '9133 0100 MA27 XF5Q 8R', saveTitle: true })
  expect(await apply()).toBe('Harbour Films')
  expect([extras.orders, extras.titles.length]).toEqual([[], 1])
})

test('a failed invoice is found by its filter and issued after a retry', async () => {
  const { accountExtras: extras, service } = await longTimeUser()
  extras.invoiceStatus = '4'
  await extras.loadInvoices()
  const [failed] = extras.invoices
  await extras.retryInvoice(failed!)
  expect(extras.invoices).toEqual([])
  service.clock(1e9)
  extras.invoiceStatus = '2'
  await extras.loadInvoices()
  expect(extras.invoices.map(({ id }) => id)).toContain(failed!.id)
})

test('keys end at the limit, logs go on page by page, and a key made during sign-out is not shown', async () => {
  const { developer } = await longTimeUser()
  for (let made = 1; made < 5; made++) await developer.create()
  await expect(developer.create()).rejects.toThrow('最多只能有 5 个密钥')
  await Promise.all([developer.loadLogs(true), developer.loadLogs(true)])
  expect([developer.logs.length, developer.hasMore]).toEqual([26, false])
  await developer.revoke(developer.keys[0]!)
  const creating = developer.create()
  developer.clear()
  await creating
  expect([developer.newKey, developer.keys]).toEqual(['', []])
})
