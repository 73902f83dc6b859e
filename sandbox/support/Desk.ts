import type { SupportMessage, SupportSession } from '../../src/services/agent/supportRecords.ts'
import { serviceTime } from '../clock.ts'
import type { StoredFile, User } from '../records.ts'
import { Refusal, type ServiceLanguage } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'

export interface Chat {
  session: SupportSession
  /** "user" and an id, or "guest" and the device's id: a guest never gets what a user wrote on the same device. */
  holder: string
  messages: (SupportMessage & { image?: StoredFile })[]
  /** What the desk will do, and when by the task clock. */
  coming: { at: number; act: () => void }[]
}

const ANSWER_MS = 3000
const WORDS = {
  zh: { hello: '你好，我是客服小文。请问遇到了什么问题？', noted: '收到，我帮你看一下，请稍等。' },
  en: {
    hello: 'Hi, this is Wen from support. What can I help you with?',
    noted: 'Got it. Let me look into that for you.',
  },
}

const holderOf = (user: User | undefined, guestId: string) => (user ? `user ${user.id}` : `guest ${guestId}`)

/** The support desk. Its one person is scripted; "[close]" in a message makes her end the session. */
export class Desk {
  readonly #chats = new Map<number, Chat>()

  constructor(private readonly sandbox: Sandbox) {}

  current(user: User | undefined, guestId: string) {
    const holder = holderOf(user, guestId)
    const open = [...this.#chats.values()].find(
      (chat) => chat.holder === holder && chat.session.status === 'open',
    )
    const chat = open ?? {
      session: { id: this.sandbox.nextId(), status: 'open' },
      holder,
      messages: [],
      coming: [],
    }
    this.#chats.set(chat.session.id, chat)
    return chat
  }

  get(user: User | undefined, guestId: string, id: number) {
    const chat = this.#chats.get(id)
    if (chat?.holder !== holderOf(user, guestId)) throw new Refusal('notFound')
    this.catchUp(chat)
    return chat
  }

  catchUp({ coming }: Chat) {
    while (coming[0] && coming[0].at <= this.sandbox.clock.now()) coming.shift()!.act()
  }

  add(chat: Chat, senderType: string, content: string, more: Partial<Chat['messages'][number]> = {}) {
    const message = {
      id: this.sandbox.nextId(),
      sessionId: chat.session.id,
      senderType,
      content,
      createTime: serviceTime(Date.now()),
      ...more,
    }
    chat.messages.push(message)
    return message
  }

  /** What the person at the phone says. */
  hear(chat: Chat, content: string, more?: Partial<Chat['messages'][number]>) {
    if (chat.session.status === 'closed') throw new Refusal([19001, '本次会话已结束', 'This chat has ended.'])
    return this.add(chat, chat.holder.startsWith('user') ? 'user' : 'guest', content, more)
  }

  answerLater(chat: Chat, content: string, language: ServiceLanguage) {
    if (content.includes('[close]'))
      this.#later(chat, () => (chat.session = { ...chat.session, status: 'closed' }))
    else if (chat.session.humanRequestedAt)
      this.#later(chat, () => this.add(chat, 'agent', WORDS[language].noted))
  }

  callHuman(chat: Chat, language: ServiceLanguage) {
    if (chat.session.humanRequestedAt) return undefined
    chat.session = { ...chat.session, humanRequestedAt: serviceTime(Date.now()) }
    this.#later(chat, () => {
      this.add(chat, 'system', '', { senderId: 'system:agent-joined' })
      this.add(chat, 'agent', WORDS[language].hello)
    })
    return this.add(chat, 'system', '', { senderId: 'system:human-requested' })
  }

  #later(chat: Chat, act: () => void) {
    chat.coming.push({ at: this.sandbox.clock.now() + ANSWER_MS, act })
  }
}
