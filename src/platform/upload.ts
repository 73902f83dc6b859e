import type { Exchange } from './exchange'
import { fileName, readMedia } from './mediaFiles'
import { phoneText } from './phoneTexts'
import { readReply } from './request'
import { serviceAddress } from './settings'
import type { PlatformAdapter } from './types'

/** 409 means that an earlier attempt already delivered the file. */
const ACCEPTED = [200, 201, 204, 409]

/** The multipart form of a file: its fields first, as upload targets demand. */
async function uploadForm(fields: Record<string, string>, path: string) {
  const form = new FormData()
  for (const [name, value] of Object.entries(fields)) form.append(name, value)
  form.append('file', await readableFile(path), fileName(path))
  return form
}

/** A file that was moved or changed since its pick can't be read, and its upload would look like a lost line. */
async function readableFile(path: string) {
  const file = await readMedia(path)
  try {
    await file.slice(0, 1).arrayBuffer()
  } catch {
    throw new Error(phoneText('fileMissing'))
  }
  return file
}

/** Sends a local file to the target that the service named. */
export function fileUpload(exchange: Exchange): PlatformAdapter['upload'] {
  return (ticket, path, onProgress) => {
    const stopped = new AbortController()
    const send = async () => {
      const body = await uploadForm(ticket.formData, path)
      const { status } = await exchange(ticket.url, { body, signal: stopped.signal, onProgress })
      if (!ACCEPTED.includes(status)) throw new Error(`UPLOAD_HTTP_${status}`)
    }
    return { done: send(), cancel: () => stopped.abort() }
  }
}

/** Sends an image of the support chat, which goes straight to the service. */
export function supportImageUpload(exchange: Exchange): Required<PlatformAdapter>['supportImage'] {
  return async (sessionId, filePath, guestId, token) => {
    const body = await uploadForm({ guestId }, filePath)
    const headers = { 'Wembix-Token': token, 'Endpoint-Type': 'APP' }
    const path = `/customer-service/session/${encodeURIComponent(sessionId)}/images`
    const { status, file } = await exchange(serviceAddress(path), { body, headers })
    return readReply(status, await file.text())
  }
}
