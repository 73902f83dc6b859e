import type { PickedMedia, SubmissionRecovery, UploadTicket } from '@/platform/types'
import { fastResult } from './fastResult'
import { mediaInfoFromAsset, plainFormat } from './mediaConstraints'
import { arrivedEarlier, findPaid, sendPaid, submissionPath, taskIdOf } from './paidSubmission'
import { videoWork } from './PaidWorks'
import type { AssetRecord, CostQuote, PageResult, TaskStatus, WorkRecord } from './records'
import { SignedSession } from './SignedSession'
import { taskQuoteBody, type TaskFields } from './taskQuoteBody'
import { ERASE, FACE_SWAP, TRANSLATIONS, VIDEO_TASKS } from './taskTypes'
import { fillSlot, uploadFile } from './uploadFile'
import { isCredits } from './valueChecks'

const VIDEO_LIMIT = { formats: ['mp4', 'mov', 'm4v', 'webm'], bytes: 1_073_741_824 }
const PORTRAIT = { formats: ['jpg', 'jpeg', 'png'], bytes: 20_971_520 }
const TASKS_PER_PAGE = 100

export interface FreeQuota {
  needPay: boolean
  enabled: boolean
  remaining: number
}

/** What the create screen submits: the task's fields, the consent and the credits that the user confirmed. */
export type SubmissionInput = TaskFields & {
  imageS3Id?: number
  portraitAgreed?: boolean
  confirmedCost?: number
}

/**
 * One video task at a time: choose, upload, submit, follow, save. What the service has confirmed stands in the recovery
 * record at once, so that no crash and no lost reply starts or charges a task twice.
 */
export abstract class TaskWorkbench extends SignedSession {
  /** The pending speech submission of a record whose task became known is forgotten. */
  abstract clearPendingSpeech(owner: number): Promise<void>

  async choose(onPicked?: (video: PickedMedia) => void) {
    this.#refuseNewWork()
    await this.exclusively(async () => {
      const ended = this.sessionEnded()
      const video = await this.platform.chooseVideo()
      if (ended()) throw new Error('SESSION_CHANGED')
      const usable = fits(video, VIDEO_LIMIT) && Number.isFinite(video.duration) && video.duration > 0
      if (!usable) throw new Error('INVALID_VIDEO')
      onPicked?.(video)
      this.#begin(video, { fileId: 0, assetId: 0 })
      this.progress = 0
    })
  }

  useAsset(asset: AssetRecord) {
    this.#refuseNewWork()
    this.#begin(videoOf(asset), { fileId: asset.originalFileS3Id, assetId: asset.id })
    this.progress = 100
  }

  /** Takes the asset of a restored record up again: what was uploaded before a crash need not be chosen again. */
  reuseAsset(asset: AssetRecord) {
    if (this.video || this.recovery?.assetId !== asset.id) return
    this.video = videoOf(asset)
    this.progress = 100
  }

  async upload() {
    const { video, recovery } = this
    if (this.busy || !video || !recovery) throw new Error('NO_VIDEO')
    if (recovery.submitStarted) throw new Error('ALREADY_SUBMITTED')
    this.refuseUnknown()
    await this.exclusively(async () => {
      const replaced = this.recordReplaced()
      const check = () => {
        if (replaced()) throw new Error('SESSION_CHANGED')
        if (this.uploadCancelled) throw new Error('UPLOAD_CANCELLED')
      }
      this.uploading = true
      this.uploadCancelled = false
      try {
        const ticket = await this.#ticket(video, recovery)
        check()
        await fillSlot(this, ticket, video.path, {
          check,
          hold: (transfer) => (this.transfer = transfer),
          onProgress: (percent) => (this.progress = percent),
        })
        check()
        this.progress = 100
        const body = { name: video.name, duration: video.duration }
        const asset = await this.api<{ id: number }>(`/file/app-upload/${ticket.fileId}/asset`, 'POST', body)
        if (replaced()) throw new Error('SESSION_CHANGED')
        recovery.assetId = asset.id
        this.note()
      } finally {
        if (!replaced()) {
          this.uploading = false
          this.transfer = undefined
        }
      }
    })
  }

  cancelUpload() {
    if (!this.uploading) return
    this.uploadCancelled = true
    this.transfer?.cancel()
  }

  /** Forgets the current work, here and on the device. */
  startDraft() {
    if (this.busy) throw new Error('BUSY')
    this.refuseUnknown()
    if (this.owner) this.platform.remove(this.owner)
    this.forgetWork()
  }

  /** A submission may have reached the service, which has not named its task yet. */
  get submissionUnknown() {
    return Boolean(this.recovery?.submitStarted && !this.recovery.taskId)
  }

  /**
   * Gives up a submission that the service does not know. The request id stays with the record, so that sending again can
   * never charge twice.
   */
  giveUpSubmission() {
    const { recovery } = this
    if (this.busy) throw new Error('BUSY')
    if (!recovery || !this.submissionUnknown || !this.unclaimed) throw new Error('SUBMIT_UNKNOWN')
    // Another tab may have found its task meanwhile.
    recovery.taskId = this.paid.taskOf(recovery.requestId ?? '')
    recovery.submitStarted = recovery.taskId > 0
    this.note()
    this.unclaimed = false
    this.recoveryError = ''
  }

  /** Uploads the portrait of a face swap. */
  async uploadImage(onPicked?: (image: PickedMedia) => void) {
    const { chooseImage } = this.platform
    if (this.busy || !this.owner || !chooseImage) throw new Error('BUSY')
    return this.exclusively(async () => {
      const ended = this.sessionEnded()
      const check = () => {
        if (ended()) throw new Error('SESSION_CHANGED')
      }
      const image = await chooseImage()
      check()
      if (!fits(image, PORTRAIT)) throw new Error('INVALID_IMAGE')
      onPicked?.(image)
      const fileId = await uploadFile(this, 'image', image, {
        check,
        hold: (transfer) => (this.transfer = transfer),
      })
      return { fileId, path: image.path }
    })
  }

  quota(stage = 'submit') {
    return this.api<FreeQuota>(`/task/erase/free-quota?stage=${stage}`)
  }

  async submit(input: SubmissionInput) {
    const { recovery } = this
    if (this.busy || !recovery || recovery.assetId <= 0) throw new Error('NO_ASSET')
    if (recovery.submitStarted) throw new Error('ALREADY_SUBMITTED')
    this.refuseUnknown()
    await this.exclusively(async () => {
      const replaced = this.recordReplaced()
      const { portraitAgreed, confirmedCost, ...fields } = input
      const taskType = Number(input.taskType)
      await this.#checkTask(taskType, input)
      await this.#checkPrice(taskType, input)
      if (replaced()) throw new Error('SESSION_CHANGED')

      const work = videoWork(taskType, { id: recovery.assetId, size: this.video?.size }, input.destLang)
      const requestId = await this.requestIdFor(work)
      if (replaced()) throw new Error('SESSION_CHANGED')
      Object.assign(recovery, { requestId, taskType })
      const taskId = await sendPaid(this.paid, {
        work,
        requestId,
        mark: (started) => {
          recovery.submitStarted = started
          this.remember()
        },
        lookUp: () => this.api(submissionPath(requestId)),
        send: () =>
          this.api('/task/submissions', 'POST', {
            task: { assetId: recovery.assetId, ...fields },
            requestId,
            authorizedCredits: confirmedCost,
          }),
      })
      if (replaced()) throw new Error('SESSION_CHANGED')
      recovery.taskId = taskId
      this.note()
      // The task exists and is paid, so a failure to fetch it is no failure of the submission.
      await this.refresh().catch(() => {})
    })
  }

  async refresh() {
    const { recovery } = this
    if (!recovery) return
    const replaced = this.recordReplaced()
    if (this.submissionUnknown) {
      const taskId = recovery.requestId
        ? await this.#lookUp(recovery.requestId, replaced)
        : await this.#newTask(recovery)
      if (replaced()) return
      if (!taskId) throw new Error('SUBMIT_UNKNOWN')
      recovery.taskId = taskId
      this.unclaimed = false
      if (recovery.requestId) await this.clearPendingSpeech(recovery.owner)
      if (replaced()) return
      this.note()
    }
    if (!recovery.taskId) return
    const task = await this.api<TaskStatus>(`/task/${recovery.taskId}`)
    if (!replaced()) this.task = task
  }

  /** Every task of one type that was made from an asset. */
  async taskIds(assetId: number, taskType: number) {
    const ids: number[] = []
    for (let page = 1; ; page++) {
      const path = `/task/list?assetId=${assetId}&taskType=${taskType}&page=${page}&size=${TASKS_PER_PAGE}`
      const { records, total } = await this.api<PageResult<WorkRecord>>(path)
      ids.push(...records.map((record) => record.id))
      if (records.length < TASKS_PER_PAGE || (total && ids.length >= total)) return ids
    }
  }

  async result() {
    const { recovery } = this
    if (!recovery || this.task?.status !== 1) throw new Error('RESULT_NOT_READY')
    const replaced = this.recordReplaced()
    const result = await fastResult(this, recovery.taskId)
    if (replaced()) throw new Error('RESULT_NOT_READY')
    this.resultUrl = result.url
    return result
  }

  async save() {
    if (this.busy) throw new Error('BUSY')
    await this.exclusively(async () => {
      const { url, name } = await this.result()
      await this.platform.saveVideo(url, name)
    })
  }

  /** The id to send a work under. Fails when an earlier request for it has arrived after all. */
  protected async requestIdFor(work: string) {
    const requestId = this.paid.requestId(work, this.recovery?.requestId ?? undefined)
    const lookUp = () => this.api(submissionPath(requestId))
    if (await arrivedEarlier(this.paid, requestId, lookUp)) throw new Error('ARRIVED_EARLIER')
    return requestId
  }

  #refuseNewWork() {
    if (this.busy || !this.owner) throw new Error('BUSY')
    this.refuseUnknown()
  }

  /** Takes up a submission that another tab has left open, in place of this tab's video. */
  takeUpOpen() {
    const open = this.openElsewhere()
    if (!open) return
    this.video = undefined
    this.takeRecovery(open)
  }

  /** An open submission comes first. */
  protected refuseUnknown() {
    this.takeUpOpen()
    if (this.submissionUnknown) throw new Error('SUBMIT_UNKNOWN')
  }

  #begin(video: PickedMedia, ids: Pick<SubmissionRecovery, 'fileId' | 'assetId'>) {
    this.video = video
    this.takeRecovery({ owner: this.owner, ...ids, taskId: 0, submitStarted: false })
    this.task = undefined
    this.resultUrl = ''
    this.note()
  }

  async #ticket({ name, format, size }: PickedMedia, recovery: SubmissionRecovery) {
    if (recovery.fileId > 0) return this.api<UploadTicket>(`/file/app-upload/${recovery.fileId}`)
    const replaced = this.recordReplaced()
    const ticket = await this.api<UploadTicket>('/file/app-upload', 'POST', { name, format, size })
    if (replaced()) throw new Error('SESSION_CHANGED')
    recovery.fileId = ticket.fileId
    this.note()
    return ticket
  }

  async #checkTask(taskType: number, { imageS3Id, portraitAgreed, originalLang, destLang }: SubmissionInput) {
    if (!VIDEO_TASKS.includes(taskType)) throw new Error('INVALID_TOOL')
    if (taskType === ERASE && (await this.quota()).needPay) throw new Error('PAYMENT_NOT_READY')
    if (taskType === FACE_SWAP && (!imageS3Id || portraitAgreed !== true)) throw new Error('CONSENT_REQUIRED')
    const sameLanguage = !originalLang || !destLang || originalLang === destLang
    if (TRANSLATIONS.includes(taskType) && sameLanguage) throw new Error('INVALID_LANGUAGE')
  }

  async #checkPrice(taskType: number, input: SubmissionInput) {
    const body = taskQuoteBody({ ...input, taskType }, this.video?.duration ?? 0)
    const { cost, remaining } = await this.api<CostQuote>('/user/right/take/off/right/describe', 'POST', body)
    const enough = Number.isFinite(cost) && cost >= 0 && Number.isFinite(remaining) && remaining >= cost
    if (!enough) throw new Error('INSUFFICIENT_CREDITS')
    const confirmed = input.confirmedCost
    if (!isCredits(confirmed) || cost > confirmed) throw new Error('QUOTE_CHANGED')
  }

  async #lookUp(requestId: string, replaced: () => boolean) {
    const taskId = await findPaid(this.paid, requestId, () => this.api(submissionPath(requestId)))
    if (!replaced()) this.unclaimed = !taskId
    return taskId
  }

  /** The one task that appeared since the submission, for records that hold no request id. */
  async #newTask({ assetId, taskType, priorTaskIds }: SubmissionRecovery) {
    const ids = await this.taskIds(assetId, taskType ?? ERASE)
    const fresh = ids.filter((id) => !priorTaskIds?.includes(id))
    return fresh.length === 1 ? fresh[0]! : 0
  }
}

function videoOf(asset: AssetRecord): PickedMedia {
  const duration = Number(asset.timeSpan)
  if (!Number.isFinite(duration) || duration <= 0 || !taskIdOf(asset.id)) throw new Error('INVALID_VIDEO')
  const { format, size, width, height } = mediaInfoFromAsset(asset)
  return { path: '', name: asset.name, format, size, duration, width, height }
}

function fits({ format, size }: PickedMedia, limit: { formats: string[]; bytes: number }) {
  const sizeFits = Number.isInteger(size) && size >= 1 && size <= limit.bytes
  return sizeFits && limit.formats.includes(plainFormat(format))
}
