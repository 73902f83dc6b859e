import { expect, test } from 'vitest'
import { PHONE_NUMBER, reloadedApp, signedInPhone } from '@/testing/testApp'

const EMAIL = 'lin@example.com'

async function accountOwner() {
  const user = await signedInPhone({ wechatAuthorize: async () => 'outside-account' })
  const models = await user.run()
  await Promise.all([models.library.account(), models.account.loadCapabilities()])
  return { ...user, ...models, codeAt: (to: string) => user.service.inbox(to)[0]!.code }
}

test('the fresh token of a change is kept, so that a reload stays signed in', async () => {
  const { account, library, codeAt, phone, flow, credential } = await accountOwner()
  await account.code('bindEmail', EMAIL)
  await expect(account.bindEmail(EMAIL, 'wrong')).rejects.toMatchObject({ code: 1001 })
  await account.bindEmail(EMAIL, codeAt(EMAIL))
  expect(library.user?.email).toBe(EMAIL)
  await expect(account.bindPhone('13900139000', '123456')).rejects.toThrow('不能直接替换')
  await account.code('cancelUser', PHONE_NUMBER)
  await account.unbind('EMAIL', codeAt(PHONE_NUMBER))
  expect(flow.token).not.toBe(credential.token)
  expect((await reloadedApp(phone)).models.library.user).toMatchObject({ id: credential.owner, email: null })
})

test('the pause between codes belongs to kind and target, and only a sent code starts it', async () => {
  const { account, service } = await accountOwner()
  service.fault({ method: 'POST', path: '/user/sendBindEmailCode', effect: 'never-arrives' })
  await expect(account.code('bindEmail', EMAIL)).rejects.toThrow('request:fail')
  const sending = account.code('bindEmail', EMAIL)
  await expect(account.code('set')).rejects.toThrow('BUSY')
  await sending
  await expect(account.code('bindEmail', EMAIL)).rejects.toThrow('CODE_COOLDOWN')
  await account.code('bindEmail', `other.${EMAIL}`)
  account.clear()
  expect([account.codeWait('bindEmail', EMAIL), account.capabilities.emailVerification]).toEqual([0, true])
})

test('a password is checked before it is sent, and a changed one ends the session', async () => {
  const { account, codeAt, library, flow } = await accountOwner()
  await account.code('set')
  await account.setPassword('Lantern42', 'Lantern42', codeAt(PHONE_NUMBER))
  await expect(account.changePassword('Lantern42', 'weak', 'Weak')).rejects.toThrow('PASSWORD_MISMATCH')
  await expect(account.changePassword('Lantern42', 'Lanterns', 'Lanterns')).rejects.toThrow(
    'INVALID_PASSWORD',
  )
  await expect(account.changePassword('Lantern42', 'Lantern42', 'Lantern42')).rejects.toThrow('SAME_PASSWORD')
  await expect(account.changePassword('Other123', 'Harbour77', 'Harbour77')).rejects.toThrow('当前密码不正确')
  await account.changePassword('Lantern42', 'Harbour77', 'Harbour77')
  await expect(library.account()).rejects.toMatchObject({ code: 201 })
  await flow.login(PHONE_NUMBER, 'Harbour77')
})

test('an account with WeChat alone keeps it, and is closed only after WeChat has confirmed', async () => {
  const { account, library, flow } = await accountOwner()
  await flow.logout()
  await flow.loginWechat()
  await library.account()
  await expect(account.unbind('WECHAT_OPEN', '123456')).rejects.toThrow('LAST_CREDENTIAL')
  await expect(account.cancel('', true)).rejects.toThrow('CONFIRM_REQUIRED')
  await expect(account.cancel('', true, true)).rejects.toThrow('请先用微信验证身份')
  await account.wechat('reauth')
  await account.cancel('', true, true)
  await expect(library.account()).rejects.toMatchObject({ code: 201 })
})

test('a linked WeChat account signs in to the same user', async () => {
  const { account, flow, credential } = await accountOwner()
  await account.wechat('bind')
  await flow.logout()
  await flow.loginWechat()
  expect([flow.owner, flow.firstLogin]).toEqual([credential.owner, false])
})
