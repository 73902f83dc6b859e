import { localizedMessage, type Translate } from '@/i18n/texts'
import type { RightsRecord } from '@/session/records'

/** In the order of the `specType` of a user's rights, 0 to 3. */
const PLAN_TIERS = ['trial', 'base', 'senior', 'pro'] as const

type PlanTier = (typeof PLAN_TIERS)[number]

/** The `specLevel` of a plan on sale, which counts differently from the `specType` of rights. */
const PLAN_SPEC_LEVELS: Record<PlanTier, number> = { trial: 0, base: 10, senior: 100, pro: 1000 }

const PLAN_TIER_LABEL_KEYS: Record<PlanTier, string> = {
  trial: 'rightsDrawer.experience',
  base: 'rightsDrawer.basic',
  senior: 'rightsDrawer.premium',
  pro: 'rightsDrawer.pro',
}

export function planTierOfSpecType(specType: unknown) {
  return PLAN_TIERS.find((_, index) => index === specType) ?? null
}

export function planTierOfSpecLevel(specLevel: unknown) {
  return PLAN_TIERS.find((tier) => PLAN_SPEC_LEVELS[tier] === specLevel) ?? null
}

/** Empty without a tier, so that the caller can fall back to another name. */
export function planTierLabel(tier: PlanTier | null, translate: Translate) {
  return tier ? translate(PLAN_TIER_LABEL_KEYS[tier]) : ''
}

/** The name of the user's plan. */
export function rightsPlanLabel(rights: RightsRecord | undefined, locale: string) {
  const label = planTierLabel(planTierOfSpecType(rights?.specType), (key) => localizedMessage(key, locale))
  return label || rights?.specInfo?.name || '—'
}
