import { DEFAULT_CALLING_CODE } from './callingCodes'

const MARKS = /[\s\u200B-\u200F\u202A-\u202E\u2066-\u2069]/g
const WIDE_AND_ARABIC_DIGITS = /[\uFF10-\uFF19\u0660-\u0669\u06F0-\u06F9]/g

/** Drops spaces and invisible marks that come along when a number is pasted, and writes its digits in ASCII. */
export function normalizeDigits(text: string) {
  return text
    .replace(MARKS, '')
    .replaceAll('＋', '+')
    .replace(WIDE_AND_ARABIC_DIGITS, (digit) => String(digit.charCodeAt(0) & 0xf))
}

export function stripChinaPrefix(text: string) {
  return normalizeDigits(text).replace(/^\+?86(?=\d{11}$)/, '')
}

export function normalizeInternational(text: string) {
  return stripChinaPrefix(normalizeDigits(text).replace(/[()\-./]/g, ''))
}

export function isInternationalInput(text: string) {
  return normalizeDigits(text).startsWith('+')
}

export const MAINLAND_MOBILE_PATTERN = /^1(?:3\d|4[014-9]|5[0-35-9]|6[2567]|7[0-8]|8\d|9[0-35-9])\d{8}$/
export const INTERNATIONAL_MOBILE_PATTERN = /^\+(?!86)[1-9]\d{6,14}$/
export const EMAIL_PATTERN = /^[^\s@]+@[^\s@]+\.[^\s@]+$/

/** Six ASCII digits, as codes are sent. */
export function isCode(text: string) {
  return /^\d{6}$/.test(text)
}

/** 8 to 16 characters with a symbol and two of lower case, upper case and digit, or 8 to 20 with all three. */
export function isStrongPassword(text: string) {
  if (text.length < 8 || text.includes('_')) return false
  const kinds = [/[a-z]/, /[A-Z]/, /\d/].filter((kind) => kind.test(text)).length
  return kinds === 3 ? text.length <= 20 : kinds === 2 && text.length <= 16 && /[^a-zA-Z\d]/.test(text)
}

export function smsRegionOpen(code: string, openCodes: string[]) {
  return code === DEFAULT_CALLING_CODE || openCodes.includes(code)
}
