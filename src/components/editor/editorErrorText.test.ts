import { expect, test } from 'vitest'
import { editorErrorText } from './editorErrorText'

test.each([
  ['EDITOR_DOCUMENT_EXPORT_FAILED', 'File could not be saved'],
  ['ManifestV2 run 3 has no audio', 'The editing project is incomplete'],
  ['Manifest text reference is missing', 'The editing project is incomplete'],
  ['subtitle segmentation lost text', 'Couldn’t split it'],
  ['HTTP_503', 'The service is temporarily unavailable'],
  ['HTTP_404', 'Query failed. Re'],
  ['network Timed Out', 'The request timed out'],
  ['Failed to fetch', 'Connection failed'],
  ['EDITOR_RANGE_INVALID', 'The time, position or value'],
  ['videoEditor.keepOneVideoClip', 'Keep at least one video segment'],
  ['The voice refused.\nTry another.#3', 'Subtitle 3: The voice refused.'],
  ['INVALID_VOICE_LANGUAGE', 'The edit result is unconfirmed'],
])('%s reads "%s…"', (message, start) => {
  expect(editorErrorText(message, 'en-US').slice(0, start.length)).toBe(start)
})
