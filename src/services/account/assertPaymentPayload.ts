import { isFilledText } from '@/session/valueChecks'
import { PAYMENT_CHANNELS } from './paymentChannels'

/** Refuses payment parameters that the channel's app could not pay with. */
export function assertPaymentPayload(channel: string, payload: unknown): asserts payload is string {
  if (!isFilledText(payload) || !PAYMENT_CHANNELS[channel]?.takes(payload))
    throw new Error('INVALID_PAYMENT_PAYLOAD')
}
