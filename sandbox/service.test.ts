import { Readable } from 'node:stream'
import { beforeEach, expect, test } from 'vitest'
import type { UploadTicket } from '../src/platform/types.ts'
import type { AssetRecord, PageResult, WorkRecord } from '../src/session/records.ts'
import { createService } from './service.ts'
import { swapPrice } from './videoTools/prices.ts'

const ANNA = '13800138000'
const BEN = '13900139000'

let service = createService()
beforeEach(() => {
  service = createService()
})

interface Reply<T> {
  code: number
  message: string
  result: T
}

/** Sends requests as the app does and gives the reply's envelope. */
function client(phone: string) {
  const { token } = service.signIn(phone)
  return async <T = unknown>(method: string, path: string, body?: object): Promise<Reply<T>> => {
    const headers = { 'Wembix-Token': token, 'Content-Type': 'application/json', 'Accept-Language': 'en' }
    const init = { method, headers, body: body && JSON.stringify(body) }
    return (await service.fetch(`/wembix${path}`, init)).json()
  }
}

const order = (assetId: number, changes: object = {}, requestId: string = crypto.randomUUID()) => ({
  task: { assetId, taskType: 1, originalLang: 'zh', destLang: 'en', ...changes },
  requestId,
  authorizedCredits: 5,
})

test('paid work is charged once, whatever happens to the replies', async () => {
  const api = client(ANNA)
  const first = order(service.addAsset(ANNA).id)
  const second = order(service.addAsset(ANNA).id)

  service.fault({ method: 'POST', path: '/task/submissions', effect: 'lose-reply' })
  await expect(api('POST', '/task/submissions', first)).rejects.toThrow('Failed to fetch')
  const { result: taskId } = await api('GET', `/task/submissions/${first.requestId}`)
  expect((await api('POST', '/task/submissions', { ...first, authorizedCredits: 0 })).result).toBe(taskId)

  service.fault({ method: 'POST', path: '/task/*', effect: 'never-arrives' })
  await expect(api('POST', '/task/submissions', second)).rejects.toThrow('Failed to fetch')
  expect(await api('GET', `/task/submissions/${second.requestId}`)).toMatchObject({ code: 0, result: null })
  expect((await api('POST', '/task/submissions', second)).code).toBe(0)

  const { ledger, balance } = service.state(ANNA)
  expect(ledger.map((entry) => entry.amount)).toEqual([2000, -3, -3])
  expect(balance).toBe(1994)
})

test('nothing is taken above what was authorised or is there', async () => {
  const api = client(ANNA)
  const long = service.addAsset(ANNA, { seconds: 5000 }).id
  expect((await api('POST', '/task/submissions', order(long))).message).toMatch('price is now 2500')
  const costly = { ...order(long), authorizedCredits: 2500 }
  expect((await api('POST', '/task/submissions', costly)).message).toMatch('Not enough credits')
  expect(service.state(ANNA)).toMatchObject({ tasks: [], balance: 2000 })
})

test('tasks run by the clock to a result, a failure that gives credits back, or the wait for roles', async () => {
  const api = client(ANNA)
  const assets = [
    service.addAsset(ANNA),
    service.addAsset(ANNA, { name: 'a [fail].mp4' }),
    service.addAsset(ANNA),
  ]
  const orders = assets.map(({ id }, index) => order(id, index === 2 ? { taskType: 17 } : {}))
  const ids: number[] = []
  for (const body of orders) ids.push((await api<number>('POST', '/task/submissions', body)).result)
  const [done = 0, failed = 0, waiting = 0] = ids
  const work = async (id: number) => (await api<WorkRecord>('GET', `/task/${id}`)).result

  expect(await work(done)).toMatchObject({ status: 0, deletable: false })
  service.clock(1e7)
  expect(await work(done)).toMatchObject({ status: 1, progress: 100, timeSpan: '6' })
  expect(await work(failed)).toMatchObject({ status: 2, failureInfo: { retryable: true } })
  expect(await work(waiting)).toMatchObject({ status: 0, castStatus: 0 })
  expect(service.state(ANNA).balance).toBe(1997)

  const listed = async (query: string) =>
    (await api<PageResult<WorkRecord>>('GET', `/task/list?${query}`)).result.records.map(({ id }) => id)
  expect(await listed('status=0')).toEqual([])
  expect(await listed('status=0&castScope=UNFINISHED')).toEqual([waiting])
  expect(await listed('taskTypes=1,18&keyword=FAIL')).toEqual([failed])

  await api('POST', `/task/${waiting}/cast-cancel`)
  expect(await work(waiting)).toMatchObject({ status: 4, castStatus: 3 })
  await api('POST', `/task/${waiting}/cast-rescan`)
  expect(await work(waiting)).toMatchObject({ status: 0, castStatus: 0 })

  await api('POST', `/task/${failed}/retry`)
  expect(await work(failed)).toMatchObject({ status: 1 })
  expect(service.state(ANNA).balance).toBe(1994)
})

test('a fault meets as many requests as it says', async () => {
  const api = client(ANNA)
  service.fault({ method: 'GET', path: '/asset/*', effect: 'refuse', code: 77, message: 'No', times: 2 })
  service.fault({ method: '*', path: '/project/list', effect: 'status', status: 502 })
  const codes = [
    await api('GET', '/asset/list?page=1'),
    await api('GET', '/asset/1'),
    await api('GET', '/asset/list'),
  ]
  expect(codes.map(({ code }) => code)).toEqual([77, 77, 0])
  expect((await service.fetch('/wembix/project/list')).status).toBe(502)
  expect(service.log().map(({ path, status }) => `${path} ${status}`)).toEqual([
    '/asset/list?page=1 200',
    '/asset/1 200',
    '/asset/list 200',
    '/project/list 502',
  ])
})

/** A form as a browser sends it, in pieces that cut through its boundaries. */
function uploadForm(fields: Record<string, string>, file: Buffer) {
  const boundary = '----form'
  const part = (name: string) => `--${boundary}\r\nContent-Disposition: form-data; name="${name}"`
  const head = Object.entries(fields).map(([name, value]) => `${part(name)}\r\n\r\n${value}\r\n`)
  const bytes = Buffer.concat([
    Buffer.from(`${head.join('')}${part('file')}; filename="../../x"\r\nContent-Type: video/mp4\r\n\r\n`),
    file,
    Buffer.from(`\r\n--${boundary}--\r\n`),
  ])
  const pieces = Array.from({ length: Math.ceil(bytes.length / 7) }, (_, at) =>
    bytes.subarray(at * 7, at * 7 + 7),
  )
  const headers = { 'content-type': `multipart/form-data; boundary=${boundary}` }
  return {
    method: 'POST',
    headers,
    body: Readable.toWeb(Readable.from(pieces)),
    duplex: 'half',
  } as RequestInit
}

test('an upload is complete once all its bytes are there, and is lent out in ranges', async () => {
  const api = client(ANNA)
  const file = Buffer.from('\r\n------for\r\n--not the end\r\n----form')
  const start = { name: 'a.mp4', format: 'mp4', size: file.length }
  const { fileId, url, formData } = (await api<UploadTicket>('POST', '/file/app-upload', start)).result
  const send = async (fields: Record<string, string>, bytes = file) =>
    (await service.fetch(url, uploadForm(fields, bytes))).status

  expect(await send({ ...formData, policy: 'guess' })).toBe(403)
  expect(await send(formData, file.subarray(1))).toBe(400)
  expect((await api('POST', `/file/app-upload/${fileId}/complete`)).code).not.toBe(0)
  expect(await send(formData)).toBe(204)
  const { result: ticket } = await api<UploadTicket>('GET', `/file/app-upload/${fileId}`)
  expect([ticket.complete, await send(formData), await send(ticket.formData)]).toEqual([true, 409, 409])
  expect((await api('POST', `/file/app-upload/${fileId}/complete`)).code).toBe(0)

  const turn = () =>
    api<AssetRecord>('POST', `/file/app-upload/${fileId}/asset`, { name: 'a.mp4', duration: 5.04 })
  const { id } = (await turn()).result
  expect((await turn()).result.id).toBe(id)
  expect((await api<AssetRecord>('GET', `/asset/${id}`)).result.timeSpan).toBe('5.04')

  const urls = await api<Record<string, string>>('POST', '/file/create/temporary/urls', {
    fileIds: [fileId, 1],
  })
  const [address = ''] = Object.values(urls.result)
  const ranges: [range: string, status: number, text: string][] = [
    ['', 200, file.toString()],
    ['bytes=0-0', 206, '\r'],
    ['bytes=31-', 206, file.toString().slice(31)],
    ['bytes=-4', 206, 'form'],
    [`bytes=${file.length}-`, 416, ''],
  ]
  for (const [range, status, text] of ranges) {
    const response = await service.fetch(address, { headers: range ? { range } : {} })
    expect([range, response.status, await response.text()]).toEqual([range, status, text])
  }
})

test('nobody reaches what belongs to somebody else', async () => {
  const asset = service.addAsset(ANNA)
  const taskId = (await client(ANNA)<number>('POST', '/task/submissions', order(asset.id))).result
  const api = client(BEN)
  const own = service.addAsset(BEN)
  const requests: [method: string, path: string, body?: object][] = [
    ['GET', `/asset/${asset.id}`],
    ['POST', '/asset/batch-delete', { assetIds: [asset.id] }],
    ['GET', `/task/${taskId}`],
    ['DELETE', `/task/${taskId}`],
    ['GET', `/file/app-upload/${asset.originalFileS3Id}`],
    ['DELETE', `/project/${asset.projectId}`],
    ['POST', '/task/submissions', order(asset.id)],
    ['POST', '/task/submissions', order(own.id, { taskType: 17, projectId: asset.projectId })],
  ]
  for (const [method, path, body] of requests) {
    expect([path, (await api(method, path, body)).message]).toEqual([path, 'This no longer exists.'])
  }
  const urls = await api('POST', '/file/create/temporary/urls', { fileIds: [asset.originalFileS3Id] })
  expect(urls.result).toEqual({})
})

test('a code signs in once, and not by guessing', async () => {
  const post = async (path: string, fields: Record<string, string>, form = true) => {
    const headers = { 'Content-Type': form ? 'application/x-www-form-urlencoded' : 'application/json' }
    const body = form ? new URLSearchParams(fields).toString() : JSON.stringify(fields)
    return (await service.fetch(`/wembix${path}`, { method: 'POST', headers, body })).json()
  }
  const sendCode = () => post('/user/sendCode', { phone: ANNA, codeType: 'login' }, false)
  const signIn = (code: string) => post('/login/loginByPhoneAndMsg', { phone: ANNA, code, endpoint: 'APP' })
  const newestCode = () => service.inbox(ANNA)[0]!.code
  const wrong = () => String((Number(newestCode()) + 1) % 1_000_000).padStart(6, '0')

  await sendCode()
  expect(await sendCode()).toMatchObject({ code: 11004 })
  expect(await signIn(wrong())).toMatchObject({ code: 11003 })
  expect(await signIn(newestCode())).toMatchObject({ code: 0, result: { firstLogin: 0 } })
  expect(await signIn(newestCode())).toMatchObject({ code: 11003 })

  service.clock(1e9)
  await sendCode()
  for (let attempt = 0; attempt < 5; attempt++) await signIn(wrong())
  expect(await signIn(newestCode())).toMatchObject({ code: 11005 })
})

test.each([
  [0.5, 0],
  [7.3, 8],
  [40, 40],
  [600.5, 0],
])('a swap of %d seconds costs %d credits, each segment on its own', (seconds, cost) => {
  expect(swapPrice(seconds)).toBe(cost)
})

test.each([
  [undefined, 200],
  ['http://localhost', 200],
  ['http://localhost:8080', 403],
  ['https://other.example', 403],
])('the controls answer a caller from %s with %i', async (origin, status) => {
  const headers = origin ? { origin } : undefined
  expect((await service.fetch('/sandbox/inbox', { headers })).status).toBe(status)
  expect((await service.fetch('/sandbox/reset', { method: 'POST', headers })).status).toBe(status)
})
