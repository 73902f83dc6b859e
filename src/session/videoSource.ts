import type { PickedMedia, SubmissionRecovery, TransferHandle, UploadTicket } from '@/platform/types'
import { mediaInfoFromAsset, plainFormat } from './mediaConstraints'
import type { AssetRecord } from './records'
import type { SessionFlow } from './SessionFlow'
import { fillSlot, uploadFile } from './uploadFile'
import { isId } from './valueChecks'

const VIDEO_LIMIT = { formats: ['mp4', 'mov', 'm4v', 'webm'], bytes: 1_073_741_824 }
const PORTRAIT = { formats: ['jpg', 'jpeg', 'png'], bytes: 20_971_520 }

/** Lets the user pick a video of the phone as the source of the next task. */
export async function chooseVideo(flow: SessionFlow, onPicked?: (video: PickedMedia) => void) {
  refuseNewWork(flow)
  await flow.exclusively(async (ended) => {
    const video = await flow.platform.chooseVideo()
    if (ended()) throw new Error('SESSION_CHANGED')
    const usable = fits(video, VIDEO_LIMIT) && Number.isFinite(video.duration) && video.duration > 0
    if (!usable) throw new Error('INVALID_VIDEO')
    onPicked?.(video)
    begin(flow, video, { fileId: 0, assetId: 0 })
    flow.progress = 0
  })
}

export function useVideoAsset(flow: SessionFlow, asset: AssetRecord) {
  refuseNewWork(flow)
  begin(flow, videoOf(asset), { fileId: asset.originalFileS3Id, assetId: asset.id })
  flow.progress = 100
}

/** Takes the asset of a restored record up again: what was uploaded before a crash need not be chosen again. */
export function reuseVideoAsset(flow: SessionFlow, asset: AssetRecord) {
  if (flow.video || flow.recovery?.assetId !== asset.id) return
  flow.video = videoOf(asset)
  flow.progress = 100
}

/** Brings the chosen video into the library. Each step that the service has confirmed is noted, so that none is repeated. */
export async function uploadVideo(flow: SessionFlow) {
  const { video, recovery } = flow
  if (flow.busy || !video || !recovery) throw new Error('NO_VIDEO')
  if (recovery.submitStarted) throw new Error('ALREADY_SUBMITTED')
  flow.refuseUnknown()
  await flow.exclusively(async (ended) => {
    const check = () => {
      if (ended()) throw new Error('SESSION_CHANGED')
      if (flow.uploadCancelled) throw new Error('UPLOAD_CANCELLED')
    }
    flow.uploading = true
    flow.uploadCancelled = false
    const ticket = await slotFor(flow, video, recovery)
    check()
    await fillSlot(flow, ticket, video.path, {
      check,
      hold: (transfer) => (flow.transfer = transfer),
      onProgress: (percent) => (flow.progress = percent),
    })
    check()
    flow.progress = 100
    const body = { name: video.name, duration: video.duration }
    const asset = await flow.api<{ id: number }>(`/file/app-upload/${ticket.fileId}/asset`, 'POST', body)
    recovery.assetId = asset.id
    flow.note()
  })
}

export function cancelUpload(flow: SessionFlow) {
  if (!flow.uploading) return
  flow.uploadCancelled = true
  flow.transfer?.cancel()
}

/** Uploads the portrait of a face swap. */
export async function uploadPortrait(flow: SessionFlow, onPicked?: (image: PickedMedia) => void) {
  const { chooseImage } = flow.platform
  if (flow.busy || !flow.owner || !chooseImage) throw new Error('BUSY')
  return flow.exclusively(async (ended) => {
    const check = () => {
      if (ended()) throw new Error('SESSION_CHANGED')
    }
    const image = await chooseImage()
    check()
    if (!fits(image, PORTRAIT)) throw new Error('INVALID_IMAGE')
    onPicked?.(image)
    const hold = (transfer: TransferHandle) => (flow.transfer = transfer)
    const fileId = await uploadFile(flow, 'image', image, { check, hold })
    return { fileId, path: image.path, size: image.size }
  })
}

function refuseNewWork(flow: SessionFlow) {
  if (flow.busy || !flow.owner) throw new Error('BUSY')
  flow.refuseUnknown()
}

function begin(flow: SessionFlow, video: PickedMedia, ids: Pick<SubmissionRecovery, 'fileId' | 'assetId'>) {
  flow.video = video
  flow.takeRecovery({ owner: flow.owner, ...ids, taskId: 0, submitStarted: false })
  flow.task = undefined
  flow.resultUrl = ''
  flow.note()
}

async function slotFor(flow: SessionFlow, { name, format, size }: PickedMedia, recovery: SubmissionRecovery) {
  if (recovery.fileId > 0) return flow.api<UploadTicket>(`/file/app-upload/${recovery.fileId}`)
  const ticket = await flow.api<UploadTicket>('/file/app-upload', 'POST', { name, format, size })
  recovery.fileId = ticket.fileId
  flow.note()
  return ticket
}

function videoOf(asset: AssetRecord): PickedMedia {
  const duration = Number(asset.timeSpan)
  if (!Number.isFinite(duration) || duration <= 0 || !isId(asset.id)) throw new Error('INVALID_VIDEO')
  const { format, size, width, height } = mediaInfoFromAsset(asset)
  return { path: '', name: asset.name, format, size, duration, width, height }
}

function fits({ format, size }: PickedMedia, limit: { formats: string[]; bytes: number }) {
  const sizeFits = Number.isInteger(size) && size >= 1 && size <= limit.bytes
  return sizeFits && limit.formats.includes(plainFormat(format))
}
