import { expect, test } from 'vitest'
import { alignVoices } from '../edits/dubEdits'
import type { EditorProject, TimeRange } from '../project'
import { smartOptimizedAlign } from './audioAlignment'
import type { RelationAudio, RelationSubtitle } from './relationIds'
import { calculateRenderSpeedWithRange } from './renderSpeedCalc'
import { buildSubtitleAudioRelationGraph } from './subtitleAudioRelations'
import { buildAudioTargetRangeMap } from './targetRanges'

const row = (timeRange: TimeRange, links = {}, id = 'row'): RelationSubtitle => ({ id, timeRange, ...links })

function audio(id: string, timeRange: TimeRange, info = {}): RelationAudio {
  return { id, timeRange, audioInfo: { s3Id: 0, ...info } }
}

const AUDIOS = [
  audio('bound', [0, 1000], { audioRunId: 'r1', bindingIds: ['b1'], translationUnitIds: ['u1'] }),
  audio('run', [0, 1000], { audioRunId: 'r2', relatedSegmentIds: ['cue'] }),
  audio('early', [1050, 1500], { s3Id: 7 }),
  audio('late', [1080, 1600], { s3Id: 8, relatedSubtitleEventIds: 'subtitle-event-4000-5000-0' }),
]

test.each([
  [
    'its binding, before its file and its time',
    row([1000, 2000], { audioBindingIds: ['b1'], relatedTrackS3Ids: [7] }),
    ['bound'],
  ],
  ['its unit', row([8000, 9000], { translationUnitIds: ['u1'] }), ['bound']],
  ['its run', row([8000, 9000], { audioRunIds: ['r2'] }), ['run']],
  ['no run when it has bindings', row([8000, 9000], { audioRunIds: ['r2'], audioBindingIds: ['gone'] }), []],
  ['its cue', row([8000, 9000], { cueId: 'cue' }), ['run']],
  ['the event id of its times', row([4000, 5000]), ['late']],
  ['its file, before its time', row([1000, 2000], { ttsResult: { s3Id: '8' } }), ['late']],
  ['the legacy blocks that it overlaps', row([0, 2000]), ['early', 'late']],
  ['the first block that starts with it', row([1000, 1000]), ['early']],
])('a row is linked by %s', (_, subtitle, linked) => {
  expect(buildSubtitleAudioRelationGraph([subtitle], AUDIOS).subtitleToAudioRefIds.get('row')).toEqual(linked)
})

test('blocks share the span of their rows by their lengths', () => {
  const rows = [
    row([0, 3000], { audioRunIds: ['r'] }),
    row([5000, 6000], {}, 'second'),
    row([6000, 7000], {}, 'third'),
  ]
  const audios = [
    audio('short', [0, 1000], { audioRunId: 'r', duration: 1000 }),
    audio('long', [1000, 3000], { audioRunId: 'r', duration: 3000 }),
    audio('shared', [5100, 6900]),
    audio('alone', [9000, 9500]),
  ]
  expect(Object.fromEntries(buildAudioTargetRangeMap(rows, audios))).toEqual({
    short: [0, 750],
    long: [750, 3000],
    shared: [5000, 7000],
    alone: [9000, 9500],
  })
})

/** Blocks as "length in start-end"; places as "start-end at speed", with "!" outside the normal rates. */
test.each([
  [10_000, '1000 in 0-1000, 1100 in 2000-3000', '0-1000 at 1, 2000-3000 at 1.1'],
  [10_000, '1500 in 0-1000, 0 in 2000-3000', '0-1250 at 1.2'],
  [10_000, '500 in 0-1000', '0-1000 at 0.9'],
  [
    10_000,
    '2000 in 0-1000, 1500 in 1000-2000, 500 in 3500-4000',
    '0-2000 at 1, 2000-3500 at 1, 3500-4000 at 1',
  ],
  [
    3000,
    '6000 in 0-1000, 1000 in 1000-2000, 1000 in 2000-3000',
    '0-1200 at 5!, 1200-2100 at 1.11, 2100-3000 at 1.11',
  ],
  [10_000, '1000 in 9500-10500', '9500-10000 at 2!'],
  [10_000, '1500 in 9500-10500', '9500-10000 at 3!'],
])('in %i ms, %s is placed %s', (videoMs, blocks, places) => {
  const audios = blocks.split(', ').map((block, index) => {
    const [duration, start, end] = block.match(/\d+/g)!.map(Number)
    return audio(`${index}`, [start!, end!], { duration })
  })
  const { updates } = smartOptimizedAlign(audios, buildAudioTargetRangeMap([], audios), videoMs)
  const placed = updates.map(
    ({ timeRange, renderSpeed, isProblematic }) =>
      `${timeRange.map(Math.round).join('-')} at ${Number(renderSpeed.toFixed(2))}${isProblematic ? '!' : ''}`,
  )
  expect(placed.join(', ')).toBe(places)
})

test.each([3000, 3500])('a voice that starts at %i ms of a 3 s video gets no impossible speed', (bg) => {
  const project = { task: {}, duration: 3000, rows: [], tracks: { late: { bg, ttsDuration: 500 } } }
  expect(() => alignVoices(project as unknown as EditorProject)).toThrow('noAvailableDuration')
})

test.each([
  [2250, 2000, 1.13],
  [2250, 0, 1],
  [6000, 1000, 5],
  [500, 1000, 0.9],
])('%i ms of audio play in %i ms at %f', (audioMs, spanMs, speed) => {
  expect(calculateRenderSpeedWithRange([0, spanMs], audioMs, { min: 0.9, max: 5 })).toBe(speed)
})
