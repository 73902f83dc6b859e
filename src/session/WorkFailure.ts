import type { WorkRecord } from './records'

/** A task that has failed on the service, as against a request that failed. `code` stands in where it tells no reason. */
export class WorkFailure extends Error {
  override readonly name = 'WorkFailure'

  constructor(
    readonly work: WorkRecord,
    code: string,
  ) {
    super(work.errorMessage || code)
  }
}
