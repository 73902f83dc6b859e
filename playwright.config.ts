import { defineConfig } from '@playwright/test'
import { findChromium } from './scripts/chromium.mjs'

export default defineConfig({
  testDir: 'tests',
  globalSetup: './tests/build.ts',
  outputDir: 'test-results',
  fullyParallel: true,
  timeout: 120_000,
  expect: { timeout: 20_000 },
  reporter: [['list']],
  use: {
    viewport: { width: 390, height: 844 },
    hasTouch: true,
    // Nobody watches: sheets needn't slide in.
    contextOptions: { reducedMotion: 'reduce' },
    launchOptions: {
      executablePath: findChromium(),
      // Without a UTF-8 locale, Chromium drops Chinese file names.
      env: { ...process.env, LC_ALL: 'C.UTF-8' },
      slowMo: Number(process.env.SLOW_HAND_MS ?? 0),
      args: [
        '--disable-background-networking',
        '--disable-component-update',
        // A pull downwards loads the page anew, as on a phone.
        '--pull-to-refresh=1',
        '--use-fake-device-for-media-stream',
        '--use-fake-ui-for-media-stream',
      ],
    },
  },
})
