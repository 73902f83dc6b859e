import { afterEach, expect, test } from 'vitest'
import { createService } from '@/testing/localService'
import { testPlatform } from '@/testing/testPlatform'
import { requestErrorText, serviceRequest } from './request'
import { ServiceError } from './ServiceError'

afterEach(() => localStorage.clear())

const answering = (status: number, body: string) =>
  serviceRequest(async () => new Response(body, { status }))('/user/getUserInfo', 'GET', null, '', false)

test.each([
  [200, '{"code":5,"message":"no","result":null}', { code: 5 }],
  [403, '{"code":201,"message":"expired"}', { code: 201 }],
])('a reply %i %s is handed on', async (status, body, reply) => {
  expect(await answering(status, body)).toMatchObject(reply)
})

test.each([
  [401, '{"code":1003,"message":"no entry"}', new ServiceError(1003, 'no entry', 401)],
  [500, '{"code":1003,"message":" "}', new Error('HTTP_500')],
  [404, '<p>gone</p>', new Error('HTTP_404')],
  [200, '<p>Sign in to this network</p>', new Error('request:fail no service reply')],
])('a reply %i %s is a failure', async (status, body, failure) => {
  await expect(answering(status, body)).rejects.toEqual(failure)
})

test('a form keeps its order and escapes what it holds; the language is the one of the moment', async () => {
  const sent: RequestInit[] = []
  const request = serviceRequest(async (_, init) => {
    sent.push(init!)
    return Response.json({ code: 0 })
  })
  await request('/login/logout', 'POST', { phone: '+86 1', password: 'a&b=c' }, '', true)
  localStorage.setItem('wb-locale', 'en-US')
  await request('/login/logout', 'POST', null, 'token', true)
  expect(sent[0]!.body).toBe('phone=%2B86%201&password=a%26b%3Dc')
  expect(sent[0]!.headers).toMatchObject({ 'Accept-Language': 'zh-CN', 'Wembix-Token': '' })
  expect(sent[1]!.body).toBeUndefined()
  expect(sent[1]!.headers).toMatchObject({
    'Accept-Language': 'en',
    'Content-Type': 'application/x-www-form-urlencoded',
  })
})

test('a lost reply is told in words', async () => {
  const service = createService()
  const phone = testPlatform(service)
  service.fault({ method: 'GET', path: '/login/capabilities', effect: 'lose-reply' })
  const failure = await phone
    .request('/login/capabilities', 'GET', null, '', false)
    .catch((error: Error) => error)
  expect(requestErrorText((failure as Error).message, 'en-US')).toMatch(/^Connection failed/)
  expect(await phone.request('/login/capabilities', 'GET', null, '', false)).toMatchObject({ code: 0 })
})

test.each([
  ['request:fail timeout', /timed out/],
  ['HTTP_503', /temporarily unavailable/],
  ['HTTP_429', /^Query failed/],
  ['HTTP_302', /^HTTP_302$/],
  ['Error: Connection refused by peer', /^Connection failed/],
  ['The Internet connection appears to be offline.', /^Connection failed/],
  ['Not enough credits', /^Not enough credits$/],
])('%s reads %s', (message, text) => expect(requestErrorText(message, 'en-US')).toMatch(text))
