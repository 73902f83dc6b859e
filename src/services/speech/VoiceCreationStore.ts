import { releaseMedia } from '@/platform/mediaFiles'
import type { PickedMedia, RecordingGrade, RecordingHandle, TransferHandle } from '@/platform/types'
import type { AccountLibrary } from '@/session/AccountLibrary'
import { isRefusal } from '@/session/isRefusal'
import { isUserCancelled, USER_CANCELLED } from '@/session/isUserCancelled'
import { Latest } from '@/session/Latest'
import { plainFormat } from '@/session/mediaConstraints'
import { messageOf } from '@/session/messageOf'
import { Model } from '@/session/Model'
import type { AssetRecord } from '@/session/records'
import { uploadFile } from '@/session/uploadFile'
import { whileBusy } from '@/session/writeAlone'
import { CLONE_FORMATS, isNewVoiceName, RECORDED_FORMATS, uploadKind, validateAudio } from './cloneRules'
import {
  designCandidates,
  expandedDescription,
  isVoiceDescription,
  previewUrls,
  saveCandidate,
  type DesignGender,
  type VoiceDesignCandidate,
} from './voiceDesign'
import { VoiceSubmission } from './VoiceSubmission'

type AudioSource = 'upload' | 'library' | 'record'
type Wizard = 'clone' | 'design'

const UNTOUCHED = { step: 0, name: '', description: '' }

export interface VoiceCloneStatus {
  status: number
  /** Training has ended, with or without success. */
  settled: boolean
  usable: boolean
  /** "PENDING" while the sample of a usable voice is still being made. */
  auditionStatus?: string | null
  auditionUrl?: string | null
  failureReason?: string | null
}

/** The two wizards that make a voice: from a clip, and from a description. */
export class VoiceCreationStore extends Model {
  mode: Wizard = 'clone'
  /** Clone: clip, name and consent, status. Design: description, candidates, name. */
  step = 0
  name = ''
  description = ''
  busy = false
  error = ''

  agreed = false
  /** The clip to clone; one from the library has no path. */
  audio: PickedMedia | null = null
  audioSource: AudioSource = 'upload'
  /** 0 while the clip is not uploaded. */
  audioFileId = 0
  precheck: RecordingGrade | null = null
  /** Percent of the upload. */
  progress = 0
  recording = false
  /** Milliseconds since 1970; 0 until the microphone is open. */
  recordStartedAt = 0
  cloneId = ''
  cloneStatus: VoiceCloneStatus | null = null
  /** The service has refused the last look at the clone, as it does for one that was deleted meanwhile. */
  statusUnknown = false
  readonly submission: VoiceSubmission

  gender: DesignGender = ''
  /** The language that the candidates speak. */
  language = 'zh'
  candidates: VoiceDesignCandidate[] = []
  selected: VoiceDesignCandidate | null = null
  /** The candidates' addresses, by artifact id. */
  urls: Record<string, string> = {}
  regenerateCount = 0
  readonly designSubmission: VoiceSubmission
  /** The candidate that was sent to be saved last. */
  #sentCandidate = ''

  /** Where the wizard that doesn't show was left. */
  #left = { ...UNTOUCHED }
  readonly #wizard = new Latest()
  #recordingTask: RecordingHandle | undefined
  #transfer: TransferHandle | undefined
  /** The recordings and picks on the device, refused ones too; a replaced one may still be on its way to the service. */
  readonly #files: string[] = []

  constructor(private readonly library: AccountLibrary) {
    super()
    this.submission = new VoiceSubmission(library, 'voice-clone')
    this.designSubmission = new VoiceSubmission(library, 'voice-design')
  }

  get pending() {
    return this.submission.pending
  }

  /** The submitted clone, or its sample, is still being made. */
  get clonePending() {
    const status = this.cloneStatus
    return this.cloneId !== '' && (!status?.settled || (status.usable && status.auditionStatus === 'PENDING'))
  }

  /** The submitted clone has failed, or the service tells nothing of it any more. */
  get cloneLost() {
    return !this.cloneStatus?.usable && (this.statusUnknown || this.cloneStatus?.settled === true)
  }

  /** Turns to one of the wizards, which goes on where it was left. */
  switchMode(mode: Wizard) {
    if (mode === this.mode) return
    const { step, name, description } = this
    Object.assign(this, this.#left, { mode, error: '' })
    this.#left = { step, name, description }
  }

  restore() {
    this.submission.restore()
    this.designSubmission.restore()
  }

  async quota(stage: 'view' | 'submit' = 'view') {
    const { needPay } = await this.library.api<{ needPay: boolean }>(
      `/user/timbre/info/clone-quota?stage=${stage}`,
    )
    if (needPay) throw new Error('VOICE_QUOTA_FULL')
  }

  choose() {
    return this.#action(async (current) => {
      const { platform } = this.library
      if (!platform.chooseFiles) throw new Error('FILE_PICKER_UNAVAILABLE')
      const [file] = await platform.chooseFiles('all', 1)
      await this.#takeClip(file, 'upload', current)
    })
  }

  useAsset({ name, format, size, timeSpan, originalFileS3Id }: AssetRecord) {
    const clip = { path: '', name, format: plainFormat(format), size, duration: Number(timeSpan) }
    validateAudio(clip)
    this.audio = clip
    this.audioFileId = originalFileS3Id
    this.audioSource = 'library'
    this.precheck = null
    this.error = ''
  }

  /** Starts a recording, or ends the running one. It is kept unless the microphone is still asked for. */
  async record() {
    if (this.recording) return this.recordStartedAt ? this.#recordingTask?.stop() : this.stopRecording()
    const current = this.#wizard.follow()
    const { platform } = this.library
    this.recording = true
    this.recordStartedAt = 0
    this.error = ''
    try {
      if (!platform.recordAudio) throw new Error('RECORDING_UNAVAILABLE')
      this.#recordingTask = platform.recordAudio(() => {
        if (current()) this.recordStartedAt = Date.now()
      })
      await this.#takeClip(await this.#recordingTask.done, 'record', current)
    } catch (error) {
      if (current() && messageOf(error) !== 'RECORDING_CANCELLED') this.error = messageOf(error)
    } finally {
      if (current()) this.recording = false
    }
  }

  /** Throws the running recording away. */
  stopRecording() {
    if (this.recording) this.#recordingTask?.cancel()
  }

  async submitClone() {
    this.submission.refuseWhilePending()
    // The consent is for this clip; another may be chosen while it is on its way.
    const { audio: clip, audioSource, audioFileId, name, description } = this
    if (!this.agreed || !isNewVoiceName(name) || !clip) throw new Error('CONSENT_REQUIRED')
    await this.#action(async (current) => {
      this.progress = 0
      await this.quota('submit')
      const audioS3Id = audioFileId || (await this.#upload(clip, current))
      const { format } = clip
      const order = { name: name.trim(), remark: description || undefined, audioS3Id, format, audioSource }
      const clone = async () => {
        const path = '/user/timbre/info/saveUpdate'
        const id = await this.library.api<string | number | null>(path, 'POST', order)
        if (!id) throw new Error('CLONE_SUBMISSION_UNKNOWN')
        return String(id)
      }
      await this.#follow(await this.submission.send({ audioS3Id }, clone))
    })
  }

  /** Looks for the voice of an unconfirmed clone. A design that is under way stays as it is. */
  async recover() {
    await this.#follow(await this.submission.find())
  }

  async refreshClone() {
    if (!this.cloneId) return
    const current = this.#wizard.follow()
    const path = `/user/timbre/info/clone-status?timbreId=${encodeURIComponent(this.cloneId)}`
    const status = await this.library.api<VoiceCloneStatus>(path).catch((error: unknown) => {
      // A lost line says nothing of the clone, which is still being made: another try would take a slot of its own.
      if (current() && isRefusal(error)) this.statusUnknown = true
      throw error
    })
    if (!current()) return
    const justSettled = status.settled && !this.cloneStatus?.settled
    this.cloneStatus = status
    this.statusUnknown = false
    if (justSettled) await this.#reloadSlots()
  }

  async generate() {
    const { description, gender, language } = this
    if (!isVoiceDescription(description)) throw new Error('INVALID_VOICE_DESCRIPTION')
    await this.#action(async () => {
      await this.quota('submit')
      this.candidates = await designCandidates(this.library, { description, gender, language })
      this.selected = null
      this.step = 1
      this.urls = await previewUrls(this.library, this.candidates)
    })
  }

  candidateUrl({ artifactId, audioUrl, audioBase64, mediaType }: VoiceDesignCandidate) {
    const embedded = audioBase64 ? `data:${mediaType || 'audio/mpeg'};base64,${audioBase64}` : ''
    return this.urls[artifactId ?? ''] || audioUrl || embedded
  }

  /** A whole description from a short idea. */
  async assist(userInput: string) {
    if (!userInput.trim()) throw new Error('INVALID_VOICE_DESCRIPTION')
    return expandedDescription(this.library, userInput)
  }

  async saveDesign() {
    this.designSubmission.refuseWhilePending()
    const { selected, name, description } = this
    if (!selected || !isNewVoiceName(name) || !isVoiceDescription(description))
      throw new Error('INVALID_NAME')
    await this.#action(async () => {
      await this.quota('submit')
      this.#sentCandidate = selected.generatedVoiceId
      const save = () => saveCandidate(this.library, selected, name, description)
      await this.designSubmission.send({ designName: name.trim() }, save)
      await this.#reloadSlots()
    })
  }

  /** Looks for the voice of an unconfirmed design. The wizard ends with it, unless another design is under way. */
  async recoverDesign() {
    await this.designSubmission.find()
    const designing = this.busy && this.mode === 'design'
    if (!designing && this.selected?.generatedVoiceId === this.#sentCandidate) this.clearDesign()
    await this.#reloadSlots()
  }

  clear() {
    this.clearClone()
    this.clearDesign()
    this.submission.clear()
    this.designSubmission.clear()
  }

  /** Turns away from the submitted clone. What a lost one was made from stays for another try. */
  leaveClone() {
    if (!this.cloneLost) return this.clearClone()
    this.#forgetClone()
    this.#placeOf('clone').step = 0
  }

  clearClone() {
    this.stopRecording()
    this.#forgetClone()
    this.#transfer?.cancel()
    for (const path of this.#files.splice(0)) void releaseMedia(path)
    Object.assign(this.#placeOf('clone'), UNTOUCHED)
    this.audioFileId = this.recordStartedAt = 0
    this.error = ''
    this.audio = this.precheck = null
    this.recording = false
  }

  clearDesign() {
    Object.assign(this.#placeOf('design'), UNTOUCHED)
    this.gender = ''
    this.selected = null
    this.candidates = []
    this.regenerateCount = 0
    this.urls = {}
  }

  #forgetClone() {
    this.#wizard.drop()
    this.cloneId = ''
    this.cloneStatus = null
    this.agreed = this.busy = this.statusUnknown = false
  }

  #placeOf(wizard: Wizard) {
    return wizard === this.mode ? this : this.#left
  }

  async #action(body: (current: () => boolean) => Promise<void>) {
    if (this.busy) throw new Error('BUSY')
    const current = this.#wizard.follow()
    this.error = ''
    try {
      await whileBusy(this, current, body)
    } catch (error) {
      if (current() && !isUserCancelled(error)) this.error = messageOf(error)
      // An earlier voice that has turned up has taken a slot.
      if (messageOf(error) === 'CLONE_ARRIVED_LATE') await this.#reloadSlots()
      throw error
    }
  }

  async #takeClip(clip: PickedMedia | undefined, source: AudioSource, current: () => boolean) {
    if (clip) this.#files.push(clip.path)
    validateAudio(clip, source === 'record' ? RECORDED_FORMATS : CLONE_FORMATS)
    const grade = await this.library.platform.inspectAudio?.(clip)
    if (!current()) return
    this.precheck = grade ?? null
    this.audio = clip
    this.audioSource = source
    this.audioFileId = 0
  }

  async #upload(clip: PickedMedia, current: () => boolean) {
    const file = { ...clip, kind: uploadKind(clip.format) }
    const fileId = await uploadFile(this.library, 'media', file, {
      check: () => {
        if (!current()) throw new Error(USER_CANCELLED)
      },
      hold: (transfer) => (this.#transfer = transfer),
      onProgress: (percent) => (this.progress = percent),
    })
    if (this.audio?.path === clip.path) this.audioFileId = fileId
    return fileId
  }

  /** Shows the status of a clone that the service has accepted. */
  async #follow(id: string | undefined) {
    if (!id) return
    this.stopRecording()
    if (id !== this.cloneId) this.cloneStatus = null
    this.cloneId = id
    this.#placeOf('clone').step = 2
    this.error = ''
    void this.#reloadSlots()
    // The clone is made whatever this look brings, and polling looks again.
    await this.refreshClone().catch(() => {})
  }

  /** The voice exists, also when the new count can't be fetched. */
  #reloadSlots() {
    return this.library.account().catch(() => {})
  }
}
