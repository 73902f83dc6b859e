import { expect, test } from 'vitest'
import type { AssetKind, AssetRecord } from '@/session/records'
import { estimateCredits } from './estimateCredits'
import { isNewVideoModel } from './outsideModels'
import type { GenerationForm } from './records'
import { checkFrames, checkMixedReferences, mentionTag } from './referenceRules'

const FORMATS = { image: 'png', video: 'mp4', audio: 'wav' }
const asset = (kind: AssetKind, timeSpan = 5, rest = {}) =>
  ({ kind, timeSpan: String(timeSpan), format: FORMATS[kind], size: 1, ...rest }) as AssetRecord
const images = (length: number) => Array.from({ length }, () => asset('image', 0))

test.each([
  ['the least that reference video is billed', 'a', 'seedance', 1.2, { a_r_video_input: 60 }, 18],
  ['longer reference video, rounded up', 'a', 'seedance', 10.1, { a_r_video_input: 60 }, 32],
  ['a rate for each length', 'a', 'minimax', 7, { a_r_5s: 60 }, 10],
  ['reference seconds at the plain rate', 'a', 'minimax_h3', 7.2, { a_r: 60 }, 26],
  ['a second rate for reference seconds', 'minimax_h3_max', 'minimax_h3', 7.5, { minimax_h3_max_r: 50 }, 18],
  ['each video rounded up by itself', 'a', 'other', 9, { a_r: 7 }, 2],
  ['no rate', 'a', 'seedance', 3, { a_r: 60 }, undefined],
])('two videos of 5 s: %s', (_, model, provider, seconds, rates, credits) => {
  const form = {
    kind: 'video',
    mode: 1,
    referenceMode: 'omni',
    model,
    resolution: 'r',
    duration: 5,
    count: 2,
  }
  const references = [asset('video', seconds), asset('audio')]
  const tables = { imageRates: {}, rates, inputRates: { minimax_h3_max_r: 30 } }
  expect(estimateCredits({ ...form, spec: { provider }, references } as GenerationForm, tables)).toBe(credits)
})

test.each<[AssetRecord[], string]>([
  [[asset('video', 2, { format: 'MOV' }), asset('audio', 15), ...images(4)], ''],
  [[asset('video', 5, { format: 'm4v' })], 'referenceMaterialFormatError'],
  [[asset('image', 0, { size: 31_457_281 })], 'referenceImageSizeError'],
  [[asset('video', 1.9)], 'referenceMediaDurationError'],
  [[asset('audio', 15.1)], 'referenceMediaDurationError'],
  [[asset('video', Number.NaN)], 'referenceMediaDurationError'],
  [images(5), 'REFERENCE_LIMIT'],
  [[2, 2, 2, 2].map((seconds) => asset('video', seconds)), 'REFERENCE_LIMIT'],
  [[asset('audio')], 'referenceAudioOnlyError'],
  [[asset('video', 8), asset('video', 8)], 'referenceVideoTotalDurationError'],
  [[asset('image'), asset('audio', 8), asset('audio', 8)], 'referenceAudioTotalDurationError'],
])('mixed references, case %#, for a model of four images', (assets, broken) => {
  const spec = { code: 'a', displayName: 'A', maxReferenceImages: 4 }
  const check = () => checkMixedReferences(assets, { spec, referenceMode: 'omni' })
  if (broken) expect(check).toThrow(broken)
  else expect(check).not.toThrow()
})

test('a frame is an image, and a limit of 0 images is no limit of its own', () => {
  expect(() => checkFrames([asset('video')])).toThrow('referenceMaterialFormatError')
  const spec = { code: 'a', displayName: 'A', maxReferenceImages: 0 }
  expect(() => checkMixedReferences(images(9), { spec, referenceMode: 'omni' })).not.toThrow()
})

test('mentions are numbered within their kind', () => {
  const references = [asset('image'), asset('video'), asset('image')]
  expect(references.map((_, position) => mentionTag(references, position))).toEqual([
    '@图片1',
    '@视频1',
    '@图片2',
  ])
})

test('a model is new until its last day ends in Beijing', () => {
  const end = Date.parse('2026-10-09T15:59:59Z')
  expect([end, end + 1000].map((time) => isNewVideoModel('minimax_h3', time))).toEqual([true, false])
})
