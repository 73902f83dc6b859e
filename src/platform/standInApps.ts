import { storedLocale } from '@/i18n/texts'
import { chooseButton, confirmQuestion } from './dialogs'
import { WECHAT_CANCELLED, type NativeAppBridge } from './nativeApps'
import { SERVICE_BASE_URL } from './settings'
import { uuid4 } from './uuid4'

/** They stand here and not in the tables, so that a production build holds nothing of the stand-in. */
const TEXTS = {
  'zh-CN': {
    cashier: '本地测试收银台',
    wechat: '代替微信支付，不会真的扣款。',
    alipay: '代替支付宝，不会真的扣款。',
    pay: '支付',
    leaveOpen: '暂不确定结果',
    authorization: '本地测试授权',
    asks: '代替微信。允许 Wembix 使用这个浏览器的测试微信账号吗？',
    allow: '允许',
    cancel: '取消',
  },
  'en-US': {
    cashier: 'Local test cashier',
    wechat: 'Stands in for WeChat Pay. No real money moves.',
    alipay: 'Stands in for Alipay. No real money moves.',
    pay: 'Pay',
    leaveOpen: 'Leave it open',
    authorization: 'Local test authorization',
    asks: 'Stands in for WeChat. Let Wembix use this browser’s test WeChat account?',
    allow: 'Allow',
    cancel: 'Cancel',
  },
}

const OUTSIDE_ACCOUNT_KEY = 'wembix-stand-in-wechat'

/** A browser has no payment apps and no WeChat. With the local service, two plain sheets take their place. */
export const standInApps: NativeAppBridge = {
  nativePaymentChannels: (channels) => channels,
  payWithWechat: (_appId, payload) => cashier('wechat', payload),
  payWithAlipay: (payload) => cashier('alipay', payload),
  async authorizeWithWechat() {
    const { authorization: title, asks: text, allow: confirm, cancel } = TEXTS[storedLocale()]
    if (!(await confirmQuestion({ title, text, confirm, cancel }))) {
      throw Object.assign(new Error('cancelled'), { errCode: WECHAT_CANCELLED })
    }
    const account = localStorage.getItem(OUTSIDE_ACCOUNT_KEY) ?? uuid4()
    localStorage.setItem(OUTSIDE_ACCOUNT_KEY, account)
    return { code: account }
  },
}

async function cashier(channel: 'wechat' | 'alipay', payload: string) {
  const texts = TEXTS[storedLocale()]
  const { amount } = await tellSandbox<{ amount: string }>('bill', payload)
  const choice = await chooseButton(texts.cashier, texts[channel], [
    `${texts.pay} ¥${amount}`,
    texts.leaveOpen,
  ])
  if (choice === undefined) return 'cancel'
  const paid = choice === 0 && (await tellSandbox<{ paid: boolean }>('pay', payload)).paid
  return paid ? 'success' : 'unknown'
}

async function tellSandbox<T>(step: string, payload: string) {
  const reply = await fetch(`${SERVICE_BASE_URL}/sandbox/cashier/${step}`, { method: 'POST', body: payload })
  if (!reply.ok) throw new Error(`HTTP_${reply.status}`)
  return (await reply.json()) as T
}
