import { DAY, serviceTime } from '../clock.ts'
import type { User } from '../records.ts'
import type { ServiceLanguage } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Voices } from '../voices/Voices.ts'
import { named, type Item } from './catalog.ts'

/** The `specType` of rights is a plan's place in this list. */
const LEVELS = [0, 10, 100, 1000]

/** Each user's plan, and what buying an item does to the user's rights. */
export class Subscriptions {
  readonly #plans = new Map<number, { item: Item; until: number }>()

  constructor(private readonly sandbox: Sandbox) {}

  of(user: User) {
    return this.#plans.get(user.id)
  }

  actionFor(user: User, { level, soldOut }: Item) {
    const held = this.of(user)?.item.level ?? 0
    if (soldOut || (level && level < held)) return 'UNAVAILABLE'
    if (!level) return 'ADD_ON'
    if (!held) return 'SUBSCRIBE_NOW'
    return level > held ? 'UPGRADE_NOW' : 'RENEW_AT_EXPIRY'
  }

  /** When the item ends if it is bought now. */
  endOf(user: User, item: Item) {
    const renews = this.actionFor(user, item) === 'RENEW_AT_EXPIRY'
    return (renews ? this.of(user)!.until : Date.now()) + item.days * DAY
  }

  /** Credits arrive at once, also those of a renewal. */
  deliver(user: User, item: Item, type: 'purchase' | 'grant') {
    const slots = this.sandbox.part(Voices).slots(user)
    if (type === 'purchase') this.sandbox.part(Voices).restore(user, this.endOf(user, item))
    if (item.credits)
      this.sandbox.credits.raise(user, type, item.credits, item.level ? 'plan' : 'packs', item.names[0])
    if (!item.level) slots.packs += item.voices
    else if (this.actionFor(user, item) !== 'UNAVAILABLE') {
      this.#plans.set(user.id, { item, until: this.endOf(user, item) })
      slots.plan = Math.max(slots.plan, item.voices)
    }
  }

  describe(user: User, language: ServiceLanguage) {
    const plan = this.of(user)
    return {
      hasActiveSubscription: Boolean(plan),
      expireTime: plan ? serviceTime(plan.until) : null,
      specType: LEVELS.indexOf(plan?.item.level ?? 0),
      specInfo: plan ? { name: named(plan.item.names, language) } : null,
    }
  }
}
