/*
 * Runs WeChat sign-in, linking and renewed confirmation as exchanges of two steps. A start route
 * hands out a random state and remembers, in a map held in memory, the caller's token and the
 * function that will finish the exchange. The finish route takes the state back, compares the
 * tokens and calls that function with the code, which serves directly as the WeChat id. Start
 * therefore has to come before finish, in the same run of the service.
 */
import { randomUUID } from 'node:crypto'
import { Hono } from 'hono'
import { Refusal, type Reason } from '../refusals.ts'
import { bodyOf, languageOf, ok, type ServiceContext, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { SEED_AGE } from '../Seed.ts'

const STALE: Reason = [11101, '授权已过期，请重试', 'The authorization has expired. Try again.']
const TAKEN: Reason = [11102, '这个微信已绑定其他账号', 'This WeChat account is linked to another account.']
const NOT_OWN: Reason = [11103, '这不是账号绑定的微信', 'This isn’t the WeChat account that you linked.']

/** The code of the stand-in for WeChat names one outside account. */
export function wechatRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  /** The exchanges that were started, by their `state`. */
  const started = new Map<string, { token: string; finish: typeof bind }>()

  function login(context: ServiceContext, wechatId: string) {
    const known = sandbox.accounts.byWechat(wechatId)
    const tokenValue = sandbox.accounts.signIn(known ?? welcome(context, wechatId))
    return { purpose: 'LOGIN', newAccount: !known, token: { tokenValue, firstLogin: known ? 1 : 0 } }
  }

  function welcome(context: ServiceContext, wechatId: string) {
    const { seed } = sandbox.options
    // The name ends in the last four characters of the id: "abc98765" becomes "Wembix 8765".
    const user = Object.assign(sandbox.accounts.create(''), {
      wechatId,
      name: `Wembix ${wechatId.slice(-4)}`,
    })
    // Dated SEED_AGE back when the account is about to be seeded, otherwise now.
    sandbox.credits.welcome(user, Date.now() - (seed ? SEED_AGE : 0))
    if (seed) sandbox.seed(user, languageOf(context))
    return user
  }

  function bind(context: ServiceContext, wechatId: string) {
    const user = userOf(context)
    // An id that nobody has linked falls back to the user and passes, as does the user's own id
    // sent again. Only an id held by another account is refused.
    if ((sandbox.accounts.byWechat(wechatId) ?? user) !== user) throw new Refusal(TAKEN)
    user.wechatId = wechatId
    return { purpose: 'BIND_CURRENT_ACCOUNT' }
  }

  routes.get('/wechat/app/capabilities', (context) => ok(context, true))

  // The key becomes part of the path, and the function is stored with the state. Finish thus needs
  // no purpose from the client, which can't start one exchange and end another.
  for (const [purpose, finish] of Object.entries({ login, bind, reauth })) {
    routes.post(`/wechat/app/${purpose}/start`, (context) => {
      const state = randomUUID()
      started.set(state, { token: context.get('token'), finish })
      return ok(context, { state })
    })
  }

  routes.post('/wechat/app/finish', async (context) => {
    const body = await bodyOf(context)
    const exchange = started.get(body.text('state'))
    // Removed before the check, so a state serves for one attempt, even a refused one.
    started.delete(body.text('state'))
    if (exchange?.token !== context.get('token')) throw new Refusal(STALE)
    return ok(context, exchange.finish(context, body.text('code')))
  })

  return routes
}

/**
 * Needs nothing from the sandbox and so stands outside wechatRoutes. A mismatch throws before
 * reauthTime is touched, so the earlier time stays.
 */
function reauth(context: ServiceContext, wechatId: string) {
  const user = userOf(context)
  if (user.wechatId !== wechatId) throw new Refusal(NOT_OWN)
  user.reauthTime = Date.now()
  return { purpose: 'ACCOUNT_CANCEL_REAUTH' }
}
