import type { Latest } from './Latest'
import { messageOf } from './messageOf'

/** Runs a read of a model, of which only the newest counts. Its failure stays in the model's `error`. */
export async function readLatest(
  model: { loading: boolean; error: string },
  latest: Latest,
  read: (current: () => boolean) => Promise<void>,
) {
  const current = latest.begin()
  model.loading = true
  model.error = ''
  try {
    await read(current)
  } catch (error) {
    if (current()) model.error = messageOf(error)
  } finally {
    if (current()) model.loading = false
  }
}
