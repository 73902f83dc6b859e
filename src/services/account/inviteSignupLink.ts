import { WEBSITE_BASE_URL } from '@/platform/settings'

const CAMPAIGN = 'utm_source=gift_card&utm_medium=poster&utm_campaign=launch_2026'

export function inviteSignupLink(code: string) {
  return `${WEBSITE_BASE_URL}/signup?ref=${encodeURIComponent(code)}&${CAMPAIGN}`
}
