import { expect, test, vi } from 'vitest'
import { dubPendingRows, testEditor } from '@/testing/testEditor'
import { DEFAULT_EXPORT_SETTINGS } from '../../editor-export/exportSettings'
import type { EditorTask } from '../project'
import { baseFileName } from './exportNames'

test('a video is exported once its dubbing is current, as the service has saved it', async () => {
  const { editor, engine, phone, sent, library, taskId } = await testEditor()
  editor.text(0, 'target', 'New words.')
  await expect(editor.exportVideo()).rejects.toThrow('EDITOR_STALE_AUDIO')
  expect(sent('/editor-config')).toEqual([])
  await dubPendingRows(editor)
  editor.template('boldYellow')

  expect(await editor.exportVideo()).toBe(true)
  expect(engine.rendered[0]!.overlays[0]).toMatchObject({ text: 'New words.', color: '#ffe500ff' })
  expect([phone.saved[0]!.name, editor.dirty, engine.outputs.size]).toEqual([
    '4 条字幕.mp4-edited.mp4',
    false,
    0,
  ])
  await expect(library.result(taskId)).rejects.toThrow('WEB_EDITOR_REQUIRED')

  expect(await editor.exportAudio('dubbingOnly')).toBe(true)
  expect(engine.documents).toMatchObject([{ name: '4 条字幕_dubbing.m4a' }])
})

test('custom settings reach the render alone; the preview gets its own job back', async () => {
  const { editor, engine, library, taskId } = await testEditor()
  const preview = engine.job
  await editor.exportVideo({ ...DEFAULT_EXPORT_SETTINGS, profile: 'High', bitrate: 1 })
  expect(engine.rendered[0]).toMatchObject({ profile: 'high', bitrate: 1_000_000 })
  expect([engine.job, editor.previewDirty]).toEqual([preview, false])
  // Nothing was edited, so the finished video is still the work's.
  expect(await library.result(taskId)).toMatchObject({ name: '4 条字幕.mp4' })

  await expect(editor.exportVideo({ ...DEFAULT_EXPORT_SETTINGS, fps: 25 })).rejects.toThrow(
    'EDITOR_RANGE_INVALID',
  )
  expect(editor.sessionId).toBe('')
  await editor.play()
  expect(engine.played).toEqual([preview])
})

test('an export takes in what another device saved, and no step back undoes that', async () => {
  const { editor, reopened } = await testEditor()
  editor.template('boldYellow')
  await editor.save()
  const other = await reopened()
  other.overlay()
  await other.save()
  await editor.exportVideo()
  await editor.undo()
  expect(editor.project!.overlays).toEqual(other.project!.overlays)
})

test('a cancelled render keeps the preview, and a dismissed save is no failure', async () => {
  const { editor, engine } = await testEditor(
    {},
    { saveVideo: () => Promise.reject(new Error('USER_CANCELLED')) },
  )
  expect([await editor.exportVideo(), engine.outputs.size]).toEqual([false, 0])

  engine.endless = true
  const exporting = editor.exportVideo()
  await vi.waitUntil(() => editor.rendering, 30_000)
  editor.cancelExport()
  await expect(exporting).rejects.toThrow('EXPORT_CANCELLED')
  expect([editor.sessionId, editor.editable]).toEqual(['session', true])
})

test('timed pieces reach the subtitle file until their text is edited', async () => {
  const { editor, engine } = await testEditor({ taskType: 13, rows: 1 })
  const targetDisplayCues = [
    { bg: 0, eg: 1000, lines: ['Hello,'] },
    { bg: 1000, eg: 3000, lines: ['and welcome', 'back.'] },
  ]
  editor.change(({ rows }) => Object.assign(rows[0]!, { bg: 500, eg: 3500, targetDisplayCues }))
  await editor.exportSubtitles()
  editor.text(0, 'original', '')
  editor.text(0, 'target', 'Hello,\n\nagain.')
  await editor.exportSubtitles()
  expect(engine.documents).toEqual([
    { name: '1 条字幕_zh.srt', text: '1\n00:00:00,500 --> 00:00:03,500\n大家好，欢迎回来。\n' },
    {
      name: '1 条字幕_en.srt',
      text: '1\n00:00:00,500 --> 00:00:01,500\nHello,\n\n2\n00:00:01,500 --> 00:00:03,500\nand welcome\nback.\n',
    },
    { name: '1 条字幕_en.srt', text: '1\n00:00:00,500 --> 00:00:03,500\nHello,\nagain.\n' },
  ])
  editor.text(0, 'target', ' ')
  await expect(editor.exportSubtitles()).rejects.toThrow('editor.emptySubtitlesExport')
})

test.each([
  ['a.b.mp4', 'a.b'],
  ['../x:y?.mov', '.._x_y_'],
  ['.mp4', 'video'],
  ['x'.repeat(130), 'x'.repeat(120)],
])('files of "%s" are named "%s"', (assetName, name) =>
  expect(baseFileName({ assetName } as EditorTask)).toBe(name),
)
