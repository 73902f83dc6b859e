import { STORED_LOCALE_KEY } from '@/i18n/locale'
import { loadTexts, type Locale } from '@/i18n/texts'
import { lateCode } from '@/platform/lateCode'
import type { ExtrasKind } from '@/services/account/AccountExtras'
import { Latest } from '@/session/Latest'
import { Feature } from '../Feature'
import type { PageRules } from '../PageRules'
import { STORED_THEME_KEY, type Theme } from '../theme'

const everyLanguage = lateCode(() => Promise.all([loadTexts('zh-CN'), loadTexts('en-US')]))

/** The account and the pages behind it: ledger, plans, coupons, invitation, invoices and the developer console. */
export class Account extends Feature {
  readonly state = this.sessionState(() => ({
    extrasKind: 'coupons' as ExtrasKind,
    /** The coupon that the plans are offered with; 0 for none. */
    selectedCouponId: 0,
    /** The questionnaire of the first sign-in is open. */
    showPortrait: false,
  }))
  readonly #latestLocale = new Latest()

  readonly page: PageRules = {
    enter: () => {
      if (this.app.models.flow.owner) void this.app.works.loadAccount()
    },
  }
  readonly extrasPage: PageRules = {
    title: () => this.app.t(this.state.extrasKind),
    bookmark: () => {
      const { extrasKind } = this.state
      return () => (this.state.extrasKind = extrasKind)
    },
  }
  readonly pricingPage: PageRules = {
    title: () => this.app.t('viewPlans'),
    // The service may hear of a payment later than the phone.
    poll: {
      delay: 5000,
      due: () => true,
      tick: async () => {
        const { purchase } = this.app.models
        // While it is paid or closed, the answer to that is newer than a look.
        if (!purchase.busy && !purchase.credited) await purchase.refresh().catch(() => undefined)
      },
    },
  }
  readonly developerPage: PageRules = { title: () => this.app.t('developerConsole') }

  signedIn() {
    const { flow, purchase } = this.app.models
    purchase.restore()
    this.state.showPortrait = flow.firstLogin
  }

  setTheme = (theme: Theme) => {
    this.app.state.theme = theme
    keepSetting(STORED_THEME_KEY, theme)
  }

  /** Every text follows at once, as soon as the other language is here. */
  setLocale = (locale: Locale) =>
    this.app.runner.runAction(async () => {
      const current = this.#latestLocale.begin()
      await everyLanguage()
      if (!current()) return
      this.app.state.locale = locale
      keepSetting(STORED_LOCALE_KEY, locale)
    })

  openExtras = (kind: ExtrasKind) => {
    this.state.extrasKind = kind
    this.app.navigation.go('account-extras')
  }

  /** The plans are a user's own, so a guest is offered sign-in. */
  openPricing = (couponId = 0) => {
    if (!this.app.requireSignIn()) return
    this.state.selectedCouponId = couponId
    this.app.navigation.go('pricing')
  }

  saveInvitePoster = (elementId: string) =>
    this.app.runner.runAction(async () => {
      const { saveView } = this.app.platform
      if (!saveView) throw new Error('SNAPSHOT_UNAVAILABLE')
      await saveView(elementId)
    }, 'saved')

  openInvoiceDocument = (address: string) =>
    this.app.runner.runAction(async () => {
      const { openDocument } = this.app.platform
      if (!openDocument) throw new Error('DOCUMENT_UNAVAILABLE')
      await openDocument(address)
    })
}

/** Without room on the phone a choice lasts for this run. */
function keepSetting(key: string, value: string) {
  try {
    localStorage.setItem(key, value)
  } catch {
    // The screens follow the choice all the same.
  }
}
