import { fileURLToPath } from 'node:url'
import vue from '@vitejs/plugin-vue'
import { loadEnv } from 'vite'
import { defineConfig } from 'vitest/config'
import { standInSettings } from './sandbox/standInSettings.ts'
import { sandbox } from './sandbox/vitePlugin.ts'
import { contentPolicy } from './scripts/contentPolicy.ts'
import { loneWorkerEntry } from './scripts/loneWorkerEntry.ts'
import { startPage } from './scripts/startPage.ts'
import { texts } from './scripts/textsPlugin.ts'

export default defineConfig(({ mode }) => ({
  plugins: [
    vue(),
    texts(),
    sandbox(),
    standInSettings(loadEnv(mode, import.meta.dirname).VITE_SERVICE_BASE_URL),
    startPage(),
    contentPolicy(loadEnv(mode, import.meta.dirname).VITE_SERVICE_BASE_URL),
  ],
  resolve: { alias: { '@': fileURLToPath(new URL('src', import.meta.url)) } },
  server: { host: 'localhost', port: 5173 },
  preview: { host: 'localhost', port: 4173 },
  build: {
    target: 'es2022',
    // What the licences ask for beside their texts stands in public/licences/notices.txt.
    license: { fileName: 'licences/packages.md' },
    chunkSizeWarningLimit: 700,
    // A style sheet that comes with a later screen would make the browser restyle the page that is in use.
    cssCodeSplit: false,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      // All that the first screen needs is one file.
      output: { codeSplitting: { groups: [{ name: 'app', tags: ['$initial'] }] } },
    },
  },
  worker: {
    format: 'es',
    plugins: () => [loneWorkerEntry()],
    rolldownOptions: {
      checks: { bundlerTimings: false },
      // All that a worker starts with, except its entry: the chunks that it fetches later share that code.
      output: {
        codeSplitting: {
          groups: [{ name: 'worker-shared', tags: ['$initial'], test: /(?<!\.worker\.ts)$/ }],
        },
      },
    },
  },
  // Only a worker imports these; found late, they would make the development server reload the page.
  optimizeDeps: { include: ['mediabunny', '@mediabunny/aac-encoder'] },
  test: {
    include: ['{src,sandbox}/**/*.test.ts'],
    setupFiles: ['src/testing/testSetup.ts'],
    environment: 'node',
    testTimeout: 60_000,
    // The style rules are read as text.
    css: true,
  },
}))
