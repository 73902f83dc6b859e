import { Hono } from 'hono'
import { encode } from 'uqr'
import { eventStream, watching, type ServiceEvent } from '../eventStream.ts'
import { MEGABYTE } from '../Files.ts'
import { Input } from '../Input.ts'
import { encodePng } from '../media/picture.ts'
import { Refusal, type Reason } from '../refusals.ts'
import {
  bodyOf,
  idOf,
  languageOf,
  ok,
  originOf,
  queryOf,
  type ServiceContext,
  type ServiceEnv,
} from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Desk, type Chat } from './Desk.ts'
import { FAQS } from './faqs.ts'

const SESSION = '/customer-service/session/:id'
const IMAGE = { megabytes: 5, name: /\.(jpe?g|png|webp|gif)$/i }
const NO_EMAIL: Reason = [19002, '请输入正确的邮箱地址', 'Enter a valid email address.']

const guestOf = (fields: Input) => fields.text('guestId', { pattern: /^[\w-]{20,128}$/ })

export function supportRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  const desk = () => sandbox.part(Desk)
  const chatOf = (context: ServiceContext, fields: Input) =>
    desk().get(context.get('user'), guestOf(fields), idOf(context))
  const describe = (context: ServiceContext, { image, ...message }: Chat['messages'][number]) => ({
    ...message,
    imageUrl: image && sandbox.files.address(image, originOf(context)),
  })

  routes.post('/customer-service/session/current', async (context) =>
    ok(context, desk().current(context.get('user'), guestOf(await bodyOf(context))).session),
  )

  routes.get('/customer-service/faqs', (context) => ok(context, FAQS))

  routes.get(`${SESSION}/messages`, (context) =>
    ok(
      context,
      chatOf(context, queryOf(context)).messages.map((message) => describe(context, message)),
    ),
  )

  routes.get(`${SESSION}/events`, (context) => {
    const chat = chatOf(context, queryOf(context))
    let told = { session: chat.session, messages: chat.messages.length }
    const news = () => {
      if (told.session.status === 'closed') return undefined
      desk().catchUp(chat)
      const events = chat.messages
        .slice(told.messages)
        .map((message): ServiceEvent => ['MESSAGE', { message: describe(context, message) }])
      if (chat.session !== told.session) events.push(['SESSION', { session: chat.session }])
      told = { session: chat.session, messages: chat.messages.length }
      return events
    }
    return eventStream(watching(['CONNECTED', { session: chat.session }], news))
  })

  routes.post(`${SESSION}/messages`, async (context) => {
    const body = await bodyOf(context)
    const chat = chatOf(context, body)
    const message = desk().hear(chat, body.text('content', { max: 4000 }))
    desk().answerLater(chat, message.content, languageOf(context))
    return ok(context, { message })
  })

  routes.post(`${SESSION}/faqs/:faqId`, async (context) => {
    const chat = chatOf(context, await bodyOf(context))
    const faq = FAQS.find(({ id }) => id === idOf(context, 'faqId'))
    if (!faq) throw new Refusal('notFound')
    const message = desk().hear(chat, (languageOf(context) === 'en' && faq.questionEn) || faq.question)
    return ok(context, {
      message,
      autoReplyMessage: desk().add(chat, 'system', faq.answer, { senderId: `faq:${faq.id}` }),
    })
  })

  routes.post(`${SESSION}/request-human`, async (context) => {
    const chat = chatOf(context, await bodyOf(context))
    const message = desk().callHuman(chat, languageOf(context))
    return ok(context, { session: chat.session, message })
  })

  routes.post(`${SESSION}/read`, async (context) => {
    chatOf(context, await bodyOf(context))
    return ok(context)
  })

  routes.post(`${SESSION}/contact`, async (context) => {
    const body = await bodyOf(context)
    const chat = chatOf(context, body)
    const contactEmail = body.optionalText('email')?.trim()
    if (contactEmail && !/^[^\s@]+@[^\s@]+$/.test(contactEmail)) throw new Refusal(NO_EMAIL)
    chat.session = { ...chat.session, contactEmail, contactPhone: body.optionalText('phone', { max: 32 }) }
    return ok(context, chat.session)
  })

  routes.post(`${SESSION}/images`, async (context) => {
    const form = await context.req.parseBody()
    const chat = chatOf(context, new Input(form))
    const { file } = form
    const ending = file instanceof File && IMAGE.name.exec(file.name)?.[0].toLowerCase()
    if (!ending) throw new Refusal('format')
    if (file.size > IMAGE.megabytes * MEGABYTE) throw new Refusal('fileTooLarge', { size: IMAGE.megabytes })
    const bytes = Buffer.from(await file.arrayBuffer())
    const image = sandbox.files.common(`support-${sandbox.nextId()}${ending}`, () => bytes)
    return ok(context, describe(context, desk().hear(chat, '', { messageType: 'image', image })))
  })

  routes.get('/join/group/get/qr/code/url', (context) => {
    const picture = sandbox.files.common('user-group.png', () => codePicture('Wembix user group'))
    return ok(context, sandbox.files.address(picture, originOf(context)))
  })

  return routes
}

/** A QR code of one pixel a module. */
function codePicture(text: string) {
  const { data, size } = encode(text, { border: 2 })
  const rows = data.flatMap((row) => [0, ...row.flatMap((dark) => Array<number>(3).fill(dark ? 0 : 255))])
  return encodePng(Buffer.from(rows), size, size)
}
