import type { Plugin } from 'vite'
import { WECHAT_APP_ID } from './account/Orders.ts'
import { STORAGE_HOST } from './editor/SignedDownloads.ts'

const SETTINGS = {
  VITE_LOCAL_STORAGE_HOST: STORAGE_HOST,
  VITE_STAND_IN_APPS: 'true',
  VITE_WECHAT_APP_ID: WECHAT_APP_ID,
  VITE_WECHAT_LOGIN_PLATFORMS: 'android',
  VITE_WECHAT_PAY_PLATFORMS: 'android',
  VITE_ALIPAY_PLATFORMS: 'android',
}

/**
 * Switches on the stand-ins of payments, WeChat and the storage where the app talks to the local service: in development
 * and in the mode "sandbox", whose build has a folder of its own so that nobody ships it.
 */
export const standInSettings = (serviceUrl = ''): Plugin => ({
  name: 'wembix-stand-in-settings',
  apply: (_, { mode }) => !serviceUrl && (mode === 'development' || mode === 'sandbox'),
  config: () => ({
    define: Object.fromEntries(
      Object.entries(SETTINGS).map(([name, value]) => [`import.meta.env.${name}`, JSON.stringify(value)]),
    ),
    build: { outDir: 'dist-sandbox' },
  }),
})
