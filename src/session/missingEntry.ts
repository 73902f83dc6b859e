import type { AuthForm } from './AuthForm'
import { isCode, isStrongPassword } from './entryRules'

/** The text key of the first thing that is missing before a code can be sent; empty when nothing is. */
export function missingForCode(auth: AuthForm) {
  return missingAddress(auth) || missingConsent(auth)
}

/** The text key of the first thing that is missing before the form can be submitted; empty when nothing is. */
export function missingEntry(auth: AuthForm) {
  return missingAddress(auth) || missingSecret(auth) || missingConsent(auth) || missingNewPassword(auth)
}

export function missingConsent({ mode, agreed }: AuthForm) {
  return mode === 'forgot' || agreed ? '' : 'authAgreementRequired'
}

function missingAddress({ emailRecovery, validAddress, email, phone }: AuthForm) {
  if (validAddress) return ''
  if (emailRecovery) return email.trim() ? 'emailInvalid' : 'emailRequired'
  return phone ? 'authPhoneInvalid' : 'authPhoneRequired'
}

function missingSecret({ mode, secret }: AuthForm) {
  if (mode === 'password') return secret ? '' : 'authPasswordRequired'
  return isCode(secret) ? '' : 'authCodeRequired'
}

function missingNewPassword({ mode, newPassword, confirmation }: AuthForm) {
  if (mode !== 'forgot') return ''
  if (newPassword.includes('_')) return 'passwordUnderscore'
  if (!isStrongPassword(newPassword)) return 'passwordRule'
  return newPassword === confirmation ? '' : 'passwordMismatch'
}
