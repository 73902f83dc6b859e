import { messageOf } from '@/session/messageOf'

/** The message of a failure that tells its row, numbered as the user sees it. */
export const rowFailure = (error: unknown, index: number) => `${messageOf(error)}#${index + 1}`
