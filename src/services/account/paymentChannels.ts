import { parseJsonObject } from '@/session/jsonValues'
import { isFilledText } from '@/session/valueChecks'

interface PaymentChannel {
  /** The text of its button. */
  textKey: string
  /** Whether the channel's app could pay with these parameters. */
  takes: (payload: string) => boolean
}

const WECHAT_TEXTS = ['appid', 'partnerid', 'prepayid', 'package', 'noncestr', 'sign']

/** The ways to pay, by the service's name for them. */
export const PAYMENT_CHANNELS: Record<string, PaymentChannel | undefined> = {
  wechat: { textKey: 'wechatPay', takes: isWechatPayload },
  alipay: { textKey: 'alipayPay', takes: () => true },
}

function isWechatPayload(payload: string) {
  const fields = parseJsonObject(payload)
  return (
    WECHAT_TEXTS.every((name) => isFilledText(fields[name])) &&
    fields.package === 'Sign=WXPay' &&
    Number.isSafeInteger(fields.timestamp)
  )
}
