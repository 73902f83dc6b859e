import { isRefusal } from './paidSubmission'

/** Sends the bytes of an upload slot, unless the service turns out to have them already. */
export async function deliverFile(complete: () => Promise<unknown>, send: () => Promise<void>) {
  try {
    await complete()
    return
  } catch (error) {
    // Only a refusal says that the bytes are missing.
    if (!isRefusal(error)) throw error
  }
  await send()
  await complete()
}
