import type { PickedMedia, PlatformAdapter, TransferHandle, UploadTicket } from '@/platform/types'
import type { AccountLibrary } from './AccountLibrary'
import { isRefusal } from './isRefusal'

interface Service {
  platform: Pick<PlatformAdapter, 'upload'>
  api: AccountLibrary['api']
}

interface Upload {
  /** Fails once nobody waits for the file any more. */
  check: () => void
  /** Takes the transfer, so that it can be cancelled. */
  hold: (transfer: TransferHandle) => void
  onProgress?: (percent: number) => void
}

/** Sends a file into a new slot and gives its file id. */
export async function uploadFile(
  service: Service,
  slots: 'image' | 'media',
  { path, name, format, size, kind }: PickedMedia & { kind?: string },
  upload: Upload,
) {
  const body = { name, format, size, kind }
  const ticket = await service.api<UploadTicket>(`/file/app-upload/${slots}`, 'POST', body)
  await sendFile(service, ticket, path, upload)
  return ticket.fileId
}

/** Fills a slot that may hold the file since an earlier attempt. */
export async function fillSlot(service: Service, ticket: UploadTicket, path: string, upload: Upload) {
  if (ticket.complete) return
  try {
    await complete(service, ticket)
  } catch (error) {
    // Only a refusal says that the bytes are missing.
    if (!isRefusal(error)) throw error
    await sendFile(service, ticket, path, upload)
  }
}

async function sendFile(service: Service, ticket: UploadTicket, path: string, upload: Upload) {
  const { check, hold, onProgress = () => {} } = upload
  check()
  const transfer = service.platform.upload(ticket, path, onProgress)
  hold(transfer)
  try {
    await transfer.done
  } finally {
    // What was given up counts as that, however its transfer ended.
    check()
  }
  await complete(service, ticket)
}

const complete = (service: Service, { fileId }: UploadTicket) =>
  service.api(`/file/app-upload/${fileId}/complete`, 'POST')
