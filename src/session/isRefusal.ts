import { ServiceError } from '@/platform/ServiceError'

/** The service answered and said no, so the failure is not about the connection or the session. */
export function isRefusal(error: unknown) {
  return error instanceof ServiceError && error.code !== 201
}
