import type { VoiceRecord } from '@/session/records'

const UNDER_REVIEW = [2, 4]
const FAILED = [3, 5, 6]

/** Where an own voice stands: the key of its label below "voiceLibrary." and the look of its tag. */
export function voiceState({ activationRequired, retentionExpired, status }: VoiceRecord) {
  if (activationRequired) return { key: 'clonePreview.pendingActivation', look: 'status-pending' }
  if (retentionExpired) return { key: 'mine.expiring.restoreShort', look: 'status-pending' }
  if (UNDER_REVIEW.includes(status ?? -1)) return { key: 'mine.statusFilter.pending', look: 'status-pending' }
  if (FAILED.includes(status ?? -1)) return { key: 'mine.statusFilter.failed', look: 'status-error' }
  return { key: 'mine.active', look: status === 0 ? 'status-success' : '' }
}

/** The service would refuse to speak with it. */
export function isUnusable({ retentionExpired, status }: VoiceRecord) {
  return Boolean(retentionExpired) || [...UNDER_REVIEW, ...FAILED].includes(status ?? -1)
}
