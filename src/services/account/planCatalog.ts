import type { Translate } from '@/i18n/texts'
import type { AccountLibrary } from '@/session/AccountLibrary'
import type { UserRecord } from '@/session/records'
import { planTierLabel, planTierOfSpecLevel } from './planTiers'

export type PlanCategory = 'monthly' | 'yearly' | 'pointsPackages' | 'timbrePackages'

/** A plan or a pack on sale. */
export interface PlanSpec {
  category?: PlanCategory | null
  specCode: string
  specLevel: number
  name: string
  /** Fen; 0 or below for a free plan. */
  reallyPrice: number
  priceUsdCents?: number | null
  /** Credits. */
  includedQuota: number
  /** Voice slots. */
  timbreCloneQuota: number
  /** Days. */
  effectiveDuration: number
  /** Absent counts as true. */
  canBuy?: boolean | null
  userCurrentSpec?: boolean | null
}

export type PlanCatalog = Partial<Record<PlanCategory, PlanSpec[]>>

const LARGE_PACK = 1000

export function loadPlanCatalog(library: AccountLibrary) {
  return library.api<PlanCatalog>('/product/spec/list/new?containsFree=false')
}

export function packName(kind: 'points' | 'voice', count: unknown, translate: Translate) {
  if (typeof count !== 'number' || !(count > 0)) return ''
  if (kind === 'voice') return translate('viewsPricing.voicePackName', { count })
  const size = translate(count >= LARGE_PACK ? 'viewsPricing.pack.large' : 'viewsPricing.pack.small')
  return `${size} · ${count} ${translate('rightsDrawer.unitPoints')}`
}

/** The category is the one the plan is listed in; the plan's own comes first. */
export function planTitle(plan: PlanSpec, category: PlanCategory, translate: Translate) {
  const kind = plan.category ?? category
  if (kind === 'pointsPackages') return packName('points', plan.includedQuota, translate) || plan.name
  if (kind === 'timbrePackages') return packName('voice', plan.timbreCloneQuota, translate) || plan.name
  return planTierLabel(planTierOfSpecLevel(plan.specLevel), translate) || plan.name
}

/** Abroad, only what is free or has a dollar price is on sale. */
export function filterPlansForRegion(plans: PlanSpec[], international: boolean) {
  const hasDollarPrice = ({ priceUsdCents }: PlanSpec) =>
    typeof priceUsdCents === 'number' && priceUsdCents > 0
  return international ? plans.filter((plan) => plan.reallyPrice <= 0 || hasDollarPrice(plan)) : plans
}

export function isInternationalUser(user: UserRecord | undefined, locale: string) {
  return user ? /^\+(?!86)/.test(user.phone ?? '') : !locale.toLowerCase().startsWith('zh')
}
