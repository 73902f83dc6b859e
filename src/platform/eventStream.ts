import { firstSignal } from './firstSignal'
import { type Send, parsedBody, platformError, serviceHeaders, transportFailure } from './request'
import { ServiceError } from './ServiceError'
import { serviceAddress } from './settings'
import type { PlatformAdapter, ResponseEnvelope, StreamEvent } from './types'

const STREAM_TIMEOUT_MS = 30 * 60_000
const FRAME_LIMIT = 1_048_576
const ERROR_BODY_LIMIT = 65_536

/** Decodes UTF-8 in pieces that may end inside a character. Broken text fails; nothing is replaced. */
export class Utf8StreamDecoder {
  readonly #decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

  push(bytes: Uint8Array, final = false) {
    const text = this.#decode(bytes, true, 'INVALID_UTF8')
    return final ? text + this.#decode(new Uint8Array(), false, 'TRUNCATED_UTF8') : text
  }

  #decode(bytes: Uint8Array, stream: boolean, failure: string) {
    try {
      return this.#decoder.decode(bytes, { stream })
    } catch {
      throw new Error(failure)
    }
  }
}

/** Turns the bytes of an event stream into its events, however the bytes are cut. */
export class SseParser {
  readonly #decoder = new Utf8StreamDecoder()
  #line = ''
  #event = ''
  #data: string[] = []
  #id = ''
  #skipLineFeed = false
  #started = false
  #size = 0

  constructor(private readonly receive: (event: StreamEvent) => void) {}

  push(bytes: Uint8Array) {
    let text = this.#decoder.push(bytes)
    if (!text) return
    if (!this.#started && text.startsWith('\uFEFF')) text = text.slice(1)
    this.#started = true
    for (const char of text) this.#read(char)
  }

  finish() {
    this.#decoder.push(new Uint8Array(), true)
  }

  #read(char: string) {
    const closesPair = this.#skipLineFeed && char === '\n'
    this.#skipLineFeed = char === '\r'
    if (closesPair) return
    if (char === '\r' || char === '\n') {
      if (this.#line) this.#endLine()
      else this.#endFrame()
      return
    }
    this.#line += char
    this.#size += char.length
    if (this.#size > FRAME_LIMIT) throw new Error('SSE_FRAME_TOO_LARGE')
  }

  #endLine() {
    const line = this.#line
    this.#line = ''
    const colon = line.indexOf(':')
    const field = colon < 0 ? line : line.slice(0, colon)
    const value = colon < 0 ? '' : line.slice(colon + 1).replace(/^ /, '')
    if (field === 'event') this.#event = value
    if (field === 'data') this.#data.push(value)
    if (field === 'id' && !value.includes('\0')) this.#id = value
  }

  #endFrame() {
    const event = { event: this.#event || 'message', data: this.#data.join('\n'), id: this.#id }
    const complete = this.#data.length > 0
    this.#event = ''
    this.#data = []
    this.#size = 0
    if (complete) this.receive(event)
  }
}

/** The service's event streams over the given way to send a request. */
export function serviceStream(send: Send): Required<PlatformAdapter>['stream'] {
  return (path, method, body, token, onEvent) => {
    const stopped = new AbortController()
    const { signal } = stopped
    const request = {
      method,
      headers: {
        Accept: 'text/event-stream',
        'Content-Type': 'application/json',
        ...serviceHeaders(token),
      },
      body: method === 'GET' ? undefined : JSON.stringify(body),
      cache: 'no-store' as const,
      signal: firstSignal(signal, AbortSignal.timeout(STREAM_TIMEOUT_MS)),
    }
    const cancelled = new Promise<void>((resolve) => signal.addEventListener('abort', () => resolve()))
    const receive = (event: StreamEvent) => signal.aborted || onEvent(event)
    const run = async () => {
      try {
        await readEvents(() => send(serviceAddress(path), request), receive, signal)
      } catch (error) {
        if (!signal.aborted) throw error
      }
    }
    return { done: Promise.race([run(), cancelled]), cancel: () => stopped.abort() }
  }
}

async function readEvents(
  open: () => Promise<Response>,
  receive: (event: StreamEvent) => void,
  signal: AbortSignal,
) {
  const reply = await overNetwork(open)
  const type = reply.headers.get('content-type')
  const isEventStream = reply.ok && (!type || type.toLowerCase().includes('text/event-stream'))
  if (!isEventStream) throw await failureOf(reply)
  const parser = new SseParser(receive)
  for await (const bytes of chunksOf(reply, signal)) parser.push(bytes)
  parser.finish()
}

async function* chunksOf(reply: Response, signal: AbortSignal) {
  const reader = reply.body?.getReader()
  if (!reader) return
  try {
    while (!signal.aborted) {
      const { done, value } = await overNetwork(() => reader.read())
      if (done) return
      yield value
    }
  } finally {
    void reader.cancel().catch(() => {})
  }
}

async function overNetwork<T>(step: () => Promise<T>) {
  try {
    return await step()
  } catch (error) {
    throw platformError(0, transportFailure(error))
  }
}

async function failureOf(reply: Response) {
  const decoder = new Utf8StreamDecoder()
  let text = ''
  for await (const bytes of chunksOf(reply, new AbortController().signal)) {
    text += decoder.push(bytes)
    if (text.length > ERROR_BODY_LIMIT) return new Error('HTTP_ERROR_TOO_LARGE')
  }
  text += decoder.push(new Uint8Array(), true)
  const { code, message } = Object(parsedBody(text)) as Partial<ResponseEnvelope>
  if (typeof code === 'number' && code !== 0) return new ServiceError(code, message, reply.status)
  return new Error(reply.ok ? 'NOT_EVENT_STREAM' : `HTTP_${reply.status}`)
}
