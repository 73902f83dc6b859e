import { expect, test } from 'vitest'
import { toastText } from '@/platform/dialogs'
import type { TimelineKind } from '@/services/editor/project'
import { VoiceStore } from '@/services/speech/VoiceStore'
import { type SampleProject, testEditor } from '@/testing/testEditor'
import { audioSummary } from './audio/audioSummary'
import { EditorView } from './EditorView'
import { setOverlayTime } from './style/setOverlayTime'
import { addSubtitleAtPlayhead } from './subtitles/addSubtitleAtPlayhead'
import { BlockPress } from './timeline/BlockPress'
import { rulerSeconds, timelineTracks } from './timeline/timelineTracks'

async function openView(sample?: SampleProject) {
  const opened = await testEditor(sample)
  const { editor, library } = opened
  const view = new EditorView(editor, new VoiceStore(library), () => 'en-US')
  const rows = () => editor.project!.rows

  /** A finger on a block at 40 px a second, moved and lifted. */
  function touch(kind: TimelineKind, index: number, across = 0, down = 0) {
    const { items } = timelineTracks(editor.project!).find((track) => track.kind === kind)!
    const press = new BlockPress(editor, kind, items[index]!, 40, { clientX: 0, clientY: 0 })
    if (press.follow({ clientX: across, clientY: down })) press.release(view.selectBlock)
  }
  return { ...opened, view, rows, touch }
}

test('on the timeline a tap selects and seeks, a drag moves within the video, and a scroll does nothing', async () => {
  const { editor, view, rows, touch } = await openView()
  const { bg } = rows()[1]!
  view.pane = 'timeline'

  touch('subtitle', 1, 3, 10)
  expect([editor.selection, editor.currentMs, view.pane]).toEqual([[], 0, 'timeline'])

  touch('subtitle', 1, 5)
  expect([editor.dirty, editor.currentMs, view.pane, view.activeRow]).toEqual([false, bg, 'subtitles', 1])

  touch('subtitle', 1, 6)
  expect(rows()[1]!.bg).toBe(bg + 150)
  touch('subtitle', 1, 10_000)
  expect(rows()[1]!.eg).toBe(editor.project!.duration)
})

test('a selection is dragged as a whole, as far as its first block can go', async () => {
  const { editor, view, rows, touch } = await openView()
  const [, second, third] = rows()
  view.pane = 'timeline'
  editor.multiSelection = true
  touch('subtitle', 1)
  touch('subtitle', 2)
  touch('subtitle', 2, -10_000)
  expect([rows()[1]!.bg, rows()[2]!.bg]).toEqual([0, third!.bg - second!.bg])
  expect([editor.selection.length, editor.currentMs, view.pane]).toEqual([2, 0, 'timeline'])
})

test.each([
  [40, [0, 2, 4]],
  [12, [0, 4]],
  [56, [0, 1, 2, 3, 4, 5]],
])('at %i px a second the ruler of 4.2 s is marked %j', (scale, seconds) => {
  expect(rulerSeconds([-9000, 4200], scale)).toEqual(seconds)
})

test('a new row reaches from the playhead to the next row, 3 s at most, and needs room', async () => {
  const { editor, view, rows } = await openView()
  const { duration } = editor.project!
  const { bg } = rows()[1]!
  const addAt = (ms: number) => {
    editor.seek(ms)
    return view.runEditorAction(() => addSubtitleAtPlayhead(editor))
  }
  view.activeRow = 1
  await addAt(bg - 100.2)
  expect(rows()[1]).toMatchObject({ bg: bg - 100, eg: bg, targetText: '' })
  expect(view.activeRow).toBe(2)
  await editor.undo()
  expect(view.activeRow).toBe(1)
  await addAt(bg)
  expect(rows()[2]).toMatchObject({ bg, eg: bg + 3000, manualCreated: true })
  view.openRowAudio(2)
  await view.runEditorAction(() => editor.auditionCue(2))
  expect([view.sheet, view.errorText]).toEqual([undefined, 'Generate the dubbing first'])
  await addAt(duration)
  expect([rows().length, toastText.value]).toEqual([5, 'Not enough free time here to insert a subtitle'])
})

test('a refused edit leaves its sheet open, and the next action clears the banner', async () => {
  const { editor, view } = await openView()
  view.open('split', 0)
  await view.runAndClose(() => editor.split(0, 0))
  expect([view.sheet, view.errorText]).toEqual(['split', 'Place the cursor inside the text to split it'])
  await view.runAndClose(() => editor.split(0, 6))
  expect([view.sheet, view.errorText]).toEqual([undefined, ''])
})

test('an overlay takes only times inside the video', async () => {
  const { editor } = await openView()
  editor.overlay()
  const overlay = () => editor.project!.overlays[0]!
  setOverlayTime(editor, overlay().id, 1, '10')
  for (const start of ['12', ' ', '-1', 'soon'])
    expect(() => setOverlayTime(editor, overlay().id, 0, start)).toThrow('EDITOR_RANGE_INVALID')
  setOverlayTime(editor, overlay().id, 0, '2.5')
  expect(overlay().timeRange).toEqual([2500, 10_000])
})

test('volumes count as mixed only when they can be told apart', async () => {
  const { editor } = await openView()
  const mixedAfter = (volume: number) => {
    editor.setCueAudio(3, 'current', null, volume)
    return audioSummary(editor.project!.tracks).mixedVolume
  }
  expect([mixedAfter(1.0005), mixedAfter(0.5)]).toEqual([false, true])
})

test('the export falls back to a profile that the device has, and a cancelled one says nothing', async () => {
  const { editor, engine, view } = await openView()
  engine.bridge.exportProfiles = async () => ['high', 'baseline']
  await view.openExportSheet()
  expect([view.sheet, view.exportSettings.profile]).toEqual(['export', 'Baseline'])

  toastText.value = ''
  engine.endless = true
  const exporting = view.closeAndRun(
    () => editor.exportVideo(view.exportSettings),
    'videoEditor.downloadSuccess',
  )
  await expect.poll(() => editor.rendering).toBe(true)
  editor.cancelExport()
  await exporting
  expect([view.errorText, toastText.value, editor.editable]).toEqual(['', '', true])
})

test('a download that was cut short by leaving the page says nothing on the next one', async () => {
  const { editor, view } = await openView()
  editor.change((project) => (project.bgm = {}))
  await editor.syncPreview()
  toastText.value = ''
  const restoring = view.runEditorAction(editor.restoreBgm)
  editor.clear()
  await restoring
  expect([view.error, toastText.value]).toEqual(['', ''])
})
