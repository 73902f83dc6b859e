import type { UserRecord } from '@/session/records'

export function maskPhone(phone: string | null | undefined) {
  return phone ? `${phone.slice(0, 3)}****${phone.slice(-4)}` : ''
}

/** Where the user's own codes go: to the phone, or by e-mail when there is none. Empty without either. */
export function ownContact(user: UserRecord | undefined) {
  return maskPhone(user?.phone) || user?.email || ''
}

/** The code that proves who unlinks a way to sign in or closes the account. */
export function proofCode(user: UserRecord | undefined) {
  return user?.phone ? { kind: 'cancelUser' as const, target: user.phone } : { kind: 'cancelEmail' as const }
}
