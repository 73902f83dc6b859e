// Prints what the production build costs until the first screen can be used, and how a long list scrolls.
import { spawn, spawnSync } from 'node:child_process'
import path from 'node:path'
import { gzipSync } from 'node:zlib'
import { chromium } from 'playwright-core'
import { findChromium } from './chromium.mjs'
import { libraryAccount, longestFrame } from './benchLibrary.mjs'

const root = path.resolve(import.meta.dirname, '..')
const vite = path.join(root, 'node_modules', '.bin', 'vite')
const PORT = 4174
const ADDRESS = `http://localhost:${PORT}`
const BUDGET_KB = 300
const FRAME_BUDGET_MS = 50

spawnSync(vite, ['build', '--logLevel', 'warn'], { cwd: root, stdio: 'inherit' })
const server = spawn(vite, ['preview', '--port', String(PORT), '--strictPort'], {
  cwd: root,
  stdio: 'ignore',
})
try {
  await answering(ADDRESS)
  const browser = await chromium.launch({ executablePath: findChromium() })
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const first = await firstScreen(context)
  console.log(
    `First screen: ${first.kilobytes} KB compressed (budget ${BUDGET_KB} KB), usable after ${first.ms} ms`,
  )
  await libraryAccount(context, ADDRESS)
  const frames = {}
  for (const screen of ['works', 'assets']) frames[screen] = await longestFrame(context, ADDRESS, screen)
  for (const [screen, ms] of Object.entries(frames)) {
    console.log(`Scrolling ${screen}: longest frame ${ms} ms (budget ${FRAME_BUDGET_MS} ms)`)
  }
  await browser.close()
  const slow = Object.values(frames).some((ms) => ms > FRAME_BUDGET_MS)
  if (first.kilobytes > BUDGET_KB || slow) process.exitCode = 1
} finally {
  server.kill()
}

async function answering(address) {
  for (let attempt = 0; attempt < 100; attempt++) {
    if (
      await fetch(address).then(
        (reply) => reply.ok,
        () => false,
      )
    )
      return
    await new Promise((resolve) => setTimeout(resolve, 100))
  }
  throw new Error('The preview server did not start.')
}

/** What the first screen fetches, as large as a server that compresses would send it. */
async function firstScreen(context) {
  const page = await context.newPage()
  const sizes = []
  page.on('response', (reply) =>
    sizes.push(
      reply.body().then(
        (body) => gzipSync(body).length,
        () => 0,
      ),
    ),
  )
  const start = performance.now()
  await page.goto(ADDRESS)
  await page.locator('.tool-card').first().waitFor()
  const ms = Math.round(performance.now() - start)
  const bytes = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
  await page.close()
  return { kilobytes: Math.round(bytes / 1024), ms }
}
