import { expect, test } from 'vitest'
import { dubPendingRows, testEditor } from '@/testing/testEditor'

test('an audition plays only its row, and the next Play plays everything', async () => {
  const { editor, engine } = await testEditor()
  editor.split(1, 'Today, '.length)
  const { bg, eg } = editor.project!.rows[2]!
  await editor.auditionCue(2)
  expect(engine.played[0]).toMatchObject({ previewStartMs: bg, audios: [{ kind: 'voice', startMs: bg }] })
  expect(editor.auditionEnd).toBeCloseTo(eg, -1)
  engine.report({ currentMs: eg + 5, playing: true })
  expect([editor.auditionIndex, editor.playing]).toEqual([-1, false])

  await editor.play()
  expect(engine.played[1]!.audios).toHaveLength(5)
  editor.text(2, 'target', 'a long story.')
  await expect(editor.auditionCue(1)).rejects.toThrow('EDITOR_STALE_AUDIO')
})

test('Play shows the edits and lets go of replaced audio, unless a pause comes first', async () => {
  const { editor, engine, files } = await testEditor()
  const before = [...files]
  editor.text(0, 'target', 'New words.')
  await dubPendingRows(editor)
  const starting = editor.play()
  editor.pause()
  await starting
  expect(engine.played).toEqual([])
  await editor.play()
  expect(engine.played[0]!.overlays[0]!.text).toBe('New words.')
  expect([files.size, before.filter((path) => !files.has(path)).length]).toEqual([before.length, 1])
})

test('a failure of the preview shows until it is ready again', async () => {
  const { editor, engine } = await testEditor()
  engine.report({ error: 'PREVIEW_FAILED' })
  expect(editor.error).toBe('EDITOR_PREVIEW_FAILED')
  engine.report({ ready: true })
  expect(editor.error).toBe('')
})
