/** Where and how to send a file that the service accepts. */
export interface UploadTicket {
  fileId: number
  url: string
  formData: Record<string, string>
  expiresAt: string
  /** The service already holds the whole file. */
  complete: boolean
}

/** A local media file, chosen or recorded on the phone. */
export interface PickedMedia {
  path: string
  name: string
  /** Lower case, without a dot. */
  format: string
  /** Bytes. */
  size: number
  /** Seconds; 0 for images and files. */
  duration: number
  width?: number
  height?: number
  previewPath?: string
}

export type MediaKind = 'video' | 'audio' | 'image' | 'file'
/** What a picker is asked for. */
export type PickKind = Exclude<MediaKind, 'file'> | 'all'
export type PickedFile = PickedMedia & { kind: MediaKind }
/** Tells which files were picked and how many of them have been read, since reading large ones takes long. */
export type ReadingProgress = (files: Pick<PickedFile, 'name' | 'kind'>[], read: number) => void

/** Every reply of the service: code 0 is success, 201 means the credential is no longer valid. */
export interface ResponseEnvelope<T = unknown> {
  code: number
  message: string
  result: T
  /** Some lists tell beside their rows how many pages and rows there are. */
  pageTotal?: number
  totalCount?: number
}

export type HttpMethod = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
export type RequestBody = object | null | undefined

/** A transfer in flight. */
export interface TransferHandle<T = unknown> {
  done: Promise<T>
  cancel: () => void
}

/** One server-sent event. */
export interface StreamEvent {
  event: string
  data: string
  id: string
}

export interface RecordingHandle {
  done: Promise<PickedMedia>
  /** Ends the recording and keeps it. */
  stop: () => void
  /** Ends the recording and throws it away. */
  cancel: () => void
}

export type RecordingIssue = 'tooShort' | 'shortish' | 'tooQuiet' | 'mostlySilent'

export interface RecordingGrade {
  durationSec: number
  rmsDbfs: number
  /** Share of 20 ms windows with speech, 0 to 1. */
  speechRatio: number
  level: 'ok' | 'warn' | 'block'
  issues: RecordingIssue[]
}

/** A downloaded video, held as a temporary file until released. */
export interface VideoPreview {
  path: string
  width: number
  height: number
  duration: number
  release: () => void
}

/** One place in protected storage. Every operation fails with "SECURE_STORAGE_ERROR" when the store refuses. */
export interface SecureSlot {
  read: () => Promise<string | undefined>
  write: (text: string) => Promise<void>
  remove: () => Promise<void>
}

/** The crash-safe record of the one submission in hand. */
export interface SubmissionRecovery {
  owner: number
  fileId: number
  assetId: number
  taskId: number
  /** The submission may have reached the service. */
  submitStarted: boolean
  taskType?: number | null
  priorTaskIds?: number[] | null
  requestId?: string | null
  /** What was chosen with the video. */
  form?: object | null
}

export type AudioRenderMode = 'fullAudio' | 'dubbingOnly'
export type ExportDocument = { name: string } & ({ text: string } | { path: string })

/** The native video editor. Jobs and status events are JSON texts. */
export interface NativeEditorBridge {
  available: () => boolean
  exportProfiles?: () => Promise<string[]>
  open: (job: string, onStatus: (event: string) => void) => Promise<string>
  update: (sessionId: string, job: string) => Promise<string>
  attach: (sessionId: string, view: Element | null) => void
  play: (sessionId: string) => void
  pause: (sessionId: string) => void
  seek: (sessionId: string, positionMs: number) => void
  render: (sessionId: string, onProgress: (fraction: number) => void) => Promise<string>
  renderAudio?: (
    sessionId: string,
    mode: AudioRenderMode,
    onProgress: (fraction: number) => void,
  ) => Promise<string>
  exportDocuments?: (documents: ExportDocument[]) => Promise<boolean>
  cancel: (sessionId: string) => void
  close: (sessionId: string) => void
  releaseOutput: (path: string) => void
}

/**
 * Everything the app's logic needs from the phone and the service. Callers test an optional member before use and,
 * when it is missing, skip the step or fail with their own code.
 */
export interface PlatformAdapter {
  editor?: NativeEditorBridge
  supportGuestVault?: SecureSlot
  supportGuestId?: () => Promise<string>
  supportImage?: (
    sessionId: string,
    filePath: string,
    guestId: string,
    token: string,
  ) => Promise<ResponseEnvelope>
  secureSession?: SecureSlot
  secureSpeechSubmission?: (owner: number) => SecureSlot
  wechatAuthorize?: () => Promise<string>
  nativeOS?: () => string
  nativePaymentChannels?: (channels: string[]) => string[]
  payNative?: (channel: string, payload: string) => Promise<string>
  /** When a finger last came down on the screen or left it, in milliseconds since 1970. */
  touchedAt?: () => number
  inspectAudio?: (media: PickedMedia) => Promise<RecordingGrade | undefined>
  /**
   * The large drafts whose keys begin with `prefix`; `loadDraft` does not find them. They are written behind their caller's
   * back: a write that fails is told to `onUnwritten`, and what was stored must not be changed afterwards.
   */
  readLargeDrafts?: (
    owner: number,
    prefix: string,
    onUnwritten: () => void,
  ) => Promise<[key: string, draft: unknown][]>
  loadDraft?: (owner: number, key: string) => unknown
  storeDraft?: (owner: number, key: string, value: unknown) => void
  removeDraft?: (owner: number, key: string) => void
  /** Removes all that is kept for one user, whose account is gone. */
  forgetOwner?: (owner: number) => Promise<void>
  recordAudio?: (onStart: () => void) => RecordingHandle
  chooseFiles?: (kind: PickKind, count: number, onRead?: ReadingProgress) => Promise<PickedFile[]>
  chooseAlbum?: (kind: PickKind, count: number, onRead?: ReadingProgress) => Promise<PickedFile[]>
  request: <T = unknown>(
    path: string,
    method: HttpMethod,
    body: RequestBody,
    token: string,
    form: boolean,
  ) => Promise<ResponseEnvelope<T>>
  stream?: (
    path: string,
    method: HttpMethod,
    body: RequestBody,
    token: string,
    onEvent: (event: StreamEvent) => void,
  ) => TransferHandle
  chooseVideo: () => Promise<PickedMedia>
  chooseImage?: () => Promise<PickedMedia>
  holdUpload?: (onInterrupt: () => void) => () => void
  upload: (ticket: UploadTicket, path: string, onProgress: (percent: number) => void) => TransferHandle
  saveVideo: (url: string, name: string) => Promise<void>
  saveImage?: (url: string, name: string) => Promise<void>
  saveView?: (elementId: string) => Promise<void>
  openDocument?: (url: string) => Promise<void>
  exportAudio?: (url: string, name: string) => Promise<boolean>
  /** Gives the record only when its task is of one of these types. */
  load: (owner: number, taskTypes: number[]) => SubmissionRecovery | undefined
  store: (record: SubmissionRecovery) => void
  remove: (owner: number) => void
}
