import type { Latest } from './Latest'

/** Runs one write of a model at a time. A write that `latest` has dropped no longer frees the model. */
export async function writeAlone<T>(
  model: { busy: boolean },
  latest: Latest,
  write: (current: () => boolean) => Promise<T>,
) {
  if (model.busy) throw new Error('BUSY')
  const current = latest.begin()
  model.busy = true
  try {
    return await write(current)
  } finally {
    if (current()) model.busy = false
  }
}
