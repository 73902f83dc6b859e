import { keepAwake } from './keepAwake'
import { transportFailure } from './request'

interface Content {
  body?: FormData
  headers?: Record<string, string>
  signal?: AbortSignal
  /** Whole percent of what is sent, or received when there is nothing to send. */
  onProgress?: (percent: number) => void
}

/** A transfer that has not moved for this long is taken for dead. */
const STALL_MS = 60_000

/** How an exchange fails when nothing at all has come back. */
export const UNANSWERED = 'request:fail no answer'

export type Exchange = (address: string, content: Content) => Promise<{ status: number; file: Blob }>

/** One HTTP exchange of large files; `fetch` tells nothing of its progress. */
export const exchange: Exchange = (address, { body, headers = {}, signal, onProgress = () => {} }) =>
  new Promise((resolve, reject) => {
    const request = new XMLHttpRequest()
    const stop = () => request.abort()
    const fail = (name: string) => reject(new Error(transportFailure(new DOMException('', name))))
    let stall: ReturnType<typeof setTimeout> | undefined
    const watch = () => {
      clearTimeout(stall)
      stall = setTimeout(() => {
        fail('TimeoutError')
        stop()
      }, STALL_MS)
    }
    for (const event of ['loadstart', 'progress']) request.addEventListener(event, watch)
    request.addEventListener('loadstart', () => request.addEventListener('loadend', keepAwake()))
    if (body) request.upload.addEventListener('progress', watch)
    const moving = body ? request.upload : request
    moving.addEventListener('progress', (event) => {
      if (event.lengthComputable) onProgress(Math.floor((event.loaded / event.total) * 100))
    })
    request.addEventListener('load', () =>
      resolve({ status: request.status, file: request.response as Blob }),
    )
    let answered = false
    request.addEventListener('progress', () => (answered = true))
    request.addEventListener('error', () => (answered ? fail('NetworkError') : reject(new Error(UNANSWERED))))
    request.addEventListener('abort', () => fail('AbortError'))
    request.addEventListener('loadend', () => {
      clearTimeout(stall)
      signal?.removeEventListener('abort', stop)
    })
    signal?.addEventListener('abort', stop)
    request.open(body ? 'POST' : 'GET', address)
    request.responseType = 'blob'
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
    if (signal?.aborted) fail('AbortError')
    else request.send(body)
  })
