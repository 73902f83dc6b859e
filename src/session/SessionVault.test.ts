import { expect, test } from 'vitest'
import { signedInPhone } from '@/testing/testApp'

test('a session survives restarts and lost connections until the service ends it', async () => {
  const { service, open, run, credential, sent } = await signedInPhone()
  expect((await run()).flow.owner).toBe(credential.owner)

  const { flow } = open()
  service.fault({ method: 'GET', path: '/user/getUserInfo', effect: 'never-arrives' })
  await expect(flow.restore()).rejects.toThrow('request:fail')
  expect(flow.token).toBe('')
  expect(await flow.restore()).toBe(true)

  service.sandbox.accounts.expire(service.sandbox.accounts.byToken(credential.token)!)
  await expect(run()).rejects.toMatchObject({ code: 201 })
  const requests = sent('/')
  expect(await open().flow.restore()).toBe(false)
  expect(sent('/')).toBe(requests)
})

test.each([
  ['of another version', { version: 2 }],
  ['of nobody', { owner: 0 }],
  ['without a token', { token: '' }],
  ['with an endless token', { token: 'x'.repeat(513) }],
])('a saved session %s is dropped', async (_, change) => {
  const { phone, credential, save, open } = await signedInPhone()
  await save({ version: 1, ...credential, ...change })
  expect(await open().flow.restore()).toBe(false)
  expect(await phone.secureSession!.read()).toBeUndefined()
})

test('a token never serves another user than the one it was saved for', async () => {
  const { phone, credential, save, open } = await signedInPhone()
  await save({ version: 1, ...credential, owner: credential.owner + 1 })
  const { flow } = open()
  await expect(flow.restore()).rejects.toThrow('SESSION_CHANGED')
  expect([flow.owner, flow.token, await phone.secureSession!.read()]).toEqual([0, '', undefined])
})

test('a reply that outlives its session reaches nobody and ends no other one', async () => {
  const { service, run } = await signedInPhone()
  const { flow, library } = await run()
  const late = library.account()
  service.fault({ method: 'GET', path: '/asset/list*', effect: 'refuse', code: 201 })
  const refused = library.api('/asset/list?page=1')
  await flow.clearSession()
  const { sessionRevision } = flow
  await expect(late).rejects.toThrow('SESSION_CHANGED')
  await expect(refused).rejects.toThrow('SESSION_CHANGED')
  expect([library.user, flow.sessionRevision]).toEqual([undefined, sessionRevision])
})

test('the user is checked once at a time, and another user ends the session', async () => {
  const { phone, run, sent } = await signedInPhone()
  const { flow, guard } = await run()
  const before = sent('/user/getUserInfo')
  await Promise.all([guard.validate(), guard.validate()])
  expect(sent('/user/getUserInfo')).toBe(before + 1)

  const { request } = phone
  phone.request = async (...call) => {
    const reply = await request<never>(...call)
    return { ...reply, result: { id: flow.owner + 1 } as never }
  }
  await expect(guard.validate()).rejects.toMatchObject({ code: 201 })
  expect(flow.owner).toBe(0)
})

test('a tab whose session has ended leaves the newer sign-in of another tab', async () => {
  const { signIn, run, open, credential } = await signedInPhone()
  const [old, current] = [await run(), await run()]
  await current.flow.rotateToken(signIn().token)
  await old.flow.clearSession()
  const { flow } = open()
  expect(await flow.restore()).toBe(true)
  expect(flow.token).not.toBe(credential.token)
  await flow.clearSession()
  expect(await open().flow.restore()).toBe(false)
})

test('a session that cannot be saved lasts for this run and leaves no older one behind', async () => {
  const { phone, run, signIn } = await signedInPhone()
  const { flow } = await run()
  const { write } = phone.secureSession!
  phone.secureSession!.write = () => Promise.reject(new Error('SECURE_STORAGE_ERROR'))
  await flow.rotateToken(signIn().token)
  expect([flow.storageError, await phone.secureSession!.read()]).toEqual(['SECURE_STORAGE_ERROR', undefined])
  await expect(flow.api('/user/getUserInfo')).resolves.toMatchObject({ id: flow.owner })

  phone.secureSession!.write = write
  await flow.persistSession()
  expect([flow.storageError, (await run()).flow.owner]).toEqual(['', flow.owner])
})
