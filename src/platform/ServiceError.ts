/** A failure that the service itself answered. */
export class ServiceError extends Error {
  override readonly name = 'ServiceError'

  constructor(
    readonly code: number,
    message: string | null | undefined,
    /** The HTTP status, where it told of a failure. */
    readonly status = 200,
  ) {
    // A failure without words must not read as none.
    super((typeof message === 'string' && message.trim()) || 'HTTP_500')
  }
}
