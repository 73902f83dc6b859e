// Prints what the production build costs until the first screen can be used, and how a long list scrolls.
import path from 'node:path'
import { gzipSync } from 'node:zlib'
import { chromium } from '@playwright/test'
import { build, preview } from 'vite'
import { agentFrame } from './benchAgent.mjs'
import { canvasFrame } from './benchCanvas.mjs'
import { benchEditor } from './benchEditor.mjs'
import { benchEngine } from './benchEngine.mjs'
import { libraryAccount, longestFrame } from './benchLibrary.mjs'
import { benchStart } from './benchStart.mjs'
import { findChromium } from './chromium.mjs'

const BUDGET_KB = 300
const FRAME_BUDGET_MS = 50

const root = path.resolve(import.meta.dirname, '..')
await build({ root, logLevel: 'warn' })
const server = await preview({ root, logLevel: 'error' })
const address = new URL(server.resolvedUrls.local[0]).origin
const browser = await chromium.launch({ executablePath: findChromium() })
try {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const first = await firstScreen(context)
  console.log(
    `First screen: ${first.kilobytes} KB compressed (budget ${BUDGET_KB} KB), usable after ${first.ms} ms`,
  )
  if (!(await benchStart(browser))) process.exitCode = 1
  await libraryAccount(context, address)
  const frames = {}
  for (const screen of ['works', 'assets']) frames[screen] = await longestFrame(context, address, screen)
  for (const [screen, ms] of Object.entries(frames)) {
    console.log(`Scrolling ${screen}: longest frame ${ms} ms (budget ${FRAME_BUDGET_MS} ms)`)
  }
  frames.agent = await agentFrame(context, address)
  console.log(`A streamed reply: longest frame ${frames.agent} ms (budget ${FRAME_BUDGET_MS} ms)`)
  frames.canvas = await canvasFrame(context, address)
  console.log(`A board of 40 nodes: longest frame ${frames.canvas} ms (budget ${FRAME_BUDGET_MS} ms)`)
  if (!(await benchEditor(browser))) process.exitCode = 1
  const slow = Object.values(frames).some((ms) => ms > FRAME_BUDGET_MS)
  if (first.kilobytes > BUDGET_KB || slow) process.exitCode = 1
} finally {
  await browser.close()
  await server.close()
}
if (!(await benchEngine())) process.exitCode = 1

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
  await page.goto(address)
  await page.locator('.tool-card').first().waitFor()
  const ms = Math.round(performance.now() - start)
  const bytes = (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
  await page.close()
  return { kilobytes: Math.round(bytes / 1024), ms }
}
