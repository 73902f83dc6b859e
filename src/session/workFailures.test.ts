import { expect, test } from 'vitest'
import type { WorkRecord } from './records'
import { isRetryable, normalizeSpeechWork, workDisplayName } from './workFailures'

const info = (code: string, retryable: boolean) => ({ code, message: 'Reason', retryable })

test.each([
  ['no reason at all', {}, true],
  ['a service that forbids it', { failureInfo: info('PROVIDER_TIMEOUT', false) }, false],
  ['a service that allows it', { retryInfo: JSON.stringify(info('FACE_MISSING', true)) }, true],
  ['video dubbing', { taskType: 55, failureInfo: info('SYSTEM_BUSY', true) }, false],
  ['a missing sound track', { errorMessage: 'ASR found nothing' }, false],
  ['an overloaded model', { retryInfo: 'The model is busy' }, true],
  ['a reason beside missing retry details', { retryInfo: 'null', errorMessage: '积分不足' }, false],
  ['an audit by a model', { errorMessage: 'Audit model refused' }, false],
])('a failed work with %s may run again: %#', (_, work, retryable) => {
  expect(isRetryable(work)).toBe(retryable)
})

test('a speech work is named by its text and as long as its current sound', () => {
  const speech = {
    taskType: 2,
    status: 1,
    assetName: '',
    timeSpan: '9',
    destFileS3Id: 7,
    destRtasrInfo: ' The city never sleeps. It only changes its voice. ',
  } as WorkRecord
  const compositeProgressInfo = JSON.stringify({ audioDurationMs: 1500, originDestAudioS3Id: 7 })
  expect(workDisplayName(speech, 'en-US')).toBe('The city never sleeps. I…')
  expect(normalizeSpeechWork({ ...speech, compositeProgressInfo }).timeSpan).toBe('1.5')
  expect(normalizeSpeechWork({ ...speech, compositeProgressInfo, destFileS3Id: 8 }).timeSpan).toBe('9')
})
