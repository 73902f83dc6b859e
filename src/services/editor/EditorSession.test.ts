import { describe, expect, test } from 'vitest'
import { computed } from 'vue'
import type { CompositionJob } from '@/platform/compositionJob'
import { PHONE_NUMBER } from '@/testing/testApp'
import { dubPendingRows, targetTexts, testEditor } from '@/testing/testEditor'
import type { EditorSession } from './EditorSession'
import type { EditorSelectionItem } from './project'

const OTHER_VOICE = { id: '1007', name: '马修', supportedLanguages: ['en'] }
const KINDS = [
  ['with a plan', { rows: 5 }],
  ['without a plan', { rows: 5, legacy: true }],
] as const

/** What the user sees of the rows. */
const shown = ({ project }: EditorSession) =>
  project!.rows.map(({ bg, eg, originalText, targetText }) => ({ bg, eg, originalText, targetText }))

function type(editor: EditorSession, row: number, text: string) {
  editor.beginTextEdit(row, 'target')
  for (let length = 1; length <= text.length; length++) editor.inputText(row, 'target', text.slice(0, length))
  editor.finishTextInput(row, 'target')
}

describe.each(KINDS)('a project %s', (_, sample) => {
  test('is edited, saved, reopened, undone across the save and dubbed again', async () => {
    const { editor, reopened, charges, sent } = await testEditor(sample)
    expect([editor.error, editor.editable, editor.dirty, editor.pendingAudioIndices]).toEqual([
      '',
      true,
      false,
      [],
    ])

    const steps = [shown(editor)]
    for (const edit of [
      () => type(editor, 0, 'Good morning to you all.'),
      () => editor.split(1, 'Today, '.length),
      () => editor.merge(3),
      () => editor.time(0, 50, 3000),
    ]) {
      edit()
      steps.push(shown(editor))
    }
    const edited = steps.at(-1)!
    expect(targetTexts(editor).slice(0, 4)).toEqual([
      'Good morning to you all.',
      'Today, ',
      'a short story.',
      'It began at one table. There were two of us.',
    ])
    expect(shown(await reopened())).toEqual(edited)

    expect(await editor.save()).toBe(true)
    expect([shown(editor), editor.dirty]).toEqual([edited, false])
    expect(shown(await reopened())).toEqual(edited)

    for (const step of steps.toReversed().slice(1)) {
      await editor.undo()
      expect(shown(editor)).toEqual(step)
      expect(shown(await reopened())).toEqual(step)
    }
    expect(editor.canUndo).toBe(false)
    while (editor.canRedo) await editor.redo()
    expect(shown(editor)).toEqual(edited)

    editor.text(2, 'target', 'a true story.')
    editor.text(4, 'target', 'It was fun.')
    expect(editor.pendingAudioIndices).toEqual([0, 1, 2, 4])
    await dubPendingRows(editor)
    expect(sent('/compose-segment').map(({ body }) => Object(body).text)).toEqual([
      'Good morning to you all.',
      'Today, a true story.',
      'It was fun.',
    ])
    expect([charges(), editor.pendingAudioIndices, editor.canUndo, editor.editable]).toEqual([
      3,
      [],
      false,
      true,
    ])
    expect((await reopened()).project).toEqual(editor.project)
  })

  test('keeps a chosen voice through a crash, and dubs in it', async () => {
    const { editor, reopened, sent } = await testEditor(sample)
    expect(() => editor.voice(0, { id: '1001', supportedLanguages: ['zh'] })).toThrow(
      'INVALID_VOICE_LANGUAGE',
    )
    editor.voice(0, OTHER_VOICE)
    const after = await reopened()
    await dubPendingRows(after)
    expect(sent('/compose-segment').map(({ body }) => Object(body).timbre)).toEqual(
      Array(5).fill(OTHER_VOICE.id),
    )
    expect((await reopened()).staleAudio).toBe(false)
  })

  test('dubs a row that the user added', async () => {
    const { editor } = await testEditor({ ...sample, seconds: 30 })
    const row = {
      cueId: 'added',
      bg: 28_500,
      eg: 29_900,
      originalText: '',
      targetText: '',
      timingUserEdited: true,
    }
    editor.selectAction({ kind: 'voice', key: editor.cueTrackKeys(4)[0]! })
    editor.deleteSelection()
    editor.time(4, 24_200, 28_000)
    editor.change(({ rows }) => rows.push(row))
    type(editor, 5, 'Bye.')
    await dubPendingRows(editor)
    expect([editor.pendingAudioIndices, editor.cueTrackKeys(4), editor.cueTrackKeys(5).length]).toEqual([
      [],
      [],
      1,
    ])
    await editor.syncPreview()
    expect(JSON.parse(editor.job()).audios[4]).toMatchObject({ kind: 'voice', startMs: row.bg })
  })

  test('loses and doubles no text when a lengthened row is split and merged again', async () => {
    const { editor } = await testEditor(sample)
    const text = 'Hello, and welcome back to a much longer opening line.'
    editor.text(0, 'target', text)
    const before = shown(editor)[0]
    editor.split(0, text.indexOf('opening'))
    expect(editor.translationGroup(1)).toEqual([0, 1])
    editor.merge(0)
    expect(shown(editor)[0]).toEqual(before)
  })

  test('loses no text when the halves of a row outgrow what it first said', async () => {
    const { editor, reopened } = await testEditor(sample)
    editor.split(0, 'Hello, and welcome back'.length)
    editor.text(1, 'target', ' again, my dear old friends.')
    const before = targetTexts(editor).join('')
    for (const word of ['friends', 'old', 'dear']) editor.split(1, targetTexts(editor)[1]!.indexOf(word))
    editor.merge(2)
    editor.merge(1)
    editor.merge(0)
    await editor.save()
    expect(targetTexts(await reopened()).join('')).toBe(before)
  })

  test.each([
    [1, 'Today', 'we begin.', 'Today we begin.'],
    [1, 'Today, a sh', 'ort tale.', 'Today, a short tale.'],
    [0, 'Today, a ', 'Now', 'Now short story.'],
  ])('joins half %i of "%s|…" as words when it was typed anew', async (half, first, typed, merged) => {
    const { editor } = await testEditor(sample)
    editor.split(1, first.length)
    type(editor, 1 + half, typed)
    await editor.save()
    editor.merge(1)
    expect(targetTexts(editor)[1]).toBe(merged)
  })

  test('keeps what was typed into a piece that the other row of a merge also shows', async () => {
    const { editor } = await testEditor(sample)
    editor.split(0, 'Hello, '.length)
    editor.split(1, '大家好，'.length, 'original')
    editor.text(1, 'original', '各位好，')
    editor.merge(0)
    expect(shown(editor)[0]!.originalText).toContain('各位好，')
  })

  test('reports no conflict after a save whose end the user did not see', async () => {
    const { editor, service, reopened, drafts } = await testEditor(sample)
    editor.text(0, 'target', 'Saved after all.')
    editor.split(1, 'Today, '.length)
    editor.change(({ config }) => (config.frame.y = 0.4321))
    editor.change(({ bgm }) => Object.values(bgm).forEach((block) => (block.volume = 0.5)))
    service.fault({ method: 'PUT', path: '*', effect: 'lose-reply' })
    await expect(editor.save()).rejects.toThrow()
    const after = await reopened()
    expect([after.error, shown(after), after.dirty]).toEqual(['', shown(editor), false])
    expect([after.draftsAside, drafts()]).toEqual([[], 0])
  })

  test('does not dub the half of a sentence that was deleted', async () => {
    const { editor } = await testEditor(sample)
    editor.split(1, 'Today, '.length)
    editor.change(({ rows }) => rows.splice(1, 1))
    editor.text(1, 'target', 'A true story.')
    await editor.preparePendingSynthesis()
    expect(editor.synthesis?.requests.map(({ text }) => text)).toEqual(['A true story.'])
  })

  test('no longer says a deleted subtitle, and says the rest of a halved one anew', async () => {
    const { editor, sent } = await testEditor(sample)
    const voices = () => Object.keys(editor.project!.tracks)
    const [first, ...others] = voices()
    editor.deleteRow(0)
    expect([voices(), editor.pendingAudioIndices]).toEqual([others, []])
    await editor.undo()
    expect([voices(), targetTexts(editor).length]).toEqual([[first, ...others], 5])
    editor.split(0, 'Hello, '.length)
    editor.deleteRow(0)
    expect([voices(), editor.pendingAudioIndices]).toEqual([[first, ...others], [0]])
    await dubPendingRows(editor)
    expect(sent('/compose-segment').map(({ body }) => Object(body).text)).toEqual(['and welcome back.'])
  })

  test('asks for no new voice when a subtitle is deleted that no voice says', async () => {
    const { editor } = await testEditor(sample)
    editor.split(0, 'Hello, '.length)
    editor.text(0, 'target', '')
    await dubPendingRows(editor)
    editor.merge(1)
    editor.deleteRow(0)
    expect([editor.pendingAudioIndices, editor.cueTrackKeys(0).length]).toEqual([[], 2])
  })

  test('keeps speed, volume, place and background through a save', async () => {
    const { editor, reopened } = await testEditor(sample)
    editor.setCueAudio(1, 'current', 1.5, 0.4)
    editor.moveActions({ kind: 'voice', key: editor.cueTrackKeys(1)[0]! }, 200)
    editor.selectAction({ kind: 'background', key: Object.keys(editor.project!.bgm)[0]! })
    editor.deleteSelection()
    await editor.restoreBgm()
    const { audios } = JSON.parse(editor.job())
    expect(audios[1]).toMatchObject({ speed: 1.5, volume: 0.4 })
    expect(audios.at(-1)).toMatchObject({ kind: 'background', sourceEndMs: editor.project!.duration })
    await editor.save()
    expect(JSON.parse((await reopened()).job()).audios).toEqual(audios)
  })
})

test('a merged row that is written anew is dubbed as one', async () => {
  const { editor, charges } = await testEditor()
  editor.merge(0)
  editor.text(0, 'target', 'Something else entirely.')
  await dubPendingRows(editor)
  expect([targetTexts(editor)[0], editor.pendingAudioIndices, charges()]).toEqual([
    'Something else entirely.',
    [],
    1,
  ])
  expect(editor.cueTrackKeys(0)).toHaveLength(1)
})

test('of a voice that says two subtitles, the one that is left is dubbed without the deleted one', async () => {
  const { editor, sent } = await testEditor()
  editor.change(({ tracks }) => {
    tracks['run:run-0']!.translationUnitIds!.push('translation-1')
    delete tracks['run:run-1']
  })
  editor.deleteRow(0)
  await dubPendingRows(editor)
  expect(sent('/compose-segment').map(({ body }) => Object(body).text)).toEqual(['Today, a short story.'])
})

test('on a task with several speakers a voice goes to one row, and speakers are never merged', async () => {
  const { editor } = await testEditor({ taskType: 17, rows: 3 })
  expect(() => editor.merge(0)).toThrow('videoEditor.mergeDifferentSpeakers')
  editor.voice(0, OTHER_VOICE)
  expect(editor.pendingAudioIndices).toEqual([0])
  await dubPendingRows(editor)
  expect([editor.staleAudio, editor.project!.rows[0]!.timbre]).toEqual([false, OTHER_VOICE.id])
})

test('subtitles that were all deleted stay deleted, and the last clip stays', async () => {
  const { editor, reopened } = await testEditor({ taskType: 13, rows: 2 })
  editor.splitVideo(1000)
  editor.multiSelection = true
  for (const { cueId } of editor.project!.rows) editor.selectAction({ kind: 'subtitle', key: cueId! })
  for (const { id } of editor.project!.clips) editor.selectAction({ kind: 'video', key: id })
  expect(editor.deleteSelection).toThrow('videoEditor.keepOneVideoClip')
  await editor.save()
  expect((await reopened()).project).toMatchObject({
    rows: [],
    clips: [{ sourceStart: 1000, timelineStart: 1000 }],
  })
})

function mergeAll(editor: EditorSession, endMs: number) {
  while (editor.project!.rows.length > 1) editor.merge(0)
  editor.time(0, 0, endMs)
}

test.each<[string, string, (editor: EditorSession) => void]>([
  ['a subtitle in halves', '0-3290 3500-6790', () => {}],
  ['halves that overlap', '0-3290 3500-6790', (editor) => editor.time(0, 0, 1200)],
  ['a half that was moved away', '0-960 3000-3400 3500-6790', (editor) => editor.time(1, 3000, 3400)],
  ['the half that is left', '960-3290 3500-6790', (editor) => editor.deleteRow(0)],
  ['a half that was merged on', '0-960 960-6790', (editor) => editor.merge(1)],
  ['a merged subtitle that was made shorter', '0-1454 1454-3000', (editor) => mergeAll(editor, 3000)],
  ['one that is too short for two pieces', '0-12', (editor) => mergeAll(editor, 12)],
])('originals stand beside their translations, in the video and in the .srt: %s', async (_, times, edit) => {
  const { editor, engine } = await testEditor({ taskType: 13, rows: 2 })
  editor.change(({ config }) => Object.assign(config, { open: false, originalOpen: true }))
  editor.split(0, 'Hello, '.length)
  edit(editor)
  const { overlays }: CompositionJob = JSON.parse(editor.job())
  expect(overlays.map(({ startMs, endMs }) => `${startMs}-${endMs}`).join(' ')).toBe(times)
  await editor.exportSubtitles()
  const written = [...JSON.stringify(engine.documents[0]).matchAll(/:(\d\d),(\d{3})/g)]
  expect(written.map(([, seconds, ms]) => Number(`${seconds}${ms}`))).toEqual(
    overlays.flatMap(({ startMs, endMs }) => [startMs, endMs]),
  )
})

test('a selection stays on its subtitle when another comes before it', async () => {
  const { editor } = await testEditor({ taskType: 13, rows: 4 })
  const [first, second, third] = targetTexts(editor)
  editor.selectAction({ kind: 'subtitle', key: editor.project!.rows[3]!.cueId! })
  editor.split(0, 2)
  editor.deleteSelection()
  expect(targetTexts(editor).join('')).toBe(`${first}${second}${third}`)
})

test('a selection moves as one, as far as its outermost items allow', async () => {
  const { editor } = await testEditor()
  const items: EditorSelectionItem[] = [1, 2].map((row) => ({ kind: 'subtitle', key: `cue-${row}` }))
  const [, first, second] = shown(editor)
  editor.multiSelection = true
  items.forEach(editor.selectAction)
  expect(editor.movementBounds(items[1]!)).toEqual([-first!.bg, editor.project!.duration - second!.eg])
  expect(() => editor.moveActions(items[1]!, -first!.bg - 1)).toThrow('EDITOR_RANGE_INVALID')
  editor.moveActions(items[1]!, -first!.bg)
  expect(
    shown(editor)
      .map(({ bg }) => bg)
      .slice(1, 3),
  ).toEqual([0, second!.bg - first!.bg])
})

test('a refused edit, or one that changes nothing, leaves no trace', async () => {
  const { editor, drafts } = await testEditor()
  editor.text(0, 'target', 'a😀 b')
  await editor.save()
  const { project, history } = editor
  for (const position of [0, 2, 5]) expect(() => editor.split(0, position)).toThrow('invalidCursor')
  for (const [start, end] of [
    [-1, 5],
    [5, 5],
    [5.1, 5.2],
    [NaN, 5],
    [0, project!.duration + 1],
  ] as const) {
    expect(() => editor.time(0, start, end)).toThrow('EDITOR_RANGE_INVALID')
  }
  expect(() => editor.setCueAudio(0, 'all', 0.09)).toThrow('EDITOR_RANGE_INVALID')
  editor.setCueAudio(0, 'current', editor.cueAudioSettings(0)!.speed)
  editor.style(project!.config.style)
  expect(editor.project).toBe(project)
  expect([history.undoStack.length, drafts()]).toEqual([1, 0])
})

test('the history holds sixty steps; a focused field, an AI split and a retranslation are one each', async () => {
  const { editor } = await testEditor()
  const texts = computed(() => targetTexts(editor))
  const long = 'This is the first sentence of it. Here is a second one, which goes on. And the third ends it.'
  for (let step = 0; step < 61; step++) editor.overlay()
  type(editor, 0, long)
  expect([texts.value[0], editor.history.undoStack.length]).toEqual([long, 60])
  editor.style({ ...editor.project!.config.style, fontSize: 45 })

  await editor.smartSplit(0)
  const pieces = texts.value
  expect(pieces.slice(0, 3).join('')).toBe(long)
  await editor.retranslate(1)
  expect(texts.value.slice(0, 2)).toEqual(['Hello, and welcome back', 'Today, a short story.'])

  await editor.undo()
  expect(texts.value).toEqual(pieces)
  await editor.undo()
  expect(texts.value[0]).toBe(long)
  await editor.undo()
  await editor.undo()
  expect(texts.value[0]).toBe('Hello, and welcome back.')
  editor.overlay()
  expect(editor.canRedo).toBe(false)
})

test('the Chinese comparison is fetched once for each state of the originals', async () => {
  const { editor, sent } = await testEditor({ taskType: 13, originalLang: 'en', destLang: 'ja' })
  for (let press = 0; press < 3; press++) await editor.toggleChineseComparison()
  expect([editor.comparisonText(0), sent('/translationBatch').length]).toEqual(['大家好，欢迎回来。', 1])
  editor.text(0, 'original', 'Take your time.')
  expect(editor.comparisonText(0)).toBe('Take your time.')
  await editor.toggleChineseComparison()
  expect(editor.comparisonText(0)).toBe('别急，慢慢来。')
})

test('another target language takes away the voices that cannot speak it', async () => {
  const { editor } = await testEditor()
  await expect(editor.translateLanguage('xx')).rejects.toThrow('INVALID_LANGUAGE')
  expect(await editor.translateLanguage('ja')).toBe(0)
  expect(editor.project).toMatchObject({ task: { destLang: 'ja', timbre: '' } })
  expect(targetTexts(editor)[0]).toBe('みなさん、おかえり。')
  await expect(editor.preparePendingSynthesis()).rejects.toThrow('videoEditor.pleaseSelectTimbre')
})

test('an edit stands when the device has no room for its draft', async () => {
  const { editor, phone } = await testEditor()
  phone.storeDraft = () => {
    throw new Error('full')
  }
  editor.text(0, 'target', 'Kept.')
  expect([targetTexts(editor)[0], editor.draftFailed]).toEqual(['Kept.', true])
})

test('nothing of a task appears once another is opened, and no file is left behind', async () => {
  const { editor, service, files, taskId } = await testEditor()
  const other = service.addProject(PHONE_NUMBER, { taskType: 13 })
  editor.text(0, 'target', 'Undone.')
  await editor.undo()
  for (let turns = 0; turns < 12; turns++) {
    const first = editor.open(taskId)
    for (let turn = 0; turn < turns; turn++) await new Promise(setImmediate)
    await Promise.all([editor.open(other), first])
    expect([editor.project?.task.id, editor.error, editor.editable, files.size]).toEqual([other, '', true, 1])
    // A redo would write the first task's texts into the other.
    expect(editor.canRedo).toBe(false)
  }
  editor.clear()
  expect([editor.project, editor.taskId, editor.sessionId, files.size]).toEqual([null, 0, '', 0])
})

test('after a broken download, another try asks only for what has not arrived', async () => {
  const { editor, service, taskId } = await testEditor({ rows: 20 })
  const asked = () => service.log().filter(({ path }) => path.startsWith('/file/download/')).length
  const all = asked()
  editor.clear()
  service.fault({ method: 'GET', path: '/file/download/*', effect: 'never-arrives', skip: all - 1 })
  await editor.open(taskId)
  expect(editor.sessionId).toBe('')
  const before = asked()
  await editor.open(taskId)
  expect([editor.error, editor.editable]).toEqual(['', true])
  expect(asked() - before).toBeLessThan(5)
})

test('without the engine a project opens without its media', async () => {
  const { editor, files } = await testEditor({}, { editor: undefined })
  expect([editor.editable, files.size]).toEqual([true, 0])
  await expect(editor.play()).rejects.toThrow('NATIVE_EDITOR_UNAVAILABLE')
})
