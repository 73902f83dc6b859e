// How the dubbing editor bears long projects. Run by itself it prints its figures alone.
import path from 'node:path'
import { chromium } from '@playwright/test'
import { build, preview } from 'vite'
import { PHONE, signIn } from './benchUser.mjs'
import { findChromium } from './chromium.mjs'

const OPENING_BUDGET_MS = 2000
const FRAME_BUDGET_MS = 50
const LOADING_TIMEOUT_MS = 300_000
/** Of the longest project. All files are fetched before anything is measured, and only the first few are played. */
const OWN_VOICE_FILES = 100

/** Prints the figures and tells whether all are within their budgets. */
export async function benchEditor(browser) {
  // Only this build fetches media from the local service's storage.
  const config = { root: path.resolve(import.meta.dirname, '..'), mode: 'sandbox', logLevel: 'error' }
  await build(config)
  const server = await preview(config)
  const address = new URL(server.resolvedUrls.local[0]).origin
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, hasTouch: true })
  let within = true
  const report = (what, ms, budget = FRAME_BUDGET_MS) => {
    console.log(`Editor, ${what}: ${Math.round(ms)} ms (budget ${budget} ms)`)
    within &&= Math.round(ms) <= budget
  }
  try {
    await signIn(context, address)
    const page = await context.newPage()
    report('1,000 rows, usable after its media', await open(page, address, { rows: 1000 }), OPENING_BUDGET_MS)
    report('1,000 rows, slowest keystroke', await slowestKeystroke(page))
    await open(page, address, { rows: 5000, ownFiles: OWN_VOICE_FILES })
    report('5,000 rows, longest frame of the list', await longestFrame(page, '.editor-pane', { top: 120 }))
    await page.locator('.editor-bar .icon-button').click()
    await page.locator('.sheet-action:has(.icon-video)').click()
    await page.locator('.timeline-block').first().waitFor()
    report(
      '5,000 rows, longest frame of the timeline',
      await longestFrame(page, '.timeline-area', { left: 60 }),
    )
    await page.locator('.editor-transport .icon-play').click()
    await page.locator('.editor-transport .icon-pause').waitFor()
    report('5,000 rows, longest frame of playing', await longestFrame(page, '.timeline-area', {}))
    return within
  } finally {
    await context.close()
    await server.close()
  }
}

/** Opens a new project and gives the time from its last download to its first picture. */
async function open(page, address, shape) {
  await page.request.post(`${address}/sandbox/projects`, {
    data: { phone: PHONE, seconds: shape.rows, ...shape },
  })
  await page.goto(address)
  let lastDownload = 0
  page.on(
    'requestfinished',
    (request) => request.url().includes('Signature=') && (lastDownload = performance.now()),
  )
  await page.locator('.work-row').first().click()
  await page.locator('.editor-cue textarea:enabled').waitFor({ timeout: LOADING_TIMEOUT_MS })
  await page.locator('.preview-state').waitFor({ state: 'detached' })
  return performance.now() - lastDownload
}

/** The longest time from a key to the frame that shows it. */
async function slowestKeystroke(page) {
  const field = page.locator('.editor-cue textarea')
  await field.click()
  // The time that a keyboard takes to rise.
  await page.waitForTimeout(300)
  await field.evaluate((element) => {
    window.keystrokes = []
    element.addEventListener('keydown', ({ timeStamp }) =>
      requestAnimationFrame(() => setTimeout(() => window.keystrokes.push(performance.now() - timeStamp))),
    )
  })
  await field.pressSequentially(' And some more words to type.', { delay: 120 })
  return page.evaluate(() => Math.max(...window.keystrokes))
}

/** Scrolls by a step a frame for 300 frames, and gives the longest time between two of them. */
function longestFrame(page, selector, step) {
  return page.locator(selector).evaluate(async (element, by) => {
    let longest = 0
    let last = await new Promise(requestAnimationFrame)
    for (let frame = 0; frame < 300; frame++) {
      element.scrollBy(by)
      const now = await new Promise(requestAnimationFrame)
      longest = Math.max(longest, now - last)
      last = now
    }
    return longest
  }, step)
}

if (process.argv[1] === import.meta.filename) {
  const browser = await chromium.launch({ executablePath: findChromium() })
  await benchEditor(browser).finally(() => browser.close())
}
