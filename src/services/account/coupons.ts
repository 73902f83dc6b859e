import { languageOf } from '@/i18n/locale'
import type { Translate } from '@/i18n/texts'
import { hundredths } from './amounts'
import { parseServiceTime } from './serviceTime'

export interface Coupon {
  id: number
  /** "POINTS", "DISCOUNT", or anything else for a plan. */
  rewardType: string
  /** "CLAIMED", "USED", "EXPIRED" or "REVOKED". */
  claimStatus: string
  batchTitle?: string | null
  rewardDescription?: string | null
  points?: number | null
  amountFen?: number | null
  /** Absent or 0 when any order will do. */
  minOrderFen?: number | null
  specCode?: string | null
  expireAt?: string | null
  claimedAt: string
  usedAt?: string | null
  /** The order that has used the coupon or holds it. */
  relatedOrderNo?: string | null
}

export function couponState({ claimStatus, expireAt }: Coupon, now = Date.now()) {
  if (claimStatus === 'USED') return 'used'
  if (claimStatus === 'EXPIRED' || claimStatus === 'REVOKED') return 'expired'
  if (expireAt && parseServiceTime(expireAt) < now) return 'expired'
  return claimStatus === 'CLAIMED' ? 'available' : 'unknown'
}

const TYPE_NAMES: Record<string, string> = { POINTS: 'points', DISCOUNT: 'discount' }

export function couponTypeText({ rewardType }: Coupon, translate: Translate) {
  return translate(`componentsCouponList.rewardType.${TYPE_NAMES[rewardType] ?? 'package'}`)
}

/** What the coupon gives. The service describes plan coupons in Chinese only. */
export function couponRewardText(coupon: Coupon, locale: string, translate: Translate) {
  const { rewardType, points, amountFen, minOrderFen, rewardDescription, specCode } = coupon
  if (rewardType === 'POINTS' && points != null) {
    return translate('componentsCouponList.reward.points', { n: points })
  }
  if (rewardType === 'DISCOUNT' && amountFen != null) {
    const amounts = { amount: hundredths(amountFen), min: hundredths(minOrderFen ?? 0) }
    return translate(`componentsCouponList.reward.${minOrderFen ? 'discountWithMin' : 'discount'}`, amounts)
  }
  if (languageOf(locale).chinese) return rewardDescription || specCode || ''
  return specCode || translate('componentsCouponList.rewardType.package')
}
