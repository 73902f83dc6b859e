import { localizedMessage, lookupText, textOf } from '@/i18n/texts'
import { requestErrorText } from '@/platform/request'
import { ServiceError } from '@/platform/ServiceError'
import { PartlyPaid } from '@/services/tasks/PaidQueue'
import { workFailureText } from '@/services/tasks/workTexts'
import { messageOf } from '@/session/messageOf'
import { WorkFailure } from '@/session/WorkFailure'
import { ACCOUNT_ERROR_TEXT_KEYS } from './account/accountErrors'

/** The app's own failure codes and the flat texts that explain them. */
export const ERROR_TEXT_KEYS: Record<string, string> = {
  LOGIN_REQUIRED: 'loginRequired',
  SESSION_CHANGED: 'sessionChanged',
  PAYMENT_NOT_READY: 'paidBlocked',
  WEB_EDITOR_REQUIRED: 'webExport',
  CONSENT_REQUIRED: 'consentNeeded',
  INVALID_LANGUAGE: 'invalidLanguage',
  BATCH_LIMIT_EXCEEDED: 'batchLimitExceeded',
  INVALID_IMAGE: 'invalidImage',
  INVALID_VIDEO: 'invalidAsset',
  INSUFFICIENT_CREDITS: 'insufficient',
  QUOTE_CHANGED: 'quoteChanged',
  SUBMIT_UNKNOWN: 'pendingHint',
  ARRIVED_EARLIER: 'submissionArrivedEarlier',
  SECURE_STORAGE_ERROR: 'speechRecoveryStorageFailed',
  ALREADY_SUBMITTED: 'pendingHint',
  UPLOAD_CANCELLED: 'cancelUpload',
  RESULT_NOT_READY: 'processing',
  BUSY: 'videoGeneration.busy',
  NO_ASSET: 'chooseSource',
  NO_VIDEO: 'chooseSource',
}

/** Failures of files and media; nobody should have to read a code. */
const MEDIA_TEXT_KEYS: Record<string, string> = {
  AUDIO_EXPORT_FORMAT_UNKNOWN: 'audioFormatUnknown',
  EDITOR_DOCUMENT_EXPORT_FAILED: 'fileSaveFailed',
  EXPORT_UNAVAILABLE: 'fileSaveFailed',
  IMAGE_EXPORT_UNAVAILABLE: 'fileSaveFailed',
  DOWNLOAD_FAILED: 'detailMediaFailed',
  INVALID_ASSET: 'invalidAsset',
  INVALID_MEDIA: 'invalidAsset',
  MEDIA_DURATION_UNAVAILABLE: 'invalidAsset',
  UPLOAD_FAILED: 'uploadFailedRetry',
  INVALID_SPEECH: 'speechInvalid',
  SPEECH_FAILED: 'speechFailed',
  TRANSLATION_EMPTY: 'speechTranslationEmpty',
  QUOTE_UNAVAILABLE: 'invalidDuration',
}

const CREATION_ERROR_KEYS: Record<string, string> = {
  INVALID_CLONE_AUDIO: 'cloneAudioLimits',
  INVALID_CLONE_FORMAT: 'cloneFormats',
  VOICE_QUOTA_FULL: 'voiceQuotaFull',
  CLONE_SUBMISSION_UNKNOWN: 'clonePending',
  CLONE_ARRIVED_LATE: 'cloneArrivedLate',
  RECORDING_UNAVAILABLE: 'recordingUnavailable',
  RECORDING_INTERRUPTED: 'recordingInterrupted',
  FILE_PICKER_UNAVAILABLE: 'filePickerUnavailable',
  INVALID_VOICE_DESCRIPTION: 'voiceDescriptionInvalid',
  NO_VOICE_CANDIDATES: 'voiceNoCandidates',
}

/** A failure, or the message that a model kept of one, in the user's words. */
export function errorText(error: unknown, locale: string): string {
  const reason = error instanceof WorkFailure && workFailureText(error.work, locale)
  if (reason) return reason
  if (error instanceof PartlyPaid) {
    const names = new Intl.ListFormat(locale).format(error.names)
    return localizedMessage(error.textKey, locale, { names, reason: errorText(error.cause, locale) })
  }
  const message = messageOf(error)
  if (error instanceof ServiceError && error.code === 201) return lookupText('sessionExpired', locale)
  if (message.startsWith('modal.')) return localizedMessage(message, locale)
  if (message.startsWith('UPLOAD_HTTP_')) return lookupText('uploadFailedRetry', locale)
  const keys = { ...ERROR_TEXT_KEYS, ...MEDIA_TEXT_KEYS, ...CREATION_ERROR_KEYS, ...ACCOUNT_ERROR_TEXT_KEYS }
  if (Object.hasOwn(keys, message)) return textOf(keys[message]!, locale)
  const text = requestErrorText(message, locale)
  // A reply lacked what the app needs, and the browser's words for that help nobody.
  const isBroken = error instanceof TypeError && text === message
  return isBroken ? lookupText('requestServiceUnavailable', locale) : text
}
