import { parseJsonObject } from '@/session/jsonValues'
import { isFilledText } from '@/session/valueChecks'

const WECHAT_TEXTS = ['appid', 'partnerid', 'prepayid', 'package', 'noncestr', 'sign']

/** Refuses payment parameters that the channel's app could not pay with. */
export function assertPaymentPayload(channel: string, payload: unknown): asserts payload is string {
  const fits = isFilledText(payload) && (channel === 'alipay' || isWechatPayload(payload))
  if (!fits) throw new Error('INVALID_PAYMENT_PAYLOAD')
}

function isWechatPayload(payload: string) {
  const fields = parseJsonObject(payload)
  return (
    WECHAT_TEXTS.every((name) => isFilledText(fields[name])) &&
    fields.package === 'Sign=WXPay' &&
    Number.isSafeInteger(fields.timestamp)
  )
}
