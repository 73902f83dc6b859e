/*
 * Drives an AuthForm through a SessionFlow against a local service, changing its fields as a user
 * would and reading its state back. Codes are taken from the service's inbox after they were asked
 * for, so the tests follow the form's own order: address and consent first, then the code, then
 * the login or reset. Two tables pin down how numbers and passwords are judged; the other tests
 * cover countdowns, late replies, hints and resets.
 */
import { expect, test } from 'vitest'
import { createService } from '@/testing/localService'
import { testPlatform } from '@/testing/testPlatform'
import { AuthForm } from './AuthForm'
import { isStrongPassword } from './entryRules'
import { missingEntry } from './missingEntry'
import { SessionFlow } from './SessionFlow'

const PHONE = '13800138000'

/** A new form on a phone of its own, with a clock that the test sets. */
function openForm() {
  const service = createService()
  const flow = new SessionFlow(testPlatform(service))
  const clock = { now: 0 }
  // Only the form reads this clock, so moving it shortens the countdown and leaves the service
  // alone.
  const form = new AuthForm(flow, () => clock.now)
  form.changePhone(PHONE)
  form.agreed = true
  const newestCode = (to = PHONE) => service.inbox(to)[0]!.code
  return { service, flow, clock, form, newestCode }
}

// A calling code that was typed beats the chosen region, and "+86" before a whole mainland number
// falls away. With ten digits after it the prefix stays and the number is invalid. Hyphens are
// dropped for "+852" but kept for a bare entry in "+86", which makes that one invalid. An entry
// without digits gives '' and not a lone "+852".
test.each([
  ['+86', '138 0013 8000', PHONE, true],
  ['+86', '86\u200B13800138000', PHONE, true],
  ['+852', '＋86 １３８００１３８０００', PHONE, true],
  ['+86', '138-0013-8000', '138-0013-8000', false],
  ['+86', '15400138000', '15400138000', false],
  ['+86', '+86 1380013800', '+861380013800', false],
  ['+852', '9123-4567', '+85291234567', true],
  ['+86', '+1 (415) 555-0100', '+14155550100', true],
  ['+852', '-', '', false],
])('in region %s the entry "%s" is the number "%s"', (region, entry, number, valid) => {
  const { form } = openForm()
  form.changeRegion(region)
  form.changePhone(entry)
  expect([form.normalizedPhone, form.validPhone]).toEqual([number, valid])
})

// Seven characters are too few and eight can do; eighteen pass and twenty-one don't. Lowercase
// letters and a digit need a capital or a "!" besides, while an underscore spoils an entry that
// would otherwise pass.
test.each([
  ['abcdefg1', false],
  ['abcdeF1', false],
  ['abcdefG1', true],
  ['abcdef1!', true],
  ['abcdefG_1', false],
  ['abcdefghijklmnoP18', true],
  ['abcdefghijklmnoP!', false],
  ['abcdefghijklmnopqrS12', false],
])('the password %s is strong: %s', (password, strong) => expect(isStrongPassword(password)).toBe(strong))

test('codes are sent only where the service sends them', async () => {
  const { form } = openForm()
  const openFor = (region: string, entry: string) => {
    form.changeRegion(region)
    form.changePhone(entry)
    return form.smsOpen
  }
  // The list of open calling codes is empty until the capabilities have arrived, so "+852" starts
  // out closed.
  expect(openFor('+852', '91234567')).toBe(false)
  await form.capabilities()
  expect(openFor('+852', '91234567')).toBe(true)
  expect(openFor('+20', '1001234567')).toBe(false)
  // The code in the entry decides here, not the region: "+86" is open within "+20", and "+20" is
  // closed within "+86".
  expect(openFor('+20', '+86 13800138000')).toBe(true)
  expect(openFor('+86', '+20 1001234567')).toBe(false)
})

test('the countdown belongs to the address that the code was sent to', async () => {
  const { form, clock, service } = openForm()
  await form.sendCode()
  expect(form.remaining()).toBe(60)
  form.changePhone('13900138000')
  expect(form.remaining()).toBe(0)
  // The prefix is stripped, so this is the first address again and its deadline still counts.
  form.changePhone(`+86 ${PHONE}`)
  // 60,000 - 59,001 leaves 999 ms, which rounds up to 1 second; the request below is therefore not
  // sent and the inbox keeps one message.
  clock.now = 59_001
  expect(form.remaining()).toBe(1)
  await form.sendCode()
  expect(service.inbox()).toHaveLength(1)
})

test('a failed code request is told only at the address it was for, and frees the button', async () => {
  const { form, service } = openForm()
  service.fault({
    method: 'POST',
    path: '/user/sendCode',
    effect: 'refuse',
    code: 9,
    message: 'No',
    times: 2,
  })
  await form.sendCode()
  expect([form.error, form.sending, form.remaining()]).toEqual(['No', false, 0])
  const sending = form.sendCode()
  // The number changes while the request is under way. Its failure no longer belongs to what is
  // shown, but the turn is still the current one and has to free the button.
  form.changePhone('13900138000')
  await sending
  expect([form.error, form.sending]).toEqual(['', false])
})

test('nothing of the last user reaches the form after it was cleared', async () => {
  const { form } = openForm()
  const sending = form.sendCode()
  form.clear()
  // The same number is typed again on purpose: a deadline set by the late reply would show up
  // under it.
  form.changePhone(PHONE)
  await sending
  expect([form.remaining(), form.agreed, form.error]).toEqual([0, false, ''])
})

test('only the first missing thing is named, until the code signs in', async () => {
  const { form, flow, newestCode } = openForm()
  form.agreed = false
  form.changePhone('')
  expect(missingEntry(form)).toBe('authPhoneRequired')
  // A blank counts as something typed, so the hint changes from required to invalid.
  form.changePhone(' ')
  expect(missingEntry(form)).toBe('authPhoneInvalid')
  form.changePhone(PHONE)
  expect(missingEntry(form)).toBe('authCodeRequired')
  form.secret = '000000'
  expect(missingEntry(form)).toBe('authAgreementRequired')
  // Consent has to come before the request, because sendCode returns without a word when it is
  // missing.
  form.agreed = true
  await form.sendCode()
  // Picks a code that is sure to differ from the one just sent.
  form.secret = newestCode() === '000000' ? '000001' : '000000'
  expect(await form.login()).toBe(false)
  expect([form.secret, form.error]).toEqual(['', '验证码不正确或已过期'])
  form.secret = newestCode()
  expect(await form.login()).toBe(true)
  expect(flow.owner).toBeGreaterThan(0)
})

test('an account without a password is led to the code, and a reset gives it one', async () => {
  const { form, flow, service, newestCode } = openForm()
  service.signIn(PHONE)
  // The mode is changed before the password is typed, since changing it empties the secret.
  form.changeMode('password')
  form.secret = 'Secret123'
  expect(await form.login()).toBe(false)
  expect(form.mode).toBe('sms')

  form.changeMode('forgot')
  await form.sendCode()
  form.secret = newestCode()
  expect(missingEntry(form)).toBe('passwordRule')
  form.newPassword = 'Secret_123'
  expect(missingEntry(form)).toBe('passwordUnderscore')
  form.newPassword = 'Secret123'
  expect(missingEntry(form)).toBe('passwordMismatch')
  form.confirmation = 'Secret123'
  // A reset gives false even when it succeeds; `completed` and the new mode tell the outcome.
  expect(await form.login()).toBe(false)
  expect(form).toMatchObject({ mode: 'password', completed: true, secret: '', newPassword: '', error: '' })
  form.secret = 'Secret123'
  expect(await form.login()).toBe(true)
  expect(flow.owner).toBeGreaterThan(0)
})

test('a code by e-mail resets the password too', async () => {
  const { form, service, newestCode } = openForm()
  service.signIn(PHONE)
  service.sandbox.accounts.byPhone(PHONE)!.email = 'anna@example.com'
  // Until the service has offered e-mail, no e-mail address is valid and sendCode would do
  // nothing.
  await form.capabilities()
  form.changeMode('forgot')
  form.recoveryChannel = 'email'
  // Blanks and capitals are dropped on the way out, so the code arrives under the address that the
  // account holds.
  form.changeEmail(' Anna@Example.com ')
  await form.sendCode()
  const secret = newestCode('anna@example.com')
  Object.assign(form, { secret, newPassword: 'Secret123', confirmation: 'Secret123' })
  await form.login()
  expect(form).toMatchObject({ mode: 'password', completed: true, error: '' })
  // Back in mode "password" the form signs in with the phone number from openForm, not with the
  // e-mail address.
  form.secret = 'Secret123'
  expect(await form.login()).toBe(true)
})
