// How long a first visit takes on slow 3G with a slow processor. Run by itself it prints its figures alone.
import fs from 'node:fs'
import path from 'node:path'
import { gzipSync } from 'node:zlib'
import { chromium } from '@playwright/test'
import { build, preview } from 'vite'
import { findChromium } from './chromium.mjs'

/** In times what the same bytes take in one piece. */
const START_BUDGET = 2
const SLOW_LINE = { offline: false, latency: 2000, downloadThroughput: 50_000, uploadThroughput: 50_000 }
const SLOWER_PROCESSOR = 4
/** A busy machine slows some of them down. */
const VISITS = 3

const root = path.resolve(import.meta.dirname, '..')

/** Sends the app's files compressed, as a host does, and any number of bytes in one piece. */
const host = {
  name: 'bench-host',
  configurePreviewServer({ middlewares }) {
    middlewares.use('/bytes', (request, reply) => {
      // Asked for from an empty page.
      reply.setHeader('Access-Control-Allow-Origin', '*')
      reply.end(Buffer.alloc(Number(request.url.slice(1))))
    })
    middlewares.use('/assets', (request, reply) => {
      const file = path.join(root, 'dist/assets', path.basename(request.url))
      reply.setHeader('Content-Type', file.endsWith('.css') ? 'text/css' : 'text/javascript')
      reply.setHeader('Content-Encoding', 'gzip')
      reply.setHeader('Cache-Control', 'max-age=31536000, immutable')
      reply.end(gzipSync(fs.readFileSync(file)))
    })
  },
}

/** Prints the best of some visits and tells whether it is within its budget. */
export async function benchStart(browser) {
  const server = await preview({ root, logLevel: 'error', plugins: [host] })
  const address = new URL(server.resolvedUrls.local[0]).origin
  try {
    const visits = []
    for (let count = 0; count < VISITS; count++) visits.push(await firstVisit(browser, address))
    const [best] = visits.toSorted((a, b) => a.ratio - b.ratio)
    console.log(
      `First visit on slow 3G: usable after ${(best.ms / 1000).toFixed(1)} s, ` +
        `${best.ratio.toFixed(2)} times what its bytes take in one piece (budget ${START_BUDGET})`,
    )
    return best.ratio <= START_BUDGET
  } finally {
    await server.close()
  }
}

async function firstVisit(browser, address) {
  let bytes = 0
  const ms = await onSlowLine(browser, async (page, line) => {
    line.on('Network.dataReceived', ({ encodedDataLength }) => (bytes += encodedDataLength))
    await page.goto(address, { waitUntil: 'commit' })
    await page.locator('.tool-card').first().waitFor()
  })
  const inOnePiece = await onSlowLine(browser, (page) =>
    page.evaluate((url) => fetch(url).then((reply) => reply.blob()), `${address}/bytes/${bytes}`),
  )
  return { ms, ratio: ms / inOnePiece }
}

/** Gives the time that something takes in a browser that knows nothing of the app yet. */
async function onSlowLine(browser, work) {
  const context = await browser.newContext({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const page = await context.newPage()
  const line = await context.newCDPSession(page)
  await line.send('Network.enable')
  await line.send('Network.emulateNetworkConditions', SLOW_LINE)
  await line.send('Emulation.setCPUThrottlingRate', { rate: SLOWER_PROCESSOR })
  const start = performance.now()
  await work(page, line)
  const ms = performance.now() - start
  await context.close()
  return ms
}

if (process.argv[1] === import.meta.filename) {
  await build({ root, logLevel: 'warn' })
  const browser = await chromium.launch({ executablePath: findChromium() })
  await benchStart(browser).finally(() => browser.close())
}
