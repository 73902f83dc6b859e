import type { PlatformAdapter } from '@/platform/types'
import { messageOf } from '@/session/messageOf'

/** Hands an order to the payment app. Gives what went wrong by that app's word; empty when it says that all went well. */
export async function payInApp(platform: PlatformAdapter, channel: string, payload: string) {
  try {
    const answer = await platform.payNative?.(channel, payload)
    if (answer === 'success') return ''
    return answer === 'cancel' ? 'PAYMENT_CANCELLED' : 'PAYMENT_UNKNOWN'
  } catch (error) {
    return messageOf(error)
  }
}
