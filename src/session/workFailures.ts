import { localizedMessage } from '@/i18n/texts'
import { parseJsonObject } from './jsonValues'
import type { FailureFields, FailureInfo, WorkRecord } from './records'
import { SPEECH_TASKS } from './taskTypes'

/** Head swap and video dubbing are never offered for a new run. */
const NON_RETRYABLE_TASK_TYPES = [19, 55]

const RETRYABLE_CODES = new Set([
  'ocrTimeout',
  'modelFailure',
  'unknown',
  'SYSTEM_BUSY',
  'PROVIDER_TIMEOUT',
  'PROVIDER_UNAVAILABLE',
  'PROVIDER_TASK_ABANDONED',
  'TASK_CANCELLED',
  'PROVIDER_QUOTA_EXHAUSTED',
  'UPLOAD_DOWNLOAD_FAILED',
  'INTERNAL_SERVICE_ERROR',
])

/** What a free failure text is about; the first match wins. */
const KEYWORD_CLASSES: [code: string, pattern: RegExp][] = [
  ['audioMissing', /audio|音频|asr/],
  ['textAudit', /audit|审核|敏感/],
  ['ocrTimeout', /ocr/],
  ['creditsInsufficient', /credit|积分/],
  ['modelFailure', /model|模型/],
]

const PREVIEW_LENGTH = 60
const NAME_LENGTH = 24

export function parseFailureInfo(text: string): FailureInfo | undefined {
  const parsed = parseJsonObject(text)
  if (typeof parsed.code !== 'string' || typeof parsed.message !== 'string') return undefined
  return {
    code: parsed.code,
    message: parsed.message,
    category: typeof parsed.category === 'string' ? parsed.category : 'INTERNAL',
    retryable: Boolean(parsed.retryable),
    userActionRequired: Boolean(parsed.userActionRequired),
    specificMessage: Boolean(parsed.specificMessage),
    messageEn: typeof parsed.messageEn === 'string' ? parsed.messageEn : undefined,
  }
}

export function failureInfoOf({ failureInfo, retryInfo }: FailureFields) {
  if (failureInfo?.code && failureInfo.message) return failureInfo
  return retryInfo ? parseFailureInfo(retryInfo) : undefined
}

export function workFailureCode(work: FailureFields) {
  const code = failureInfoOf(work)?.code
  if (code) return code
  // The service may send its missing value as the text "null".
  const retryInfo = work.retryInfo === 'null' ? undefined : work.retryInfo
  const text = retryInfo ?? work.failReason ?? work.asyncMsg ?? work.errorMessage
  if (!text) return 'unknown'
  const parsed = parseFailureInfo(text)?.code
  const lower = text.toLowerCase()
  return parsed || (KEYWORD_CLASSES.find(([, pattern]) => pattern.test(lower))?.[0] ?? 'unknown')
}

export function isRetryable(work: FailureFields & { taskType?: number }) {
  if (NON_RETRYABLE_TASK_TYPES.includes(work.taskType ?? 0)) return false
  const info = failureInfoOf(work)
  return info ? info.retryable : RETRYABLE_CODES.has(workFailureCode(work))
}

/** Fills the preview text and the true duration of speech works, which the service sends incomplete. */
export function normalizeSpeechWork(work: WorkRecord): WorkRecord {
  if (!SPEECH_TASKS.includes(work.taskType)) return work
  const copy = { ...work }
  if (!copy.textPreview?.trim() && typeof copy.destRtasrInfo === 'string') {
    copy.textPreview = copy.destRtasrInfo.trim().slice(0, PREVIEW_LENGTH)
  }
  const milliseconds = copy.status === 1 ? resultMilliseconds(copy) : 0
  if (milliseconds) copy.timeSpan = String(milliseconds / 1000)
  return copy
}

/** The length of the current result file, or 0 when the details belong to an older one. */
function resultMilliseconds({ compositeProgressInfo, destFileS3Id }: WorkRecord) {
  try {
    const info =
      typeof compositeProgressInfo === 'string' ? JSON.parse(compositeProgressInfo) : compositeProgressInfo
    const length = info?.audioDurationMs
    const current = Number(destFileS3Id) > 0 && info?.originDestAudioS3Id === destFileS3Id
    return current && Number.isInteger(length) && length > 0 ? Number(length) : 0
  } catch {
    return 0
  }
}

export function workDisplayName(work: WorkRecord, locale: string) {
  const { assetName, textPreview } = normalizeSpeechWork(work)
  if (assetName) return assetName
  const preview = textPreview?.trim()
  if (!preview) return localizedMessage('workRecords.unnamedWork', locale)
  return preview.length > NAME_LENGTH ? `${preview.slice(0, NAME_LENGTH)}…` : preview
}
