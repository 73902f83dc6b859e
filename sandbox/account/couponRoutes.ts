/*
 * Serves a user's coupons, the redeeming of a code and the user's invite code. The rules of
 * claiming are left to Coupons; the routes only read the request and shape the reply.
 */
import { Hono } from 'hono'
import { serviceTime } from '../clock.ts'
import { bodyOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { claimStatus, Coupons, type Coupon } from './Coupons.ts'

/**
 * Only a discount shows an expiry, since credits and plans are used up on claiming.
 */
const describeCoupon = (coupon: Coupon) => ({
  id: coupon.id,
  ...coupon.reward,
  claimStatus: claimStatus(coupon),
  claimedAt: serviceTime(coupon.claimTime),
  expireAt: coupon.reward.rewardType === 'DISCOUNT' ? serviceTime(coupon.expireTime) : undefined,
  usedAt: coupon.usedTime && serviceTime(coupon.usedTime),
  relatedOrderNo: coupon.orderNo,
})

export function couponRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.get('/coupon/my', (context) =>
    ok(context, sandbox.part(Coupons).of(userOf(context)).map(describeCoupon)),
  )

  routes.post('/coupon/claim', async (context) => {
    // Codes are stored in capitals and matched exactly, so save10 has to become SAVE10 first.
    const code = (await bodyOf(context)).text('batchCode').toUpperCase()
    sandbox.part(Coupons).claim(userOf(context), code)
    return ok(context)
  })

  // The user id in base 36 after a fixed prefix, so it stays the same: id 1295 gives WBZZ.
  routes.get('/invite/get/invite/code', (context) =>
    ok(context, `WB${userOf(context).id.toString(36).toUpperCase()}`),
  )

  return routes
}
