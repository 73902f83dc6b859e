import { ServiceError } from '@/platform/ServiceError'

/**
 * The service answered and said no, so the failure is not about the connection or the session. From 502 on a gateway speaks,
 * and the service may still be at work on what it was sent.
 */
export function isRefusal(error: unknown) {
  return error instanceof ServiceError && error.code !== 201 && error.status < 502
}
