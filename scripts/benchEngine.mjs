import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { chromium } from '@playwright/test'
import { findChromium } from './chromium.mjs'
import { serveEnginePage } from './enginePage.mjs'

const SECONDS = 60
const LONG_SECONDS = 600
const BITRATE = 6e6
const BUDGET = { shareOfBare: 0.85, frameMs: 50, bitrateOff: 0.1, megabytes: 400 }

/** Exports 1080p30 with subtitles and dubbing, prints what that cost, and tells whether it kept its budgets. */
export async function benchEngine() {
  const folder = mkdtempSync(path.join(tmpdir(), 'wembix-bench-'))
  const site = await serveEnginePage()
  // With a profile, the page's files lie on disk as a phone's do; without one they would count as memory.
  const context = await chromium.launchPersistentContext(folder, { executablePath: findChromium() })
  try {
    const page = await context.newPage()
    await page.goto(site.address)
    const lab = (name, ...args) => page.evaluate(`lab.${name}(...${JSON.stringify(args)})`)
    const video = await lab('busyClip', SECONDS, BITRATE)

    // Twice and in turns, so that other work on the machine weighs on both alike.
    let [bare, run] = [Infinity, { seconds: Infinity }]
    for (let round = 0; round < 2; round++) {
      bare = Math.min(bare, await lab('bareSeconds', video, 'avc1.4d4028', BITRATE))
      const next = await lab('timedExport', video, SECONDS, SECONDS, BITRATE)
      if (next.seconds < run.seconds) run = next
    }
    const ffmpeg = await ffmpegSeconds(page, () => lab('download', video), path.join(folder, 'clip.mp4'))
    const { bitrate } = await lab('facts', run.path)
    const share = bare / run.seconds
    console.log(
      `Export: ${Math.round((SECONDS * 30) / run.seconds)} frames a second, ${share.toFixed(2)} of bare decoding and ` +
        `encoding (budget ${BUDGET.shareOfBare})${ffmpeg ? `, ${(ffmpeg / run.seconds).toFixed(2)} of ffmpeg` : ''}`,
    )
    console.log(`Export: longest frame of the page ${run.longestFrameMs} ms (budget ${BUDGET.frameMs} ms)`)
    console.log(`Export: ${(bitrate / 1e6).toFixed(2)} Mbit/s for ${BITRATE / 1e6} asked (budget ±10 %)`)

    await page.reload()
    const again = await lab('busyClip', SECONDS, BITRATE)
    const megabytes = await memoryAboveIdle(context, () =>
      lab('timedExport', again, SECONDS, LONG_SECONDS, BITRATE),
    )
    if (megabytes)
      console.log(`Export of ten minutes: ${megabytes} MB above idle (budget ${BUDGET.megabytes} MB)`)
    return (
      share >= BUDGET.shareOfBare &&
      run.longestFrameMs <= BUDGET.frameMs &&
      Math.abs(bitrate / BITRATE - 1) <= BUDGET.bitrateOff &&
      megabytes <= BUDGET.megabytes
    )
  } finally {
    await context.close()
    await site.close()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** What ffmpeg takes to put a caption on the same clip; nothing where it isn't installed. */
async function ffmpegSeconds(page, download, file) {
  if (spawnSync('ffmpeg', ['-version']).status !== 0) return undefined
  const [arriving] = await Promise.all([page.waitForEvent('download'), download()])
  await arriving.saveAs(file)
  const caption = 'drawtext=text=A line of subtitles:fontsize=60:fontcolor=white:borderw=5:x=600:y=900'
  const coding = ['-c:v', 'libx264', '-preset', 'veryfast', '-b:v', String(BITRATE)]
  const start = performance.now()
  const { status } = spawnSync('ffmpeg', [
    '-v',
    'error',
    '-i',
    file,
    '-vf',
    caption,
    ...coding,
    '-f',
    'null',
    '-',
  ])
  return status === 0 ? (performance.now() - start) / 1000 : undefined
}

/** The most that the browser's processes take beyond their rest while some work runs; 0 where the system doesn't tell. */
async function memoryAboveIdle(context, work) {
  if (process.platform !== 'linux') return 0
  const browser = await context.browser().newBrowserCDPSession()
  const { processInfo } = await browser.send('SystemInfo.getProcessInfo')
  const megabytes = () => processInfo.reduce((sum, { id }) => sum + kilobytesOf(id), 0) / 1024
  const [page] = context.pages().slice(-1)
  await page.requestGC()
  const idle = megabytes()
  let most = idle
  const watch = setInterval(() => (most = Math.max(most, megabytes())), 500)
  await work().finally(() => clearInterval(watch))
  return Math.round(most - idle)
}

function kilobytesOf(pid) {
  try {
    // The pages of the program's own files are left out: other browsers on the machine share them.
    const lines = readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').matchAll(/^Pss_(?:Anon|Shmem): +(\d+)/gm)
    return [...lines].reduce((sum, [, kilobytes]) => sum + Number(kilobytes), 0)
  } catch {
    // The process has ended.
    return 0
  }
}
