import { expect, test } from 'vitest'
import { nativeApps, WECHAT_CANCELLED, type NativeAppBridge } from './nativeApps'

const ON = {
  WECHAT_APP_ID: 'wx0123456789abcdef',
  WECHAT_LOGIN_PLATFORMS: ['android'],
  WECHAT_PAY_PLATFORMS: ['android'],
  ALIPAY_PLATFORMS: ['android'],
}

const bridge = (
  authorizeWithWechat: NativeAppBridge['authorizeWithWechat'] = async () => ({}),
): NativeAppBridge => ({
  nativePaymentChannels: (channels) => channels,
  payWithWechat: async () => 'success',
  payWithAlipay: async () => 'success',
  authorizeWithWechat,
})

test.each([
  [{}, ['alipay', 'wechat'], true],
  [{ WECHAT_APP_ID: 'wx0123456789ABCDEF' }, ['alipay'], false],
  [{ WECHAT_PAY_PLATFORMS: ['ios'], ALIPAY_PLATFORMS: [] }, [], true],
  [{ WECHAT_LOGIN_PLATFORMS: [] }, ['alipay', 'wechat'], false],
])('with %j the channels are %j', (settings, channels, signsIn) => {
  const apps = nativeApps({ ...ON, ...settings }, bridge())
  expect(apps.nativePaymentChannels?.(['card', 'alipay', 'wechat'])).toEqual(channels)
  expect(Boolean(apps.wechatAuthorize)).toBe(signsIn)
})

const failing = (errCode: number) => () => Promise.reject(Object.assign(new Error('no'), { errCode }))

test.each([
  ['inner', async () => ({ code: 'outer', authResult: { code: 'inner' } })],
  ['WECHAT_CODE_MISSING', async () => ({ code: '' })],
  ['AUTH_CANCELLED', failing(WECHAT_CANCELLED)],
  ['WECHAT_UNAVAILABLE', failing(1)],
])('an authorization ends as %s', async (outcome, answer) => {
  const { wechatAuthorize } = nativeApps(ON, bridge(answer))
  expect(await wechatAuthorize!().catch((error: Error) => error.message)).toBe(outcome)
})
