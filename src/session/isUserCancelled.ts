import { ServiceError } from '@/platform/ServiceError'
import { messageOf } from './messageOf'

/** The error code of a picker, save or export that the user left. */
export const USER_CANCELLED = 'USER_CANCELLED'

const CANCEL_TEXT = /^(choose(file|media|image|video|audio):fail\s*)?(user\s+)?cancel(l?ed)?$/i

/** Whether the user ended the action, which is never shown as a failure. */
export function isUserCancelled(error: unknown) {
  if (!(error instanceof Error) || error instanceof ServiceError) return false
  const message = error.message.trim()
  return message === USER_CANCELLED || CANCEL_TEXT.test(message)
}

/** The same, or an upload that the user stopped. */
export function isUsersWish(error: unknown) {
  return isUserCancelled(error) || messageOf(error) === 'UPLOAD_CANCELLED'
}
