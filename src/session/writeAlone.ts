import type { Latest } from './Latest'

/** Runs one write of a model at a time. A write that `latest` has dropped no longer frees the model. */
export async function writeAlone<T>(
  model: { busy: boolean },
  latest: Latest,
  write: (current: () => boolean) => Promise<T>,
) {
  if (model.busy) throw new Error('BUSY')
  return whileBusy(model, latest.begin(), write)
}

/** Marks a model as busy while work on it runs that `current` still follows. */
export async function whileBusy<T>(
  model: { busy: boolean },
  current: () => boolean,
  work: (current: () => boolean) => Promise<T>,
) {
  model.busy = true
  try {
    return await work(current)
  } finally {
    if (current()) model.busy = false
  }
}
