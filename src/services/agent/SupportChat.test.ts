import { expect, test, vi } from 'vitest'
import { PHONE_NUMBER, reloadedApp, signedInApp } from '@/testing/testApp'

test('a guest keeps one id for good, takes a draft along into a sign-in, and never sees what a user wrote', async () => {
  const { app, phone, service } = await signedInApp()
  const { support } = app.models
  await support.open()
  await support.send('my invoice')
  support.draft = 'and also'
  await app.navigation.logout()
  await support.open()
  expect([support.messages, support.draft]).toEqual([[], ''])
  await support.send('', support.faqs[0]!.id)
  support.draft = 'one more thing'
  Object.assign(app.models.flow, service.signIn(PHONE_NUMBER))
  await support.open()
  expect([support.messages[0]?.content, support.draft]).toEqual(['my invoice', 'one more thing'])
  await app.navigation.logout()
  support.close()

  const later = (await reloadedApp(phone)).models.support
  await later.open()
  expect(later.messages.map(({ senderType }) => senderType)).toEqual(['guest', 'system'])
  later.close()
})

test('a person joins through a stream that broke off first, and a closed chat opens anew', async () => {
  const { app, service } = await signedInApp()
  const { support } = app.models
  service.clock(1000)
  service.fault({ method: 'GET', path: '*/events', effect: 'cut', events: 1 })
  await support.open()
  await support.human()
  await vi.waitFor(() => expect(support.messages.at(-1)?.senderType).toBe('agent'))
  await support.send('[close]')
  await vi.waitFor(() => expect(support.closed).toBe(true))
  expect(await support.send('hello?')).toBe(false)
  await support.open()
  expect([support.closed, support.messages]).toEqual([false, []])
  support.close()
})

test('a chat that is hidden while it opens holds no stream until it is shown', async () => {
  const { app } = await signedInApp()
  const { support } = app.models
  const stream = vi.spyOn(support.platform, 'stream')
  app.navigation.go('support')
  const opening = support.open()
  app.navigation.hide()
  await opening
  expect(stream).not.toHaveBeenCalled()
  await app.navigation.show()
  expect(stream).toHaveBeenCalledOnce()
  support.close()
})

test.each([
  ['at the limit', [{ name: 'a.png', size: 5_242_880 }], '', 1],
  ['too large', [{ name: 'a.png', size: 5_242_881 }], 'SUPPORT_IMAGE_INVALID', 0],
  ['of another format', [{ name: 'a.bmp' }], 'SUPPORT_IMAGE_INVALID', 0],
  ['not chosen', [], '', 0],
])('a picture %s', async (_, picked, error, messages) => {
  const { app, phone } = await signedInApp()
  const { support } = app.models
  await support.open()
  if (picked.length) phone.pick(...picked)
  await support.image()
  expect([support.error, support.messages.length, support.sending]).toEqual([error, messages, false])
  support.close()
})

test('a chat that is left while a picture stands still is free when it opens again', async () => {
  const { app, phone } = await signedInApp()
  const { support } = app.models
  await support.open()
  phone.pick({ name: 'a.png' })
  phone.supportImage = () => new Promise(() => {})
  void support.image()
  await support.open()
  expect(await support.send('still there?')).toBe(true)
  support.close()
})

test('a text that could not be sent stays in the composer', async () => {
  const { app, service } = await signedInApp()
  const { support } = app.models
  await support.open()
  support.draft = 'hello'
  service.fault({ method: 'POST', path: '*/messages', effect: 'refuse', message: 'Not now' })
  await expect(support.send(support.draft)).rejects.toThrow('Not now')
  expect([support.draft, support.error]).toEqual(['hello', 'Not now'])
  support.close()
})
