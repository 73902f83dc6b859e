import { expect, test } from 'vitest'
import { editorBridge, type MediaPlugin } from './nativeEditor'

function answering(reply: string) {
  const answer = () => Promise.resolve(reply)
  const plugin: Partial<MediaPlugin> = { createEditorSession: answer, renderEditorSession: answer }
  return editorBridge(() => Promise.resolve(plugin as MediaPlugin))
}

test.each([
  ['{}', 'NATIVE_EDITOR_FAILED'],
  ['{"error":""}', 'NATIVE_EDITOR_FAILED'],
  ['null', 'NATIVE_EDITOR_FAILED'],
  ['<html>', 'NATIVE_EDITOR_FAILED'],
  ['{"id":"1","path":"a","error":"EXPORT_CANCELLED"}', 'EXPORT_CANCELLED'],
])('the reply %s fails with %s', async (reply, code) => {
  await expect(answering(reply).open('', () => {})).rejects.toThrow(code)
  await expect(answering(reply).render('1', () => {})).rejects.toThrow(code)
})
