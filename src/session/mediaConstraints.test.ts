import { expect, test } from 'vitest'
import { LIP_AUDIO_LIMIT, mediaInfoFromAsset, mediaRejection, PORTRAIT_LIMIT } from './mediaConstraints'
import type { AssetRecord, MediaConstraint } from './records'

const MEGABYTE = 1_048_576
const VIDEO: MediaConstraint = { formats: ['mp4'], maxSizeMB: 200, maxWidth: 1920, maxHeight: 1080 }
const SWAP = { ...VIDEO, replacement: true }

test.each([
  [PORTRAIT_LIMIT, { format: 'PNG', size: 21 * MEGABYTE }, 'size', { size: 20 }],
  [PORTRAIT_LIMIT, { format: 'gif', size: 1 }, 'format', { formats: 'JPG/JPEG/PNG' }],
  [LIP_AUDIO_LIMIT, { format: '.wav', size: 1, duration: 301 }, 'maxDurationMinutes', { duration: 5 }],
  [LIP_AUDIO_LIMIT, { format: 'wav', size: 1, duration: 0 }, 'minDuration', { duration: 0 }],
  [SWAP, { format: 'mp4', size: 150 * MEGABYTE, duration: 10 }, 'size', { size: 100 }],
  [SWAP, { format: 'mp4', size: 150 * MEGABYTE, duration: 20 }, undefined, {}],
  [VIDEO, { format: '', size: 1, width: 1080, height: 1920 }, undefined, {}],
  [VIDEO, { format: 'mp4', size: 1, width: 1200, height: 1920 }, 'resolution', { resolution: '1920×1080' }],
])('%#: a medium that breaks a rule is told which', (constraint, media, reason, params) => {
  const rejection = reason && { key: `assetPicker.reject.${reason}`, params }
  expect(mediaRejection(media, constraint)).toEqual(rejection)
})

test.each([
  [
    '{"streams":[{"codec_type":"video","width":640,"displayWidth":360}],"format":{"duration":"8.5"}}',
    8.5,
    360,
  ],
  ['{"streams":{}}', 12.5, undefined],
  ['null', 12.5, undefined],
  ['{', 12.5, undefined],
])('an asset described by %s lasts %s s', (mediaInnerParam, duration, width) => {
  const asset = { format: '.MP4', size: 5, timeSpan: '12.5', mediaInnerParam } as AssetRecord
  expect(mediaInfoFromAsset(asset)).toMatchObject({ format: 'mp4', duration, width })
})
