import { expect, test } from 'vitest'
import { loadEditorProject } from '../loadEditorProject'
import type { EditorTask } from '../project'
import { DEFAULT_OVERLAY_STYLE } from '../textStyles'
import { buildCompositionJob } from './buildCompositionJob'

const TASK = { id: 1, taskType: 1, status: 1, originalFileS3Id: 1, sourceDurationMs: 10_000, destLang: 'en' }
const TAIL = { tailExtended: true, outputDurationMs: 15_000 }
const HELD = {
  ...TAIL,
  tailVisualMode: 'HOLD_STABLE_RANGE',
  tailVisualSourceBgMs: 2000,
  tailVisualSourceEgMs: 4000,
}

const jobOf = (fields: Partial<EditorTask>) =>
  buildCompositionJob(loadEditorProject({ ...TASK, ...fields }, 1920, 1080), { 1: 'video', 2: 'audio' })

const block = (bg: number, more = {}) => ({ bg, eg: bg + 3000, ttsDuration: 3000, destTrackS3Id: 2, ...more })

test('a voice ends where the next begins or the video ends, and muting it leaves the background', () => {
  const { audios } = jobOf({
    destTrackInfo: {
      c: block(9000),
      b: block(2500, { renderSpeed: 2 }),
      a: block(1000, { relatedSegmentIds: 'row' }),
    },
    bgmMapInfo: { music: block(0, { volume: 0.5 }) },
    compositeProgressInfo: { volumeState: { voice: { isMute: true } } },
  })
  expect(
    audios.map(({ kind, startMs, sourceEndMs, volume }) => [kind, startMs, sourceEndMs, volume]),
  ).toEqual([
    ['voice', 1000, 1500, 0],
    ['voice', 2500, 3000, 0],
    ['voice', 9000, 1000, 0],
    ['background', 0, 3000, 0.5],
  ])
})

test('a tail freezes a frame or repeats a range', () => {
  const frozen = jobOf({ ...TAIL, tailVisualMode: 'FREEZE_LAST_FRAME' })
  expect(frozen.frozenTail).toEqual({ path: 'video', startMs: 10_000, sourceMs: 9999 })
  const pieces = (fields: Partial<EditorTask>) =>
    jobOf({ ...HELD, ...fields })
      .videos.slice(1)
      .map(({ startMs, sourceEndMs, fadeInMs }) => [startMs, sourceEndMs, fadeInMs])
  expect(pieces({ tailTransitionMs: 600 })).toEqual([
    [9400, 4000, 600],
    [11_400, 4000, 0],
    [13_400, 3600, 0],
  ])
  expect(pieces({ tailTransitionMs: 5000, outputDurationMs: 11_000 })).toEqual([[9500, 3500, 500]])
})

test.each<[string, Partial<EditorTask>]>([
  ['EDITOR_TAIL_INVALID', TAIL],
  ['EDITOR_TAIL_INVALID', { ...HELD, tailVisualSourceEgMs: 10_001 }],
  ['EDITOR_TAIL_INVALID', { ...HELD, tailVisualSourceEgMs: 2000.1 }],
  ['EDITOR_MEDIA_NOT_READY', { destTrackInfo: { a: block(0, { destTrackS3Id: 3 }) } }],
  ['EDITOR_RANGE_INVALID', { destTrackInfo: { a: block(10_000) } }],
])('no job is made of what cannot be played: %s', (message, fields) =>
  expect(() => jobOf(fields)).toThrow(message),
)

test('translations lie below originals, and those below the overlays', () => {
  const row = { bg: 0, eg: 900, originalText: '一二', targetText: 'one two' }
  const overlay = { timeRange: [0, 900], frame: { x: 0, y: 0, w: 1, h: 1 }, style: DEFAULT_OVERLAY_STYLE }
  const { overlays } = jobOf({
    taskType: 13,
    srtJsonInfo: { originalOpen: true },
    subtitleInfo: [
      { ...row, displayLines: ['one', 'two'] },
      { ...row, displayLines: ['outdated'], originalDisplayCues: [] },
    ],
    textOverlayInfo: ['top', '', 'middle'].map((text, index) => ({ ...overlay, text, z: -index })),
  })
  expect(overlays.map(({ text }) => text)).toEqual(['one\ntwo', 'one two', '一二', 'middle', 'top'])
  expect(overlays[0]).toMatchObject({ strokeWidth: 10.8, backgroundColor: '#00000000', shadowBlur: 0 })
})
