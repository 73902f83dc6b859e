/** The signed-in user; the token is empty and the owner 0 when nobody is signed in. */
export interface SessionCredential {
  token: string
  owner: number
}

/** One service task as its submission follows it. */
export interface TaskStatus {
  id: number
  status: number
  progress?: number | null
  errorMessage?: string | null
}

/** How the result of a task may be fetched. */
export interface DownloadPlan {
  mode: string
  destFileS3Id: number
  fileName?: string | null
  fastDownloadAvailable: boolean
  requiresRender: boolean
  requiresClientFreshnessCheck: boolean
}

/** Why a task failed and whether it may be run again. */
export interface FailureInfo {
  code: string
  message: string
  category?: string | null
  retryable: boolean
  userActionRequired?: boolean | null
  specificMessage?: boolean | null
  messageEn?: string | null
}

export interface FailureFields {
  failureInfo?: FailureInfo | null
  /** A `FailureInfo` as JSON text. */
  retryInfo?: string | null
  errorMessage?: string | null
  failReason?: string | null
  asyncMsg?: string | null
}

/** A service task as listed and shown. */
export interface WorkRecord extends FailureFields {
  id: number
  assetId: number
  assetName: string
  taskType: number
  /** 0 running, 1 succeeded, 2 failed; 3 and 4 occur too. */
  status: number
  progress?: number | null
  /** Seconds as decimal text. */
  timeSpan?: string | number | null
  createTime?: string | null
  coverS3Id?: number | null
  originalFileS3Id?: number | null
  destFileS3Id?: number | null
  deletable?: boolean | null
  format?: string | null
  projectId?: number | null
  textPreview?: string | null
  destRtasrInfo?: string | null
  compositeProgressInfo?: unknown
  /** Speaker roles: 0 awaiting, 1 confirmed, 2 expired, 3 cancelled; absent for other tasks. */
  castStatus?: number | null
  workMode?: string | null
}

export type AssetKind = 'video' | 'audio' | 'image'

/** An asset of the user's library. */
export interface AssetRecord {
  id: number
  name: string
  kind: AssetKind
  /** Possibly with a leading dot. */
  format: string
  timeSpan: string | number
  size: number
  originalFileS3Id: number
  createTime?: string | null
  taskCount?: number | null
  projectId?: number | null
  /** The service's media description as JSON text. */
  mediaInnerParam?: string | null
  recentTasks?: WorkRecord[] | null
}

/** A voice of the catalogue or one of the user's own. */
export interface VoiceRecord {
  id: string
  name: string
  nameEn?: string | null
  langName: string
  lang?: string | null
  supportedLanguages?: string[] | null
  activationRequired?: boolean | null
  auditionUrl?: string | null
  status?: number | null
  tag?: string[] | null
  type?: number | null
  timbreUserId?: number | null
  remark?: string | null
  remarkEn?: string | null
  collected?: unknown
  collectCount?: number | null
  useCount?: number | null
  gender?: number | null
  ageRange?: number | null
  ageRangeStr?: string | null
  emotion?: number | null
  emotionStr?: string | null
  perceivedAgeTag?: string | null
  pitchTag?: string | null
  textureTags?: string[] | null
  identityVersion?: string | null
  sceneList?: number[] | null
  newArrival?: boolean | null
  categoryStrList?: string[] | null
  soonToExpire?: boolean | null
  lastUsedTime?: string | null
  expireTime?: string | null
  deleteTime?: string | null
  retentionExpired?: boolean | null
  failureReason?: string | null
  failureCode?: string | null
  canActivate?: boolean | null
  avatarUrl?: string | null
  audioS3Id?: unknown
  supportsEmotionOverride?: boolean | null
}

/** The user's plan, credits and voice-clone slots. */
export interface RightsRecord {
  hasActiveSubscription?: boolean | null
  remainingQuota: number
  packageRemainingQuota: number
  expireTime?: string | null
  specType?: number | null
  specInfo?: { name?: string } | null
  maxTimbreCloneQuota: number
  packageTimbreCloneQuota: number
  timbreCloneUsed: number
}

export interface StorageQuota {
  usedBytes: number
  totalBytes: number
}

/** The signed-in user as the service describes it. */
export interface UserRecord {
  id: number
  name?: string | null
  phone?: string | null
  email?: string | null
  wechatBound?: boolean | null
  hasPassword?: boolean | null
  [field: string]: unknown
}

/** The price of a task in credits. */
export interface CostQuote {
  cost: number
  remaining: number
  details: unknown[]
}

export interface PageResult<T> {
  records: T[]
  /** Records across all pages. */
  total: number
  current: number
  size: number
}

/** What media must meet to be used for a task. */
export interface MediaConstraint {
  /** Lower case, without a dot. */
  formats: string[]
  maxSizeMB: number
  minDuration?: number
  maxDuration?: number
  maxWidth?: number
  maxHeight?: number
  /** The source video of a head or person swap. */
  replacement?: boolean
}

/** The service's video limits of one task type. */
export interface MediaLimits {
  size?: number
  /** Milliseconds. */
  duration?: number
  batchLimit: number
}

export interface MediaInfo {
  format: string
  size: number
  duration?: number
  width?: number
  height?: number
}
