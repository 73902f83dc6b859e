import { transportFailure } from './request'
import { fileName, readMedia } from './mediaFiles'
import type { PlatformAdapter, UploadTicket } from './types'

/** 409 means that an earlier attempt already delivered the file. */
const ACCEPTED = [200, 201, 204, 409]

/** The multipart form of a file: the fields first, as upload targets demand. */
export async function uploadForm(fields: Record<string, string>, path: string) {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  form.append('file', await readMedia(path), fileName(path))
  return form
}

export function checkUploadStatus(status: number) {
  if (!ACCEPTED.includes(status)) throw new Error(`UPLOAD_HTTP_${status}`)
}

/** Sends a local file to the target that the service named. */
export const upload: PlatformAdapter['upload'] = (ticket, path, onProgress) => {
  // `fetch` reports no progress of what it sends.
  const transfer = new XMLHttpRequest()
  let cancelled = false
  return {
    done: send(transfer, ticket, path, onProgress, () => cancelled),
    cancel() {
      cancelled = true
      transfer.abort()
    },
  }
}

async function send(
  transfer: XMLHttpRequest,
  ticket: UploadTicket,
  path: string,
  onProgress: (percent: number) => void,
  cancelled: () => boolean,
) {
  const form = await uploadForm(ticket.formData, path)
  const aborted = new DOMException('', 'AbortError')
  if (cancelled()) throw new Error(transportFailure('uploadFile', aborted))
  const status = await new Promise<number>((resolve, reject) => {
    const fail = (error?: unknown) => reject(new Error(transportFailure('uploadFile', error)))
    transfer.upload.addEventListener('progress', (event) => {
      if (event.lengthComputable) onProgress(Math.floor((event.loaded / event.total) * 100))
    })
    transfer.addEventListener('load', () => resolve(transfer.status))
    transfer.addEventListener('error', () => fail())
    transfer.addEventListener('abort', () => fail(aborted))
    transfer.open('POST', ticket.url)
    transfer.send(form)
  })
  checkUploadStatus(status)
}
