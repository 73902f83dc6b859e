/// <reference types="vite/client" />

declare module 'virtual:texts/*' {
  const rows: import('./i18n/locale').TextRows
  export default rows
}

interface ImportMetaEnv {
  /** The service's absolute address without a trailing slash; the page's own origin when missing. */
  readonly VITE_SERVICE_BASE_URL?: string
  /** The public website's address, for its legal pages and the sign-up link. */
  readonly VITE_WEBSITE_URL?: string
  /** A storage host whose files the page's own origin serves; set only beside the local service. */
  readonly VITE_LOCAL_STORAGE_HOST?: string
  /** The host of the service's static pictures. */
  readonly VITE_STATIC_URL?: string
  /** "wx" and 16 lower-case hexadecimal digits. */
  readonly VITE_WECHAT_APP_ID?: string
  /** The platforms that offer each channel, in lower case and with commas between them. */
  readonly VITE_WECHAT_LOGIN_PLATFORMS?: string
  readonly VITE_WECHAT_PAY_PLATFORMS?: string
  readonly VITE_ALIPAY_PLATFORMS?: string
  /** Set where the app runs with the local service, whose sheets stand in for the payment apps and WeChat. */
  readonly VITE_STAND_IN_APPS?: string
}
