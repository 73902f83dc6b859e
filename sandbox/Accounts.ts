import { randomBytes, randomInt, scryptSync, timingSafeEqual } from 'node:crypto'
import { serviceTime, type TaskClock } from './clock.ts'
import type { User } from './records.ts'
import { Refusal } from './refusals.ts'

const CODE_LIFE = 5 * 60_000
const SEND_PAUSE = 60_000
const MAX_TRIES = 5
const TRIES_PAUSE = 10 * 60_000

interface Message {
  to: string
  type: string
  code: string
  time: string
}

interface PendingCode {
  code: string
  expires: number
  tries: number
  sentAt: number
}

/** Who has an account, who is signed in, and the codes that prove it. */
export class Accounts {
  readonly users = new Map<number, User>()
  readonly inbox: Message[] = []
  #tokens = new Map<string, number>()
  #codes = new Map<string, PendingCode>()
  #wrongPasswords = new Map<string, { count: number; until: number }>()

  constructor(
    private readonly clock: TaskClock,
    private readonly print: (line: string) => void,
  ) {}

  byPhone(phone: string) {
    return [...this.users.values()].find((user) => user.phone === phone)
  }

  byEmail(email: string) {
    return [...this.users.values()].find((user) => user.email === email)
  }

  byWechat(wechatId: string) {
    return [...this.users.values()].find((user) => user.wechatId === wechatId)
  }

  byToken(token: string) {
    return this.users.get(this.#tokens.get(token) ?? 0)
  }

  create(phone: string) {
    const user: User = {
      // Never that of an earlier run, whose users may have left records on the phone.
      id: randomInt(1e8, 1e9),
      name: `Wembix ${phone.slice(-4)}`,
      phone,
      email: '',
      password: '',
      createTime: Date.now(),
      eraseDay: '',
      eraseUses: 0,
    }
    this.users.set(user.id, user)
    return user
  }

  /** A new random token for the user. */
  signIn(user: User) {
    const token = randomBytes(32).toString('base64url')
    this.#tokens.set(token, user.id)
    return token
  }

  signOut(token: string) {
    this.#tokens.delete(token)
  }

  /** Ends every session of the user. */
  expire(user: User) {
    for (const [token, id] of this.#tokens) if (id === user.id) this.#tokens.delete(token)
  }

  /** Ends every session of the user, and begins a new one. */
  renew(user: User) {
    this.expire(user)
    return this.signIn(user)
  }

  delete(user: User) {
    this.expire(user)
    this.users.delete(user.id)
  }

  /** Sends six random digits; the same address waits a minute between two sends. */
  sendCode(to: string, type: string) {
    const key = `${type} ${to}`
    const wait = (this.#codes.get(key)?.sentAt ?? -SEND_PAUSE) + SEND_PAUSE - this.clock.now()
    if (wait > 0) throw new Refusal('codeTooSoon', { seconds: Math.ceil(wait / 1000) })
    const code = String(randomInt(1_000_000)).padStart(6, '0')
    this.#codes.set(key, { code, expires: Date.now() + CODE_LIFE, tries: 0, sentAt: this.clock.now() })
    this.inbox.unshift({ to, type, code, time: serviceTime(Date.now()) })
    this.print(`Code for ${to} (${type}): ${code}`)
  }

  /** Takes a code that fits; it works once. */
  useCode(to: string, type: string, code: string) {
    const pending = this.#codes.get(`${type} ${to}`)
    if (!pending || pending.expires < Date.now()) throw new Refusal('wrongCode')
    if (pending.tries++ >= MAX_TRIES) throw new Refusal('tooManyTries')
    if (pending.code !== code) throw new Refusal('wrongCode')
    pending.expires = 0
  }

  setPassword(user: User, password: string) {
    const salt = randomBytes(16)
    user.password = `${salt.toString('hex')}:${scryptSync(password, salt, 32).toString('hex')}`
    this.#wrongPasswords.delete(user.phone)
  }

  checkPassword(phone: string, password: string) {
    const wrong = this.#wrongPasswords.get(phone)
    if (wrong && wrong.count >= MAX_TRIES && wrong.until > Date.now()) throw new Refusal('tooManyTries')
    const user = this.byPhone(phone)
    if (user && !user.password) throw new Refusal('noPassword')
    if (isPasswordOf(user, password) && user) {
      this.#wrongPasswords.delete(phone)
      return user
    }
    const count = wrong && wrong.until > Date.now() ? wrong.count + 1 : 1
    this.#wrongPasswords.set(phone, { count, until: Date.now() + TRIES_PAUSE })
    throw new Refusal('wrongPassword')
  }
}

export function isPasswordOf(user: User | undefined, password: string) {
  const [salt = '', hash = ''] = user?.password.split(':') ?? []
  const given = scryptSync(password, Buffer.from(salt, 'hex'), 32)
  return hash !== '' && timingSafeEqual(given, Buffer.from(hash, 'hex'))
}
