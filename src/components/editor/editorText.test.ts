import { expect, test } from 'vitest'
import { editorErrorText, typedMs } from './editorText'

test.each([
  ['EDITOR_DOCUMENT_EXPORT_FAILED', 'File could not be saved'],
  ['ManifestV2 run 3 has no audio', 'The editing project is incomplete'],
  ['HTTP_503', 'The service is temporarily unavailable'],
  ['HTTP_404', 'Query failed. Re'],
  ['network Timed Out', 'The request timed out'],
  ['Failed to fetch', 'Connection failed'],
  ['EDITOR_RANGE_INVALID', 'The time, position or value'],
  ['videoEditor.keepOneVideoClip', 'Keep at least one video segment'],
  ['INVALID_VOICE_LANGUAGE', 'The edit result is unconfirmed'],
])('%s reads "%s…"', (message, start) => {
  expect(editorErrorText(message, 'en-US').slice(0, start.length)).toBe(start)
})

test('typed seconds are exact, so the very end of a video can be named', () => {
  expect(typedMs('8.05')).toBe(8050)
})
