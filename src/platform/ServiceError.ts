/** A failure that the service itself answered. */
export class ServiceError extends Error {
  override readonly name = 'ServiceError'

  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}
