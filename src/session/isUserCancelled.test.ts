import { expect, test } from 'vitest'
import { ServiceError } from '@/platform/ServiceError'
import { isUserCancelled } from './isUserCancelled'

test.each([
  [' USER_CANCELLED ', true],
  ['user_cancelled', false],
  ['Canceled', true],
  ['chooseImage:fail cancel', true],
  ['chooseImage:failcancel', true],
  ['chooseVideo:fail user cancelled', true],
  ['cancelled by user', false],
])('"%s" counts as a cancellation: %s', (message, cancelled) => {
  expect(isUserCancelled(new Error(message))).toBe(cancelled)
  expect(isUserCancelled(new ServiceError(1, message))).toBe(false)
  expect(isUserCancelled(message)).toBe(false)
})
