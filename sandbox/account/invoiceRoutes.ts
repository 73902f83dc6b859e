import { Hono } from 'hono'
import { serviceTime } from '../clock.ts'
import type { Input } from '../Input.ts'
import {
  bodyOf,
  idOf,
  languageOf,
  ok,
  originOf,
  type ServiceContext,
  type ServiceEnv,
  userOf,
} from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import type { Names } from '../Seed.ts'
import { emailOf } from '../signIn/entries.ts'
import { named } from './catalog.ts'
import { invoicePdf } from './invoicePdf.ts'
import { amountOf, COMPLETED, FAILED, Invoices, ISSUING_MS, type Invoice } from './Invoices.ts'
import { numberedPage } from './numberedPage.ts'

const COMPANY = 1
const TITLE_DETAILS = ['address', 'phone', 'bankName', 'bankAccount']
const KIND: Names = ['电子普通发票', 'Electronic general invoice']
const CONTENT: Names = ['信息技术服务费', 'Information technology services']
const FAILURE: Names = ['开票系统暂时没有响应，请重试', 'The invoicing system didn’t answer. Try again.']

const companyOf = (body: Input) => ({
  companyName: body.text('companyName', { max: 100 }).trim(),
  taxNumber: body.text('taxNumber', { max: 20 }).trim(),
})

export function invoiceRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  const invoices = () => sandbox.part(Invoices)

  function describeInvoice(context: ServiceContext, invoice: Invoice) {
    const { id, requestNo, companyName, taxNumber, email, createTime, token } = invoice
    const language = languageOf(context)
    const status = invoices().statusOf(invoice)
    const issued = status === COMPLETED && {
      invoiceCode: '000000000000',
      invoiceNumber: requestNo.slice(-8),
      issuedTime: serviceTime(createTime + ISSUING_MS),
      invoicePdfUrl: `${originOf(context)}/sandbox/invoices/${token}/${requestNo}.pdf`,
    }
    return {
      id,
      requestNo,
      companyName,
      taxNumber,
      email,
      status,
      amount: amountOf(invoice),
      invoiceTypeDesc: named(KIND, language),
      invoiceContent: named(CONTENT, language),
      errorMsg: status === FAILED ? named(FAILURE, language) : undefined,
      createTime: serviceTime(createTime),
      ...issued,
    }
  }

  routes.get('/invoice/titles', (context) => ok(context, invoices().titlesOf(userOf(context))))

  routes.post('/invoice/titles', async (context) => {
    const body = await bodyOf(context)
    const details = TITLE_DETAILS.map((name) => [name, body.optionalText(name, { min: 0, max: 100 }).trim()])
    const title = {
      ...Object.fromEntries(details),
      ...companyOf(body),
      titleType: body.whole('titleType'),
      isDefault: body.fields.isDefault === true,
    }
    invoices().saveTitle(userOf(context), title, body.optionalWhole('id'))
    return ok(context)
  })

  routes.delete('/invoice/titles/:id', (context) => {
    invoices().deleteTitle(userOf(context), idOf(context))
    return ok(context)
  })

  routes.put('/invoice/titles/:id/default', (context) => {
    const title = invoices().title(userOf(context), idOf(context))
    invoices().saveTitle(userOf(context), { ...title, isDefault: true }, title.id)
    return ok(context)
  })

  routes.get('/invoice/orders/invoicable', (context) => {
    const orders = invoices()
      .invoicable(userOf(context))
      .map(({ orderNo, item, fen, paidTime }) => ({
        orderNo,
        specName: named(item.names, languageOf(context)),
        payAmount: fen,
        invoicableAmount: fen,
        paySuccessTime: serviceTime(paidTime!),
      }))
    return ok(context, orders)
  })

  routes.post('/invoice/list', async (context) => {
    const body = await bodyOf(context)
    const wanted = body.optionalWhole('status')
    const all = invoices()
      .of(userOf(context))
      .map((invoice) => describeInvoice(context, invoice))
    return numberedPage(
      context,
      body,
      all.filter(({ status }) => status === (wanted ?? status)),
    )
  })

  routes.post('/invoice/apply', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const company = body.has('titleId') ? invoices().title(user, body.id('titleId')) : companyOf(body)
    const { requestNo } = invoices().apply(user, body.texts('orderIds'), company, emailOf(body))
    if (body.fields.saveTitle === true)
      invoices().saveTitle(user, { ...company, titleType: COMPANY, isDefault: false })
    return ok(context, requestNo)
  })

  routes.post('/invoice/:id/retry', (context) => {
    invoices().retry(userOf(context), idOf(context))
    return ok(context)
  })

  return routes
}

/** Where issued invoices lie. */
export function invoiceDocuments(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  routes.get('/invoices/:token/:name', (context) => {
    const invoice = sandbox.part(Invoices).byToken(context.req.param('token'))
    return invoice
      ? context.body(invoicePdf(invoice), 200, { 'content-type': 'application/pdf' })
      : context.notFound()
  })
  return routes
}
