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
  /** The host of the service's static pictures. */
  readonly VITE_STATIC_URL?: string
}
