import { Hono } from 'hono'
import { isPasswordOf } from '../Accounts.ts'
import type { Input } from '../Input.ts'
import type { User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import { bodyOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { codeOf, emailOf, newPasswordOf, phoneOf } from '../signIn/entries.ts'

const REAUTH_LIFE = 10 * 60_000

const NO_CONTACT: Reason = [11201, '请先绑定手机号或邮箱', 'Link a phone number or an email address first.']
const PHONE_TAKEN: Reason = [
  11202,
  '这个手机号已绑定其他账号',
  'This phone number belongs to another account.',
]
const EMAIL_TAKEN: Reason = [
  11203,
  '这个邮箱已绑定其他账号',
  'This email address belongs to another account.',
]
const LAST_WAY: Reason = [11204, '这是仅剩的登录方式，不能解绑', 'This is your only way to sign in.']
const HAS_PASSWORD: Reason = [11205, '这个账号已经设置过密码', 'This account already has a password.']
const WRONG_PASSWORD: Reason = [11206, '当前密码不正确', 'Your current password isn’t right.']
const NOT_CONFIRMED: Reason = [11207, '请先用微信验证身份', 'Verify with WeChat first.']
const LINKED: Reason = [
  11208,
  '已经绑定过了，不能直接替换',
  'One is already linked, and can’t simply be replaced.',
]

function contactOf({ phone, email }: User) {
  if (!phone && !email) throw new Refusal(NO_CONTACT)
  return phone || email
}

export function securityRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  function post(path: string, act: (user: User, body: Input) => object | void) {
    routes.post(path, async (context) => ok(context, act(userOf(context), await bodyOf(context))))
  }

  /** A change of the ways to sign in ends every session and answers with a fresh one. */
  function postRenewing(path: string, change: (user: User, body: Input) => void) {
    post(path, (user, body) => {
      change(user, body)
      return { tokenValue: sandbox.accounts.renew(user) }
    })
  }

  function useProof(user: User, body: Input) {
    sandbox.accounts.useCode(contactOf(user), user.phone ? 'cancelUser' : 'cancelEmail', codeOf(body))
  }

  post('/login/sendSetPasswordCode', (user) => sandbox.accounts.sendCode(contactOf(user), 'setPassword'))
  post('/user/sendBindEmailCode', (_user, body) => sandbox.accounts.sendCode(emailOf(body), 'bindEmail'))
  post('/user/sendCancelAccountEmailCode', ({ email }) => {
    if (!email) throw new Refusal(NO_CONTACT)
    sandbox.accounts.sendCode(email, 'cancelEmail')
  })

  postRenewing('/user/bindPhone', (user, body) => {
    if (user.phone) throw new Refusal(LINKED)
    const phone = phoneOf(body)
    sandbox.accounts.useCode(phone, 'bindPhone', codeOf(body))
    if (sandbox.accounts.byPhone(phone)) throw new Refusal(PHONE_TAKEN)
    user.phone = phone
  })

  postRenewing('/user/bindEmail', (user, body) => {
    if (user.email) throw new Refusal(LINKED)
    const email = emailOf(body)
    sandbox.accounts.useCode(email, 'bindEmail', codeOf(body))
    if (sandbox.accounts.byEmail(email)) throw new Refusal(EMAIL_TAKEN)
    user.email = email
  })

  postRenewing('/user/unbindIdentity', (user, body) => {
    const isEmail = body.text('provider', { pattern: /^(EMAIL|WECHAT_OPEN)$/ }) === 'EMAIL'
    if (!user.phone && !(isEmail ? user.wechatId : user.email)) throw new Refusal(LAST_WAY)
    useProof(user, body)
    if (isEmail) user.email = ''
    else user.wechatId = undefined
  })

  postRenewing('/login/setPassword', (user, body) => {
    if (user.password) throw new Refusal(HAS_PASSWORD)
    const password = newPasswordOf(body)
    sandbox.accounts.useCode(contactOf(user), 'setPassword', codeOf(body))
    sandbox.accounts.setPassword(user, password)
  })

  post('/login/updatePassword', (user, body) => {
    const password = newPasswordOf(body)
    if (!isPasswordOf(user, body.text('passwordOld', { max: 100 }))) throw new Refusal(WRONG_PASSWORD)
    sandbox.accounts.setPassword(user, password)
    sandbox.accounts.expire(user)
  })

  post('/user/cancel', (user, body) => {
    if (user.phone || !user.wechatId) useProof(user, body)
    else if (Date.now() - (user.reauthTime ?? 0) > REAUTH_LIFE) throw new Refusal(NOT_CONFIRMED)
    sandbox.accounts.delete(user)
  })

  return routes
}
