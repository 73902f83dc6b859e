import { localizedMessage, type Locale } from '@/i18n/texts'
import type { RightsRecord } from '@/session/records'

/** Label keys of the plan tiers, by the spec type of the user's rights: trial, base, senior, pro. */
const TIER_KEYS = ['experience', 'basic', 'premium', 'pro']

export function planName(rights: RightsRecord | undefined, locale: Locale) {
  const tier = TIER_KEYS[rights?.specType ?? -1]
  return tier ? localizedMessage(`rightsDrawer.${tier}`, locale) : rights?.specInfo?.name || '—'
}
