import { transportFailure } from './request'

interface Exchange {
  body?: FormData
  signal: AbortSignal
  /** Whole percent of what is sent, or received when there is nothing to send. */
  onProgress?: (percent: number) => void
}

/** One HTTP exchange of large files; `fetch` tells nothing of its progress. */
export function exchange(address: string, { body, signal, onProgress = () => {} }: Exchange) {
  return new Promise<{ status: number; file: Blob }>((resolve, reject) => {
    const request = new XMLHttpRequest()
    const stop = () => request.abort()
    const fail = (name: string) => reject(new Error(transportFailure(new DOMException('', name))))
    const moving = body ? request.upload : request
    moving.addEventListener('progress', (event) => {
      if (event.lengthComputable) onProgress(Math.floor((event.loaded / event.total) * 100))
    })
    request.addEventListener('load', () =>
      resolve({ status: request.status, file: request.response as Blob }),
    )
    request.addEventListener('error', () => fail('NetworkError'))
    request.addEventListener('abort', () => fail('AbortError'))
    request.addEventListener('loadend', () => signal.removeEventListener('abort', stop))
    signal.addEventListener('abort', stop)
    request.open(body ? 'POST' : 'GET', address)
    request.responseType = 'blob'
    if (signal.aborted) fail('AbortError')
    else request.send(body)
  })
}
