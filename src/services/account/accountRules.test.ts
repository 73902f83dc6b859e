import { crc32, inflateSync } from 'node:zlib'
import jsQR from 'jsqr'
import { expect, test } from 'vitest'
import { localizedMessage } from '@/i18n/texts'
import type { RightsRecord } from '@/session/records'
import { assertPaymentPayload } from './assertPaymentPayload'
import { couponState } from './coupons'
import { filterPlansForRegion, isInternationalUser, planTitle, type PlanSpec } from './planCatalog'
import { rightsPlanLabel } from './planTiers'
import { qrPngDataUrl } from './qrPngDataUrl'

const english = (key: string, params?: Record<string, unknown>) => localizedMessage(key, 'en-US', params)
const plan = (fields: Partial<PlanSpec>) => ({ name: 'Given', reallyPrice: 100, ...fields }) as PlanSpec

test.each([
  [{ specType: 2, specInfo: { name: 'Other' } }, 'Advanced'],
  [{ specType: 0 }, 'Trial'],
  [{ specType: 10, specInfo: { name: 'Other' } }, 'Other'],
  [{ specType: '1' }, '—'],
])('the plan of the rights %j is %s', (rights, label) => {
  expect(rightsPlanLabel(rights as RightsRecord, 'en-US')).toBe(label)
})

test.each([
  [{ specLevel: 10 }, 'yearly', 'Basic'],
  [{ specLevel: 1 }, 'monthly', 'Given'],
  [{ includedQuota: 999 }, 'pointsPackages', 'Small pack · 999 credits'],
  [{ includedQuota: 1000, category: 'pointsPackages' }, 'monthly', 'Large pack · 1000 credits'],
  [{ timbreCloneQuota: 0 }, 'timbrePackages', 'Given'],
] as const)('%j among %s is called %s', (fields, category, title) => {
  expect(planTitle(plan(fields), category, english)).toBe(title)
})

test('only users with a foreign number lose the plans without a dollar price', () => {
  const abroad = ['+447700900123', '+8613800138000', '13800138000', ''].map((phone) =>
    isInternationalUser({ id: 1, phone }, 'en-US'),
  )
  expect(abroad).toEqual([true, false, false, false])
  const hidden = [{}, { priceUsdCents: 0 }, { priceUsdCents: '99' as never }].map(plan)
  const shown = [plan({ priceUsdCents: 99 }), plan({ reallyPrice: 0 })]
  expect(filterPlansForRegion([...hidden, ...shown], true)).toEqual(shown)
})

test.each([
  ['CLAIMED', '2026-03-02 00:00:00', 'available'],
  ['CLAIMED', '2026-03-01 23:59:59', 'expired'],
  ['CLAIMED', '2026-03-01T23:59:59Z', 'available'],
  ['CLAIMED', 'some day', 'available'],
  ['USED', '2020-01-01 00:00:00', 'used'],
  ['REVOKED', undefined, 'expired'],
  ['FROZEN', undefined, 'unknown'],
])('at midnight in UTC+8 a %s coupon that ends at %s is %s', (claimStatus, expireAt, state) => {
  const coupon = { id: 1, rewardType: 'DISCOUNT', claimedAt: '', claimStatus, expireAt }
  expect(couponState(coupon, Date.parse('2026-03-01T16:00:00Z'))).toBe(state)
})

const check = (payload: string) => () => assertPaymentPayload('wechat', payload)

test('payment parameters that WeChat could not pay with are refused', () => {
  const sound = {
    appid: 'a',
    partnerid: 'b',
    prepayid: 'c',
    package: 'Sign=WXPay',
    noncestr: 'd',
    sign: 'e',
    timestamp: 1,
  }
  expect(check(JSON.stringify(sound))).not.toThrow()
  const broken = [{ package: 'other' }, { sign: '' }, { timestamp: '1' }].map((fault) =>
    JSON.stringify({ ...sound, ...fault }),
  )
  for (const payload of [...broken, '', 'null', 'text'])
    expect(check(payload)).toThrow('INVALID_PAYMENT_PAYLOAD')
})

test.each([
  ['one stored block', 'A'],
  ['several', `https://example.com/${'x'.repeat(400)}`],
])('a QR picture of %s is a sound PNG that scans', (_, text) => {
  const png = Buffer.from(qrPngDataUrl(text).split(',')[1]!, 'base64')
  const side = png.readUInt32BE(16)
  expect(png.readUInt32BE(png.length - 16)).toBe(crc32(png.subarray(37, -16)))
  const grey = inflateSync(png.subarray(41, -16)).filter((_byte, index) => index % (side + 1) !== 0)
  const pixels = Uint8ClampedArray.from({ length: 4 * side * side }, (_byte, index) => grey[index >> 2]!)
  expect(jsQR(pixels, side, side)?.data).toBe(text)
})
