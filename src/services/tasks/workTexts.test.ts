import { expect, test } from 'vitest'
import { workFailureText } from './workTexts'

const reason = {
  code: 'FACE_MISSING',
  message: '没有找到人脸',
  messageEn: 'No face was found',
  retryable: false,
}

test.each([
  [{ failureInfo: { ...reason, code: '' }, errorMessage: 'Failed' }, 'No face was found'],
  [{ failureInfo: null, errorMessage: 'Failed', retryInfo: 'null' }, 'Failed'],
  [{ failureInfo: null, errorMessage: null, retryInfo: JSON.stringify(reason) }, 'No face was found'],
])('a failed work tells why: %j', (work, text) => {
  expect(workFailureText(work, 'en-US')).toBe(text)
})
