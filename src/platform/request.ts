import { languageOf } from '@/i18n/locale'
import { lookupText, storedLocale } from '@/i18n/texts'
import { phoneText } from './phoneTexts'
import { ServiceError } from './ServiceError'
import { CLIENT_VERSION, REQUEST_TIMEOUT_MS, serviceAddress } from './settings'
import type { PlatformAdapter, ResponseEnvelope } from './types'

/** The phone's failure codes that mean something to the app. */
export const PHONE_CANCELLED = 1101001
export const PHONE_DENIED = 1101005

/** Sends one HTTP request: the page's own `fetch`, or the local service in process. */
export type Send = (address: string, init?: RequestInit) => Promise<Response>

/** Who asks, and in which language the answer is to be. */
export function serviceHeaders(token: string) {
  return {
    'Wembix-Token': token,
    'Endpoint-Type': 'APP',
    'Accept-Language': languageOf(storedLocale()).service,
  }
}

/** The service request over the given way to send it. */
export function serviceRequest(send: Send): PlatformAdapter['request'] {
  return <T>(...[path, method, body, token, form]: Parameters<PlatformAdapter['request']>) =>
    serviceReply<T>(send, path, {
      method,
      headers: {
        'Content-Type': form ? 'application/x-www-form-urlencoded' : 'application/json',
        ...serviceHeaders(token),
        'X-Client-Version': CLIENT_VERSION,
      },
      body: body ? (form ? formBody(body) : JSON.stringify(body)) : undefined,
      cache: 'no-store',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    })
}

async function serviceReply<T>(send: Send, path: string, init: RequestInit) {
  let status: number
  let text: string
  try {
    const reply = await send(serviceAddress(path), init)
    status = reply.status
    text = await reply.text()
  } catch (error) {
    throw platformError(0, transportFailure(error))
  }
  return readReply<T>(status, text)
}

/** The envelope that the service answered with. */
export function readReply<T>(status: number, text: string) {
  const reply = checkReplyStatus(status, parsedBody(text))
  // A network's sign-in page answers 200 too; nothing is known then about what the service did.
  if (typeof Object(reply).code !== 'number') throw platformError(0, 'request:fail no service reply')
  return reply as ResponseEnvelope<T>
}

function formBody(body: object) {
  return Object.entries(body)
    .map(([key, value]) => `${encodeURIComponent(key)}=${encodeURIComponent(String(value))}`)
    .join('&')
}

export function parsedBody(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

/** A lost connection in words that `requestErrorText` knows, whatever the browser calls it. */
export function transportFailure(error: unknown) {
  const name = error instanceof Error ? error.name : ''
  const reason = name === 'TimeoutError' ? 'timeout' : name === 'AbortError' ? 'abort' : 'no connection'
  return `request:fail ${reason}`
}

/** The reply body, or the failure that the status and the body stand for. */
export function checkReplyStatus(status: number, body: unknown): unknown {
  if (status >= 200 && status < 300) return body
  const { code, message } = Object(body) as Partial<ResponseEnvelope>
  if (status === 403 && code === 201) return body
  if (typeof code === 'number' && code !== 0 && typeof message === 'string' && message.trim()) {
    throw new ServiceError(code, message, status)
  }
  throw new Error(`HTTP_${status}`)
}

/** The error for a failure that the phone reported. */
export function platformError(code: number, text: string, microphone = false) {
  if (code === PHONE_CANCELLED) return new Error('USER_CANCELLED')
  if (code === PHONE_DENIED) return new Error(phoneText(microphone ? 'microphoneDenied' : 'mediaDenied'))
  return new Error(text)
}

const TIMEOUT = /timeout|timed out|超时/i
const NO_CONNECTION = [
  /^request:fail/i,
  /^server system error$/i,
  /^(error: )?(connection refused|connection failed|unable to resolve host|failed to fetch|socket error|socket hang up|networkerror|network request failed|network connection failed)/i,
  /^the (internet|network) connection.*(lost|offline|failed)/is,
  /^网络(连接|请求)失败/,
]

/** Network, time-out and server failures in words for the user; any other message as it stands. */
export function requestErrorText(message: string, locale: string) {
  if (/^HTTP_5\d\d$/.test(message)) return lookupText('requestServiceUnavailable', locale)
  if (TIMEOUT.test(message)) return lookupText('requestTimeout', locale)
  if (NO_CONNECTION.some((pattern) => pattern.test(message)))
    return lookupText('requestNetworkFailed', locale)
  if (/^HTTP_4\d\d$/.test(message)) return lookupText('queryError', locale)
  return message
}
