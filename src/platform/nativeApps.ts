import type { NATIVE_APP_SETTINGS } from './settings'
import type { PlatformAdapter } from './types'

type NativeAppSettings = typeof NATIVE_APP_SETTINGS

/** The way to the payment apps and to WeChat's sign-in. A payment answers "success", "cancel" or any other text. */
export interface NativeAppBridge {
  nativePaymentChannels: (channels: string[], wechatAppId: string) => string[]
  payWithWechat: (wechatAppId: string, payload: string) => Promise<string>
  payWithAlipay: (payload: string) => Promise<string>
  /** Fails with an error whose `errCode` says why. */
  authorizeWithWechat: () => Promise<{ code?: unknown; authResult?: { code?: unknown } }>
}

export const WECHAT_CANCELLED = 1310509
const OS = 'android'

const platformName = (name: string) => name.toLowerCase().replace(/^harmony$/, 'harmonyos')

export function wechatAvailable(settings: NativeAppSettings, platform: string, forPay: boolean) {
  const platforms = forPay ? settings.WECHAT_PAY_PLATFORMS : settings.WECHAT_LOGIN_PLATFORMS
  return /^wx[\da-f]{16}$/.test(settings.WECHAT_APP_ID) && platforms.includes(platformName(platform))
}

type Members = Pick<PlatformAdapter, 'nativeOS' | 'nativePaymentChannels' | 'payNative' | 'wechatAuthorize'>

/** Payments and WeChat, as far as the settings allow them and the phone has a bridge to them. */
export function nativeApps(settings: NativeAppSettings, bridge: NativeAppBridge | undefined): Members {
  if (!bridge) return { nativeOS: () => OS }
  const allowed = (channel: string) =>
    (channel === 'wechat' && wechatAvailable(settings, OS, true)) ||
    (channel === 'alipay' && settings.ALIPAY_PLATFORMS.includes(OS))
  return {
    nativeOS: () => OS,
    nativePaymentChannels: (channels) =>
      bridge.nativePaymentChannels(channels.filter(allowed), settings.WECHAT_APP_ID),
    async payNative(channel, payload) {
      if (channel === 'wechat') return await bridge.payWithWechat(settings.WECHAT_APP_ID, payload)
      return channel === 'alipay' ? await bridge.payWithAlipay(payload) : 'failed'
    },
    // The screens offer WeChat wherever this member exists.
    wechatAuthorize: wechatAvailable(settings, OS, false) ? () => wechatAuthorize(bridge) : undefined,
  }
}

async function wechatAuthorize(bridge: NativeAppBridge) {
  const answer = await bridge.authorizeWithWechat().catch((error: unknown) => {
    const { errCode } = Object(error) as { errCode?: number }
    throw new Error(errCode === WECHAT_CANCELLED ? 'AUTH_CANCELLED' : 'WECHAT_UNAVAILABLE', { cause: error })
  })
  const code = typeof answer.authResult?.code === 'string' ? answer.authResult.code : answer.code
  if (typeof code !== 'string' || !code) throw new Error('WECHAT_CODE_MISSING')
  return code
}
