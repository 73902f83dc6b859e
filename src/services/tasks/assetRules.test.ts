import { expect, test } from 'vitest'
import type { AssetKind, AssetRecord, MediaConstraint } from '@/session/records'
import { assetRejectReason, mediaInfoLine } from './assetRules'

const MEGABYTE = 1024 ** 2
const SOUND: MediaConstraint = { formats: ['wav', 'mp3'], maxSizeMB: 50, maxDuration: 300 }

function asset(kind: AssetKind, seconds: string | null, megabytes = 1, format = '.MP3') {
  return { kind, format, size: megabytes * MEGABYTE, timeSpan: seconds, mediaInnerParam: '' } as AssetRecord
}

test.each([
  [asset('video', '9'), 'Asset type or size exceeds the allowed limits'],
  [asset('audio', '9', 10), ''],
  [asset('audio', '9', 10.1), 'Asset type or size exceeds the allowed limits'],
  [asset('audio', '5'), ''],
  [asset('audio', '4.9'), 'Asset duration is outside the allowed range'],
  [asset('audio', '60'), ''],
  [asset('audio', '60.1'), 'Asset duration is outside the allowed range'],
  [asset('audio', null), 'Asset duration is outside the allowed range'],
  [asset('image', null), ''],
])('asset %# is rejected with "%s" by plain limits', (picked, reason) => {
  const kinds: AssetKind[] = ['audio', 'image']
  const limits = { kinds, maxSizeMB: 10, minDuration: 5, maxDuration: 60 }
  expect(assetRejectReason(picked, limits, 'en-US')).toBe(reason)
})

test.each([
  [asset('audio', '299', 40), ''],
  [asset('audio', '299', 51), 'Over 50MB'],
  [asset('audio', '301'), 'Over 5 min'],
  [asset('audio', '9', 1, 'flac'), 'WAV/MP3 only'],
  [asset('video', '9'), 'Asset type or size exceeds the allowed limits'],
])('asset %# is rejected with "%s" by a constraint alone', (picked, reason) => {
  const kinds: AssetKind[] = ['audio']
  const limits = { kinds, maxSizeMB: 10, minDuration: 5, maxDuration: 60, constraint: SOUND }
  expect(assetRejectReason(picked, limits, 'en-US')).toBe(reason)
})

test.each([
  ['{"width":1920,"height":1080,"codec":"h264","sampleRate":48000}', '1920×1080 · h264 · 48000'],
  ['{"width":1920,"height":0,"codec":"aac","sampleRate":48000}', 'aac · 48000'],
  ['null', ''],
  ['', ''],
  ['{"width":', ''],
])('the media line of %s is "%s"', (mediaInnerParam, line) =>
  expect(mediaInfoLine({ mediaInnerParam } as AssetRecord)).toBe(line),
)
