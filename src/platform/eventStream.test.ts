import { expect, test } from 'vitest'
import { SseParser, serviceStream } from './eventStream'
import { ServiceError } from './ServiceError'
import type { StreamEvent } from './types'

const bytesOf = (text: string) => new TextEncoder().encode(text)

test('events are the same wherever the bytes are cut', () => {
  const stream = bytesOf(
    '\uFEFF: hello\r\nid: 7\r\ndata: 你好🎬\r\ndata:b\r\n\r\nretry: 10\revent: x\r\revent: step\ndata\n\nid: a\0b\ndata:  c\n\ndata: lost',
  )
  for (let size = 1; size <= stream.length; size++) {
    const events: StreamEvent[] = []
    const parser = new SseParser((event) => events.push(event))
    for (let start = 0; start < stream.length; start += size)
      parser.push(stream.subarray(start, start + size))
    parser.finish()
    expect(events).toEqual([
      { event: 'message', data: '你好🎬\nb', id: '7' },
      { event: 'step', data: '', id: '7' },
      { event: 'message', data: ' c', id: '7' },
    ])
  }
})

const parser = () => new SseParser(() => {})

test('broken text and endless frames fail', () => {
  expect(() => parser().push(Uint8Array.of(0xc0, 0x80))).toThrow('INVALID_UTF8')
  const cut = parser()
  cut.push(Uint8Array.of(0xe4, 0xbd))
  expect(() => cut.finish()).toThrow('TRUNCATED_UTF8')
  expect(() => parser().push(bytesOf('x'.repeat(1_048_577)))).toThrow('SSE_FRAME_TOO_LARGE')
})

const open = (reply: Response, onEvent: (event: StreamEvent) => void = () => {}) =>
  serviceStream(async () => reply)('/agent/conversations/1/events', 'GET', null, 'token', onEvent)

const json = (status: number, body: string) =>
  new Response(body, { status, headers: { 'content-type': 'application/json' } })

test.each([
  [json(403, '{"code":201,"message":"expired"}'), new ServiceError(201, 'expired', 403)],
  [json(200, '{"code":9,"message":""}'), new ServiceError(9, 'HTTP_500')],
  [json(200, '{"code":0}'), new Error('NOT_EVENT_STREAM')],
  [new Response('<p>bad gateway</p>', { status: 502 }), new Error('HTTP_502')],
  [json(500, 'x'.repeat(65_537)), new Error('HTTP_ERROR_TOO_LARGE')],
])('a reply that is no event stream fails (%#)', async (reply, failure) => {
  await expect(open(reply).done).rejects.toEqual(failure)
})

test('a cancelled stream ends well and delivers nothing more', async () => {
  const headers = { 'content-type': 'text/event-stream; charset=utf-8' }
  const endless = new ReadableStream({ start: (source) => source.enqueue(bytesOf('data: 1\n\ndata: 2\n\n')) })
  const seen: string[] = []
  const stream = open(new Response(endless, { headers }), ({ data }) => {
    seen.push(data)
    stream.cancel()
  })
  await stream.done
  expect(seen).toEqual(['1'])
})
