/*
 * Turns codes into coupons and decides whether a coupon may lower a price. A claim records the
 * coupon first; credits or a plan are then delivered and the coupon is marked used in the same
 * call, while a discount stays open. Orders later asks for that discount, notes its order number
 * on the coupon and sets the used time on payment. No status is stored: it is worked out from the
 * used and expiry times whenever it is asked for.
 */
import { DAY } from '../clock.ts'
import type { User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { itemOf } from './catalog.ts'
import { Subscriptions } from './Subscriptions.ts'

interface Reward {
  batchTitle: string
  rewardType: 'POINTS' | 'DISCOUNT' | 'PACKAGE'
  points?: number
  /**
   * In fen, a hundredth of a yuan: 1000 takes 10.00 yuan off.
   */
  amountFen?: number
  minOrderFen?: number
  specCode?: string
  rewardDescription?: string
}

export interface Coupon {
  id: number
  owner: number
  code: string
  reward: Reward
  claimTime: number
  expireTime: number
  usedTime?: number
  /** The order that has used it, or holds it while unpaid. */
  orderNo?: string
}

/** By code. Every user may claim each once. */
const BATCHES = new Map<string, Reward>([
  ['SAVE10', { batchTitle: '创作季优惠', rewardType: 'DISCOUNT', amountFen: 1000, minOrderFen: 3000 }],
  ['CREDITS100', { batchTitle: '社区活动奖励', rewardType: 'POINTS', points: 100 }],
  [
    'BASIC30',
    {
      batchTitle: '合作伙伴赠礼',
      rewardType: 'PACKAGE',
      specCode: 'BASE_MONTH',
      rewardDescription: '基础版 30 天',
    },
  ],
])

const UNKNOWN_CODE: Reason = [
  17001,
  '兑换码不存在，请检查后重试',
  'There is no such code. Check it and try again.',
]
const CLAIMED: Reason = [17002, '这个兑换码已经兑换过了', 'You have already redeemed this code.']
export const COUPON_UNUSABLE: Reason = [
  1312,
  '这张优惠券现在不能使用',
  'This coupon can’t be used right now.',
]

export class Coupons {
  readonly #all: Coupon[] = []

  constructor(private readonly sandbox: Sandbox) {}

  /** Newest first. */
  of(user: User) {
    // The list is new but the coupons in it are the stored ones, so what an order writes on its
    // coupon shows up here.
    return this.#all.filter(({ owner }) => owner === user.id).toSorted((a, b) => b.claimTime - a.claimTime)
  }

  /**
   * A `claimTime` in the past moves the expiry with it: claimed 31 days ago, the coupon has
   * already expired.
   */
  add(user: User, code: string, reward: Reward, claimTime = Date.now()) {
    const coupon: Coupon = {
      id: this.sandbox.nextId(),
      owner: user.id,
      code,
      reward,
      claimTime,
      expireTime: claimTime + 30 * DAY,
    }
    this.#all.push(coupon)
    return coupon
  }

  /** Credits and plans are given at once; only a discount waits for an order. */
  claim(user: User, code: string) {
    const reward = BATCHES.get(code)
    if (!reward) throw new Refusal(UNKNOWN_CODE)
    // Used and expired coupons stay on the list, so they block a second claim too. This has to
    // come before `add`, or the new coupon would be found as its own duplicate.
    if (this.of(user).some((coupon) => coupon.code === code)) throw new Refusal(CLAIMED)
    const coupon = this.add(user, code, reward)
    if (reward.points) this.sandbox.credits.raise(user, 'grant', reward.points, 'packs', reward.batchTitle)
    if (reward.specCode) this.sandbox.part(Subscriptions).deliver(user, itemOf(reward.specCode)!, 'grant')
    if (reward.rewardType !== 'DISCOUNT') coupon.usedTime = Date.now()
  }

  /** The discount for an order of this price; none for one below its minimum. */
  discount(user: User, id: number, fen: number) {
    const coupon = this.of(user).find((own) => own.id === id)
    if (!coupon?.reward.amountFen || claimStatus(coupon) !== 'CLAIMED') throw new Refusal(COUPON_UNUSABLE)
    // SAVE10 gives its coupon from 3000 fen on; at 1900 the result is undefined and the order goes
    // on at full price.
    return fen >= (coupon.reward.minOrderFen ?? 0) ? coupon : undefined
  }
}

export function claimStatus({ usedTime, expireTime }: Coupon) {
  // Use is tested first, so a coupon that was used in time doesn't turn into an expired one later.
  if (usedTime) return 'USED'
  return expireTime < Date.now() ? 'EXPIRED' : 'CLAIMED'
}
