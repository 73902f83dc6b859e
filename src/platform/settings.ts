/** The service's absolute address without a trailing slash; the page's own origin when no other is set. */
export const SERVICE_BASE_URL: string =
  import.meta.env.VITE_SERVICE_BASE_URL || globalThis.location?.origin || 'http://localhost'

/** The public website with the legal pages and the sign-up; the local service's pages when no other is set. */
export const WEBSITE_BASE_URL: string = import.meta.env.VITE_WEBSITE_URL || `${SERVICE_BASE_URL}/site`

/** The host of the service's static pictures; the local service when no other is set. */
export const STATIC_BASE_URL: string = import.meta.env.VITE_STATIC_URL || `${SERVICE_BASE_URL}/site`

/** A host of the object storage whose files the page's own origin serves, as the local service does; else empty. */
export const LOCAL_STORAGE_HOST: string = import.meta.env.VITE_LOCAL_STORAGE_HOST ?? ''

const listOf = (setting = '') => setting.split(/[\s,]+/).filter(Boolean)

/** Which of the phone's other apps this build may use. An empty id or list switches that channel off. */
export const NATIVE_APP_SETTINGS = {
  WECHAT_APP_ID: import.meta.env.VITE_WECHAT_APP_ID ?? '',
  WECHAT_LOGIN_PLATFORMS: listOf(import.meta.env.VITE_WECHAT_LOGIN_PLATFORMS),
  WECHAT_PAY_PLATFORMS: listOf(import.meta.env.VITE_WECHAT_PAY_PLATFORMS),
  ALIPAY_PLATFORMS: listOf(import.meta.env.VITE_ALIPAY_PLATFORMS),
}

export const CLIENT_VERSION = '0.1.8'
export const REQUEST_TIMEOUT_MS = 30_000

export function serviceAddress(path: string) {
  return `${SERVICE_BASE_URL}/wembix${path}`
}
