/*
 * Serves sign-in by phone with a code or a password, password resets by phone or email, and
 * sign-out. Each handler reads its entries through the readers of entries.ts, which throw on bad
 * input, and only then calls the sandbox's accounts, where codes, passwords and tokens are kept. A
 * code has to be sent for an address and a purpose before a later request can use it. Both ways of
 * signing in answer with a token and a firstLogin flag.
 */
import { Hono } from 'hono'
import type { User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, languageOf, ok, type ServiceEnv } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { SEED_AGE } from '../Seed.ts'
import { codeOf, emailOf, newPasswordOf, phoneOf } from './entries.ts'

/** Calling codes that codes are sent to, besides the mainland's. */
const OPEN_CALLING_CODES = [
  '+852',
  '+853',
  '+886',
  '+1',
  '+65',
  '+60',
  '+81',
  '+82',
  '+44',
  '+61',
  '+49',
  '+33',
]

export function loginRoutes(sandbox: Sandbox) {
  const { options } = sandbox
  const routes = new Hono<ServiceEnv>()

  // Takes whatever the look-up by phone or email found, so that both resets refuse an unknown
  // account alike. The sessions are expired after the new password is set.
  function changePassword(user: User | undefined, password: string) {
    if (!user) throw new Refusal('noAccount')
    sandbox.accounts.setPassword(user, password)
    sandbox.accounts.expire(user)
  }

  routes.get('/login/capabilities', (context) =>
    ok(context, { emailVerification: true, internationalSmsCallingCodes: OPEN_CALLING_CODES }),
  )

  routes.post('/user/sendCode', async (context) => {
    const body = await bodyOf(context)
    sandbox.accounts.sendCode(phoneOf(body), body.text('codeType', { max: 40 }))
    return ok(context)
  })

  routes.post('/email/sendCode', async (context) => {
    const body = await bodyOf(context)
    sandbox.accounts.sendCode(emailOf(body), body.text('purpose', { max: 40 }))
    return ok(context)
  })

  routes.post('/login/loginByPhoneAndMsg', async (context) => {
    const body = await bodyOf(context)
    const phone = phoneOf(body)
    // The code is used before the welcome, so a refused code creates no account.
    sandbox.accounts.useCode(phone, 'login', codeOf(body))
    // With seeding on, the welcome is dated SEED_AGE before now; otherwise no date is passed.
    const { user, isNew } = sandbox.welcome(phone, options.seed ? Date.now() - SEED_AGE : undefined)
    if (isNew && options.seed) sandbox.seed(user, languageOf(context))
    // 0 stands for a new account and 1 for a known one; the WeChat login answers by the same rule.
    return ok(context, { tokenValue: sandbox.accounts.signIn(user), firstLogin: isNew ? 0 : 1 })
  })

  routes.post('/login/loginByPhoneAndPassword', async (context) => {
    const body = await bodyOf(context)
    const user = sandbox.accounts.checkPassword(phoneOf(body), body.text('password', { max: 100 }))
    // This route creates no account, so the flag is fixed at 1.
    return ok(context, { tokenValue: sandbox.accounts.signIn(user), firstLogin: 1 })
  })

  routes.post('/login/forgetPassword', async (context) => {
    const body = await bodyOf(context)
    // The new password is checked before the code is used: after a refusal for weakness, the same
    // code hasn't been spent by this request.
    const [phone, password] = [phoneOf(body), newPasswordOf(body)]
    sandbox.accounts.useCode(phone, 'forget', codeOf(body))
    changePassword(sandbox.accounts.byPhone(phone), password)
    return ok(context)
  })

  routes.post('/login/forgetPasswordByEmail', async (context) => {
    const body = await bodyOf(context)
    const [email, password] = [emailOf(body), newPasswordOf(body)]
    // Resets by email name their purpose differently from resets by phone, which use 'forget'.
    sandbox.accounts.useCode(email, 'FORGET_PASSWORD', codeOf(body))
    changePassword(sandbox.accounts.byEmail(email), password)
    return ok(context)
  })

  routes.get('/login/logout', (context) => {
    sandbox.accounts.signOut(context.get('token'))
    return ok(context)
  })

  return routes
}
