import { expect } from '@playwright/test'
import type { CompositionText } from '../src/platform/compositionJob'
import { caption, CAPTION_BOX, clip, font, job, voice } from './engine/jobs'
import { test } from './engine/test'

// One worker builds the engine's page once.
test.describe.configure({ mode: 'default' })

const YELLOW = [255, 229, 0]
const BLUE = [11, 95, 255]
const GREYS = [60, 100, 140, 180]

const plate = (backgroundColor: string, rest: Partial<CompositionText>) =>
  caption('.', { startMs: 3000, endMs: 4000, backgroundColor, paddingX: 100, lineHeight: 1, ...rest })

function expectNear(values: number[], wanted: number[], within: number) {
  const off = Math.max(...wanted.map((value, index) => Math.abs(values[index]! - value)))
  expect(off, `${values.join()} should be ${wanted.join()}`).toBeLessThanOrEqual(within)
}

test('an export has the length, size, rate and profile that were asked for', async ({ lab }) => {
  const video = await lab.clockClip()
  expect(await lab.exportProfiles()).toEqual(['baseline', 'main', 'high'])
  for (const [profile, code, width, height, fps] of [
    ['baseline', 66, 640, 360, 30],
    ['main', 77, 426, 240, 50],
    ['high', 100, 641, 361, 60],
  ] as const) {
    const wanted = job([clip(video)], { profile, width, height, fps, durationMs: 1500, bitrate: 1e6 })
    const file = await lab.facts(await lab.exported(wanted))
    expect(file).toMatchObject({ profile: code, width: width & ~1, height: height & ~1, sound: 'aac' })
    expectNear([file.duration], [1.5], 1 / fps)
    expect(file.frames).toHaveLength(1.5 * fps)
    expectNear(
      file.frames,
      file.frames.map((_, index) => index / fps),
      1e-4,
    )
    const progress = await lab.progress()
    expect(progress).toEqual(progress.toSorted((a, b) => a - b))
    expect(progress.at(-1)).toBe(1)
  }
})

test('texts show in their time, place, colour and order', async ({ lab }) => {
  const video = await lab.clockClip()
  const overlays = [
    caption('The edited subtitle'),
    caption('Quite another line', { startMs: 2500, endMs: 3000 }),
    plate('#ffe500ff', {
      frame: { x: 0.1, y: 0.2, width: 0.5, height: 0.3 },
      alignment: 'left',
      verticalAlign: 'bottom',
    }),
    plate('#0b5fffff', { frame: { x: 0.25, y: 0.4, width: 0.5, height: 0.1 }, alignment: 'right' }),
  ]
  // The picture stands still, so that only a text can make a difference.
  const still = job([], { frozenTail: { path: video, startMs: 0, sourceMs: 1500 }, overlays })
  const file = await lab.exported(still)
  const source = await lab.pictureAt(video, 1500)
  const changeAt = async (ms: number, from = source) =>
    lab.difference(from, await lab.pictureAt(file, ms), CAPTION_BOX)

  expect(await changeAt(900)).toBeLessThan(0.001)
  expect(await changeAt(1500)).toBeGreaterThan(0.03)
  expect(await changeAt(2100)).toBeLessThan(0.001)
  expect(await changeAt(1500, await lab.pictureAt(file, 2700))).toBeGreaterThan(0.03)

  const plates = await lab.pictureAt(file, 3500)
  expectNear(await lab.edgesOf(plates, YELLOW), [64, 130, 272, 180], 3)
  expectNear(await lab.edgesOf(plates, BLUE), [272, 137, 480, 187], 3)
})

test('cuts, gaps and tails show the right frames', async ({ lab }) => {
  const video = await lab.clockClip()
  const videos = [
    clip(video, 2000, 3000, 0),
    clip(video, 0, 1000, 1500),
    { ...clip(video, 3000, 4400, 2100), fadeInMs: 400 },
  ]
  const file = await lab.exported(job(videos, { frozenTail: { path: video, startMs: 3500, sourceMs: 1240 } }))
  const clockAt = async (ms: number) => lab.readClock(await lab.pictureAt(file, ms + 5))
  // The last clip asks for more than the file has, and so holds its last frame.
  for (const [ms, frame] of [
    [0, 50],
    [800, 70],
    [1500, 0],
    [1900, 10],
    [2700, 90],
    [3400, 99],
    [3500, 31],
    [3900, 31],
  ] as const) {
    const clock = await clockAt(ms)
    expect(clock.frame, `at ${ms} ms`).toBe(frame)
    expectNear([clock.grey], [GREYS[Math.floor(frame / 25)]!], 4)
  }
  expectNear([(await clockAt(1200)).grey], [0], 4)
  expectNear([(await clockAt(2300)).grey], [(GREYS[0]! + GREYS[3]!) / 2], 4)
})

test('a source of any shape comes out upright, whole and in its colours', async ({ lab }) => {
  const whole = { x: 0, y: 0, width: 1, height: 1 }
  const pillar = { x: 0.34, y: 0, width: 0.316, height: 1 }
  for (const [source, area] of [
    [{ rotation: 90 }, whole],
    [{ rotation: 180, width: 1280, height: 720 }, whole],
    [{ rotation: 270, width: 360, height: 640 }, pillar],
    [{ webm: true, width: 641, height: 361 }, whole],
    [{ width: 90, height: 160 }, pillar],
  ] as const) {
    const overlays = [caption('.', { startMs: 0, backgroundColor: '#ffe500ff' })]
    const wanted = job([clip(await lab.clockClip(source), 1000)], { durationMs: 500, overlays })
    const picture = await lab.pictureAt(await lab.exported(wanted), 405)
    const { frame, grey } = await lab.readClock(picture, area)
    expect(frame, JSON.stringify(source)).toBe(35)
    expectNear([grey], [GREYS[1]!], 4)
    expectNear(await lab.colourAt(picture, 0.01, 0.5), Array(3).fill(area === pillar ? 0 : grey), 4)
    expectNear(await lab.colourAt(picture, 0.48, 0.75), YELLOW, 16)
  }
})

test('dubbing is heard in its time, pace and volume, in place of the original speech', async ({ lab }) => {
  const video = await lab.clockClip()
  const [low, high, music] = [await lab.tone(300, 1), await lab.tone(450, 1), await lab.tone(880, 7)]
  const dubbed = job([clip(video)], {
    durationMs: 7000,
    audios: [
      voice(low, 500),
      voice(high, 1000, { volume: 0.5 }),
      voice(low, 2200, { speed: 2 }),
      voice(low, 3000, { volume: 0 }),
      voice(high, 3000, { fadeInMs: 1000 }),
      voice(low, 4500, { speed: 0.5 }),
      voice(music, 0, { kind: 'background', sourceEndMs: 7000 }),
      voice(await lab.tone(600, 1, 5), 2000),
      voice(await lab.tornTone(1100, 4, 1, 1.5), 3000, { sourceEndMs: 4000 }),
    ],
  })
  const file = await lab.exported(dubbed)
  const silent = undefined
  for (const [hertz, fromMs, toMs, decibels] of [
    [300, 0, 450, silent],
    [300, 550, 1450, 0],
    [450, 1100, 1900, -6],
    [300, 2250, 2650, 0],
    [300, 2750, 4450, silent],
    [450, 3220, 3320, -12],
    [450, 3470, 3570, -6],
    [300, 4550, 6450, 0],
    [300, 6550, 7000, silent],
    [880, 100, 6900, 0],
    [600, 2050, 2950, -3],
    [1100, 3050, 3950, 0],
    [1100, 4050, 4450, silent],
    [1100, 4550, 6950, 0],
    [1500, 100, 3900, silent],
  ] as const) {
    const level = await lab.loudness(file, hertz, fromMs, toMs)
    if (decibels === silent) expect(level, `${hertz} Hz from ${fromMs} ms`).toBeLessThan(-30)
    else expectNear([level], [decibels], 1)
  }

  const voices = await lab.exported(dubbed, 'dubbingOnly')
  expect(await lab.facts(voices)).toMatchObject({ width: 0, sound: 'aac' })
  expectNear([await lab.loudness(voices, 300, 550, 1450)], [0], 1)
  expect(await lab.loudness(voices, 880, 100, 6900)).toBeLessThan(-30)
  const undubbed = await lab.exported(job([clip(video)]), 'fullAudio')
  expectNear([await lab.loudness(undubbed, 1500, 100, 3900)], [0], 1)
})

test('the preview shows what the export holds, in every script', async ({ lab, page }) => {
  const fetched = new Set<string>()
  page.context().on('request', (request) => fetched.add(/([^/]+)-\w+\.ttf/.exec(request.url())?.[1] ?? ''))
  const rows = [
    ['你好，这一行字幕很长很长，所以它必须换到第二行。', font('Noto Sans SC')],
    ['مرحبا بكم في المحرر!', font('Noto Sans Arabic')],
    // This font has no digits.
    ['สวัสดีครับ ยินดีต้อนรับ 2026', font('Noto Serif Thai', 'Noto Sans Thai', 'Noto Sans')],
    ['नमस्ते, क्षत्रिय दुनिया', font('Noto Sans Devanagari', 'Noto Sans')],
  ] as const
  const look = { fontSize: 20, strokeWidth: 4, shadowColor: '#000000ff', shadowBlur: 3, underline: true }
  const overlays = rows.map(([text, family], row) =>
    caption(text, { ...family, ...look, startMs: row * 1000, endMs: row * 1000 + 1000 }),
  )
  const size = { width: 384, height: 216 }
  const id = await lab.open(job([clip(await lab.clockClip(size))], { ...size, overlays, bitrate: 4e6 }))
  await lab.attach(id)
  const file = await lab.render(id)
  for (const ms of [2400, 400, 3400, 1400]) {
    await lab.seek(id, ms)
    const exported = await lab.pictureAt(file, ms + 5)
    const shown = async () =>
      lab.pictureOfPng((await page.locator('#surface').screenshot()).toString('base64'))
    await expect.poll(async () => lab.difference(exported, await shown())).toBeLessThan(0.003)
  }
  expect([...fetched].filter(Boolean).toSorted()).toEqual(
    ['sans-arabic', 'sans-devanagari', 'sans-sc', 'sans-thai', 'serif-thai'].map(
      (name) => `noto-${name}-400`,
    ),
  )
})

test('the preview plays to its end, and never looks back after a seek', async ({ lab }) => {
  const project = job([clip(await lab.clockClip())], { durationMs: 60_000 })
  const id = await lab.open(project)
  const resting = { error: '', ready: true, playing: false, waiting: false, ended: false }
  expect(await lab.lastEvent()).toEqual({ ...resting, currentMs: 0 })

  await lab.update(id, { ...project, previewStartMs: 30_000 })
  await lab.play(id)
  await expect.poll(async () => (await lab.lastEvent())!.currentMs).toBeGreaterThan(30_200)
  await lab.seek(id, 1000)
  await expect.poll(async () => (await lab.lastEvent())!.currentMs).toBeGreaterThan(1200)
  const times = (await lab.events()).map(({ currentMs }) => currentMs)
  const since = times.slice(times.indexOf(1000))
  expect(since).toEqual(since.toSorted((a, b) => a - b))
  expect(since.at(-1)).toBeLessThan(30_000)

  await lab.seek(id, 59_700)
  await expect.poll(() => lab.lastEvent()).toEqual({ ...resting, ended: true, currentMs: 60_000 })
  await lab.events()
  await lab.play(id)
  expect((await lab.events())[0]).toEqual({ ...resting, playing: true, currentMs: 0 })

  await lab.update(id, { ...project, audios: [voice(await lab.brokenFile(), 0, { sourceEndMs: 60_000 })] })
  await lab.play(id)
  await expect.poll(() => lab.lastEvent()).toMatchObject({ error: 'PREVIEW_FAILED', playing: false })
  await lab.update(id, { ...project, audios: [voice(await lab.foreignSound(), 0)] })
  await lab.play(id)
  await expect
    .poll(() => lab.lastEvent())
    .toMatchObject({ error: 'EDITOR_SOUND_UNSUPPORTED', playing: false })
})

test('an export that is stopped or fails leaves nothing behind, and the next one works', async ({
  lab,
  page,
}) => {
  const video = await lab.clockClip()
  const long = job([clip(video)], { durationMs: 3600_000 })
  const short = job([clip(video)], { durationMs: 300 })
  const id = await lab.open(long)
  await expect(lab.renderUntil(id, 'cancel')).rejects.toThrow('EXPORT_CANCELLED')
  await expect(lab.renderUntil(await lab.open(long), 'close')).rejects.toThrow('EXPORT_CANCELLED')

  const broken = { ...short, audios: [voice(await lab.brokenFile(), 0)] }
  await expect(lab.exported(broken)).rejects.toThrow('EDITOR_EXPORT_FAILED')
  const foreign = { ...short, audios: [voice(await lab.foreignSound(), 0)] }
  await expect(lab.exported(foreign)).rejects.toThrow('EDITOR_SOUND_UNSUPPORTED')
  await expect(lab.exported({ ...short, width: 20_000, height: 20_000 })).rejects.toThrow(
    'EXPORT_CODEC_UNAVAILABLE',
  )
  // A server of pages answers a missing file with a page.
  await page
    .context()
    .route('**/*.deflate', (route) => route.fulfill({ body: '<!doctype html>' }), { times: 1 })
  const captioned = { ...short, overlays: [caption('Hello')] }
  await expect(lab.update(id, captioned)).rejects.toThrow('EDITOR_FONT_UNAVAILABLE')
  expect(await lab.storedFiles()).toBe(0)

  await lab.update(id, captioned)
  expect((await lab.facts(await lab.render(id))).frames).toHaveLength(9)
  await page.reload()
  await lab.tidyMedia()
  await expect.poll(() => lab.storedFiles()).toBe(0)
})
