const WECHAT_TEXTS = ['appid', 'partnerid', 'prepayid', 'package', 'noncestr', 'sign']

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** Refuses payment parameters that the channel's app could not pay with. */
export function assertPaymentPayload(channel: string, payload: unknown): asserts payload is string {
  const fits = isText(payload) && (channel === 'alipay' || isWechatPayload(payload))
  if (!fits) throw new Error('INVALID_PAYMENT_PAYLOAD')
}

function isWechatPayload(payload: string) {
  try {
    const fields = JSON.parse(payload) as Record<string, unknown>
    return (
      WECHAT_TEXTS.every((name) => isText(fields[name])) &&
      fields.package === 'Sign=WXPay' &&
      Number.isSafeInteger(fields.timestamp)
    )
  } catch {
    return false
  }
}
