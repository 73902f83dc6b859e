/*
 * Lets a user list, create and revoke keys, and read the rate limits and the log of calls. The
 * routes share one record per user, which is made when it is first asked for and then changed in
 * place.
 */
import { randomBytes } from 'node:crypto'
import { Hono } from 'hono'
import { serviceTime } from '../clock.ts'
import type { User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import { ok, pageOf, queryOf, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'

const MOST_KEYS = 5
const TOO_MANY: Reason = [
  18001,
  '最多只能有 {count} 个密钥，请先停用一个',
  'You can have {count} keys at most. Revoke one first.',
]

const RATE_LIMITS = [
  { specCode: 'TRIAL', specLevel: 0, name: '试用版', tpm: 10, qps: 1 },
  { specCode: 'BASE', specLevel: 10, name: '基础版', tpm: 60, qps: 2 },
  { specCode: 'SENIOR', specLevel: 100, name: '高级版', tpm: 200, qps: 5 },
  { specCode: 'PRO', specLevel: 1000, name: '专业版', tpm: 600, qps: 20 },
]

/** Each user's keys to the open API and the calls made with them, newest first. The API itself is not served here. */
export class OpenApi {
  readonly #users = new Map<
    number,
    { keys: { id: string; appKey: string; createTime: string }[]; calls: object[] }
  >()

  constructor(private readonly sandbox: Sandbox) {}

  of(user: User) {
    // The new record is stored before it is returned; otherwise a first key would be added to an
    // object nobody keeps.
    if (!this.#users.has(user.id)) this.#users.set(user.id, { keys: [], calls: [] })
    return this.#users.get(user.id)!
  }

  addKey(user: User, time = Date.now()) {
    const { keys } = this.of(user)
    // Counts the keys held now, so revoking one makes room: with five, the sixth is refused.
    if (keys.length >= MOST_KEYS) throw new Refusal(TOO_MANY, { count: MOST_KEYS })
    // 24 random bytes make 48 hex digits, 51 characters with the prefix.
    const appKey = `wb-${randomBytes(24).toString('hex')}`
    // Put in front, which keeps the list newest first without sorting.
    keys.unshift({ id: String(this.sandbox.nextId()), appKey, createTime: serviceTime(time) })
    return appKey
  }
}

export function developerRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  // Looked up on each request, not while the routes are being built.
  const openApi = () => sandbox.part(OpenApi)

  routes.get('/user/getRateLimits', (context) => ok(context, RATE_LIMITS))
  routes.get('/user/openapi/getApiKeys', (context) => ok(context, openApi().of(userOf(context)).keys))
  routes.post('/user/openapi/applyApiKey', (context) =>
    ok(context, { appKey: openApi().addKey(userOf(context)) }),
  )

  routes.post('/user/openapi/revokeApiKey', (context) => {
    const own = openApi().of(userOf(context))
    // Puts a new list on the record, so code that adds keys has to read `keys` from the record
    // each time, as `addKey` does. An unknown id removes nothing and still gets a normal reply.
    own.keys = own.keys.filter(({ id }) => id !== queryOf(context).text('id'))
    return ok(context)
  })

  routes.get('/user/openapi/call-logs', (context) => {
    const { records, total, current, size } = pageOf(
      queryOf(context),
      openApi().of(userOf(context)).calls,
      (call) => call,
    )
    // With 45 calls and 20 a page, page 2 has more (40 < 45) and page 3 has not (60).
    return ok(context, { records, hasMore: current * size < total })
  })

  return routes
}
