/*
 * Reads what a person typed into the sign-in forms out of a request body. Each reader takes one
 * field and either returns its text or throws a Refusal, so a route that gets a value can pass it
 * on unchecked. A new password has rules of its own and a reason of its own.
 */
import type { Input } from '../Input.ts'
import { Refusal, type Reason } from '../refusals.ts'

const MAINLAND_PHONE = /^1(3\d|4[01]|4[4-9]|5[0-35-9]|6[2567]|7[0-8]|8\d|9[0-35-9])\d{8}$/
/**
 * Seven to fifteen digits after the plus. +86 is shut out, so a mainland number passes only as its
 * bare 11 digits and has one spelling as an account's key.
 */
const INTERNATIONAL_PHONE = /^\+(?!86)[1-9]\d{6,14}$/
/**
 * Both patterns bring their own ^ and $, so the alternation needs no group around it.
 */
const PHONE = new RegExp(`${MAINLAND_PHONE.source}|${INTERNATIONAL_PHONE.source}`)
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const CODE = /^\d{6}$/

const NO_PHONE: Reason = [1001, '请输入正确的手机号码', 'Enter a valid phone number.']
const NO_EMAIL: Reason = [1001, '请输入正确的邮箱地址', 'Enter a valid email address.']
const NO_CODE: Reason = [1001, '请输入 6 位数字验证码', 'Enter the 6 digits of the code.']

/** A person has typed it, so it is refused in a person's words. */
function typed(text: string, pattern: RegExp, reason: Reason) {
  if (!pattern.test(text)) throw new Refusal(reason)
  return text
}

export const phoneOf = (body: Input) => typed(body.optionalText('phone'), PHONE, NO_PHONE)
export const emailOf = (body: Input) =>
  typed(body.optionalText('email').trim().toLowerCase(), EMAIL, NO_EMAIL)
export const codeOf = (body: Input) => typed(body.optionalText('code'), CODE, NO_CODE)

function isStrongPassword(text: string) {
  if (text.includes('_') || text.length < 8) return false
  const mixed = [/[a-z]/, /[A-Z]/, /\d/].filter((kind) => kind.test(text)).length
  // Up to 16 characters, two of the three kinds and a symbol will do: "abcdef1!" passes. Without a
  // symbol, or from 17 to 20 characters, all three kinds are needed: "Abcdefg1" passes, "abcdefg1"
  // doesn't.
  return (text.length <= 16 && mixed >= 2 && /[^a-zA-Z0-9]/.test(text)) || (text.length <= 20 && mixed === 3)
}

export function newPasswordOf(body: Input) {
  const password = body.text('password', { max: 100 })
  if (!isStrongPassword(password)) throw new Refusal('weakPassword')
  return password
}
