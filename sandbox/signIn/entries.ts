import type { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'

const MAINLAND_PHONE = /^1(3\d|4[01]|4[4-9]|5[0-35-9]|6[2567]|7[0-8]|8\d|9[0-35-9])\d{8}$/
const INTERNATIONAL_PHONE = /^\+(?!86)[1-9]\d{6,14}$/
const PHONE = new RegExp(`${MAINLAND_PHONE.source}|${INTERNATIONAL_PHONE.source}`)
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const CODE = /^\d{6}$/

export const phoneOf = (body: Input) => body.text('phone', { pattern: PHONE })
export const emailOf = (body: Input) => body.text('email', { pattern: EMAIL }).trim().toLowerCase()
export const codeOf = (body: Input) => body.text('code', { pattern: CODE })

function isStrongPassword(text: string) {
  if (text.includes('_') || text.length < 8) return false
  const mixed = [/[a-z]/, /[A-Z]/, /\d/].filter((kind) => kind.test(text)).length
  return (text.length <= 16 && mixed >= 2 && /[^a-zA-Z0-9]/.test(text)) || (text.length <= 20 && mixed === 3)
}

export function newPasswordOf(body: Input) {
  const password = body.text('password', { max: 100 })
  if (!isStrongPassword(password)) throw new Refusal('weakPassword')
  return password
}
