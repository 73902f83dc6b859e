import { Hono } from 'hono'
import { serviceTime } from '../clock.ts'
import { eventStream, watching, type ServiceEvent } from '../eventStream.ts'
import { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, languageOf, ok, type ServiceContext, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { addRow, Conversations, type Conversation } from './Conversations.ts'
import { confirmPlan, confirmTask, rerunStep } from './launches.ts'
import { Turn } from './Turn.ts'
import { WORDS } from './words.ts'

const TOKEN_MS = 25
const TITLE_LENGTH = 48
const LAUNCHES = { confirm: confirmTask, 'confirm-plan': confirmPlan, 'rerun-step': rerunStep }

const describe = ({ id, title, updatedAt }: Conversation) => ({
  conversationId: id,
  title,
  updatedAt: serviceTime(updatedAt),
})

export function agentRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>().basePath('/agent/conversations')
  const all = () => sandbox.part(Conversations)
  const conversationOf = (context: ServiceContext) => all().get(userOf(context), context.req.param('id')!)

  /** The whole turn is settled at once, whoever listens; only its telling takes time. */
  async function turn(
    context: ServiceContext,
    act: (conversation: Conversation, body: Input) => ServiceEvent[],
  ) {
    const conversation = conversationOf(context)
    const body = await bodyOf(context)
    try {
      const events = act(conversation, body)
      const { conversationSubtotal, balanceCredits: balanceAfter } = all().usage(conversation)
      return eventStream(paced([...events, ['done', { conversationSubtotal, balanceAfter }]]))
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      return eventStream(
        paced([['error', { code: error.code, message: error.messageIn(languageOf(context)) }]]),
      )
    }
  }

  async function* paced(events: ServiceEvent[]) {
    for (const event of events) {
      yield [event]
      await sandbox.clock.wait(TOKEN_MS)
    }
  }

  routes.get('/', (context) => {
    const archived = context.req.query('archived') === 'true'
    const own = all()
      .of(userOf(context))
      .filter((conversation) => conversation.archived === archived)
    return ok(context, own.map(describe))
  })

  routes.post('/', (context) => ok(context, describe(all().create(userOf(context)))))

  routes.patch('/:id', async (context) => {
    conversationOf(context).title = (await bodyOf(context)).text('title', { max: 60 })
    return ok(context)
  })

  for (const action of ['archive', 'unarchive']) {
    routes.post(`/:id/${action}`, (context) => {
      conversationOf(context).archived = action === 'archive'
      return ok(context)
    })
  }

  routes.get('/:id/messages', (context) => ok(context, conversationOf(context).rows))

  routes.get('/:id/usage', (context) => ok(context, all().usage(conversationOf(context))))

  routes.post('/:id/messages', (context) =>
    turn(context, (conversation, body) => {
      const content = body.text('message', { min: 0, max: 8000 })
      const assets = body.ids('assetIds', 10).map((id) => sandbox.library.asset(conversation.user, id))
      const attachments = assets.map(({ id, name }) => ({ assetId: id, name }))
      addRow(conversation, { role: 'user', content, toolArgs: JSON.stringify({ attachments }) })
      conversation.title ||= titleOf(content) || (assets[0]?.name ?? '')
      conversation.updatedAt = Date.now()
      conversation.language = languageOf(context)
      return new Turn(sandbox, conversation, content, assets).answer()
    }),
  )

  for (const [path, launch] of Object.entries(LAUNCHES)) {
    routes.post(`/:id/${path}`, (context) =>
      turn(context, (conversation, body) => [launch(sandbox, conversation, body)]),
    )
  }

  routes.get('/:id/events', (context) => {
    const conversation = conversationOf(context)
    let told = conversation.news.length
    const news = () => {
      if (!sandbox.accounts.byToken(context.get('token'))) return undefined
      sandbox.settle()
      all().report(conversation)
      const events = conversation.news.slice(told)
      told += events.length
      return events
    }
    return eventStream(watching(['connected', {}], news))
  })

  return routes
}

/** The first clause of a message, cut at a word. */
function titleOf(content: string) {
  const [clause = ''] = content.split(/[，。：！？,.:!?\n]/)
  return clause.length > TITLE_LENGTH ? clause.slice(0, TITLE_LENGTH).replace(/\s+\S*$/, '') : clause
}

/** Gives a user a long conversation and names its next reply, for trying long chats. */
export function agentControls(sandbox: Sandbox) {
  return new Hono<ServiceEnv>().post('/conversation', async (context) => {
    const input = new Input(await context.req.json())
    const conversation = sandbox.part(Conversations).create(sandbox.welcome(input.text('phone')).user)
    conversation.title = WORDS.planTitle[0]
    conversation.scripted = input.optionalText('reply', { max: 100_000 })
    for (let index = 0; index < input.whole('messages', { max: 5000 }); index++) {
      addRow(
        conversation,
        index % 2 ? { role: 'assistant', content: WORDS.help[0] } : { role: 'user', content: WORDS.pitch[0] },
      )
    }
    return context.json({ ok: true })
  })
}
