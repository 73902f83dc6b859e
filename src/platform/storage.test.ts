import { expect, test } from 'vitest'
import { deviceStorage, type SecureStore } from './storage'
import { uuid4 } from './uuid4'

function phone(installed = new Map<string, string>()) {
  const items = new Map<string, string>()
  const secure: SecureStore = {
    createGuestId: async () => 'guest',
    readSession: async (key) => (installed.has(key) ? `v1:value:${installed.get(key)}` : 'v1:none'),
    writeSession: async (key, value) => (installed.set(key, value), 'v1:ok'),
    removeSession: async (key) => (installed.delete(key), 'v1:ok'),
  }
  const plain = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
    key: (index: number) => [...items.keys()][index] ?? null,
    get length() {
      return items.size
    },
  }
  return { ...deviceStorage(plain, secure), items, plain, secure }
}

test('a credential left by an earlier installation is dropped, a new one is kept', async () => {
  const protectedValues = new Map<string, string>()
  await phone(protectedValues).secureSession.write('old')
  const reinstalled = phone(protectedValues)
  expect(await reinstalled.secureSession.read()).toBeUndefined()
  await reinstalled.secureSession.write('new')
  expect(await reinstalled.secureSession.read()).toBe('new')

  const signedInFirst = phone()
  await signedInFirst.secureSpeechSubmission(7).write('pending')
  expect(await signedInFirst.secureSpeechSubmission(7).read()).toBe('pending')
  expect(await signedInFirst.secureSpeechSubmission(8).read()).toBeUndefined()
})

test('a store that refuses or is full fails, so that nothing paid is sent', async () => {
  const device = phone()
  device.secure.writeSession = async () => 'v1:OK'
  device.secure.readSession = async () => 'v1:value:'
  await expect(device.secureSession.write('secret')).rejects.toThrow('SECURE_STORAGE_ERROR')
  await expect(device.secureSession.read()).rejects.toThrow('SECURE_STORAGE_ERROR')
  device.plain.setItem = () => {
    throw new DOMException('full', 'QuotaExceededError')
  }
  expect(() => device.storeDraft(7, 'basic-batch', {})).toThrow('无法保存任务进度')
})

test('only a sound recovery record is taken up again', () => {
  const device = phone()
  const record = {
    owner: 42,
    fileId: 5,
    assetId: 0,
    taskId: 0,
    submitStarted: true,
    taskType: 12,
    priorTaskIds: [],
    requestId: uuid4(),
  }
  const loads = (changes: object) => {
    device.items.set('wembix-app-recovery:42', JSON.stringify({ ...record, ...changes }))
    return device.load(42, [12]) !== undefined
  }
  expect(loads({})).toBe(true)
  expect(loads({ taskType: null, priorTaskIds: undefined, requestId: null })).toBe(true)
  const broken = [
    { owner: '42' },
    { fileId: 1.5 },
    { taskId: -1 },
    { submitStarted: 0 },
    { taskType: 55 },
    { priorTaskIds: [0] },
    { requestId: '6ba7b810-9dad-11d1-80b4-00c04fd430c8' },
  ]
  expect(broken.filter(loads)).toEqual([])
  device.items.set('wembix-app-draft:42:cast:1', '{')
  expect(device.loadDraft(42, 'cast:1')).toBeUndefined()
})

test('a deleted account leaves nothing on the phone, and other users keep their records', async () => {
  const secrets = new Map<string, string>()
  const device = phone(secrets)
  const keep = async (owner: number) => {
    device.storeDraft(owner, 'paid-works', [])
    device.storeDraft(owner, 'purchase', {})
    device.store({ owner, fileId: 5, assetId: 0, taskId: 0, submitStarted: true })
    await device.secureSpeechSubmission(owner).write('script')
  }
  await keep(71)
  const others = [...device.items]
  await keep(7)
  await device.forgetOwner(7)
  expect([...device.items]).toEqual(others)
  expect([...secrets.keys()]).toEqual([expect.stringMatching(/71$/)])
})
