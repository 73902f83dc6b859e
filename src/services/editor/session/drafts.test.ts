import { describe, expect, test } from 'vitest'
import { dubPendingRows, targetTexts, testEditor } from '@/testing/testEditor'
import type { EditorSession } from '../EditorSession'

type Edit = (editor: EditorSession) => void

async function twoTabs(sample: Parameters<typeof testEditor>[0]) {
  const user = await testEditor(sample)
  return { ...user, first: user.editor, second: await user.reopened() }
}

describe.each([
  ['with a plan', { rows: 4 }],
  ['without a plan', { rows: 4, legacy: true }],
  ['of subtitles only', { rows: 4, taskType: 13 }],
])('two tabs on a project %s', (_, sample) => {
  test('a stale tab is stopped, and its edits wait until they are restored beside the saved ones', async () => {
    const { first, second, reopened, drafts } = await twoTabs(sample)
    first.text(0, 'target', 'Mine.')
    first.split(2, 3)
    first.overlay()
    const expected = targetTexts(first).with(1, 'Theirs.')
    second.text(1, 'target', 'Theirs.')
    await dubPendingRows(second)
    await second.save()

    await expect(first.save()).rejects.toThrow()
    await first.open(first.taskId)
    expect([targetTexts(first), first.draftsAside.length]).toEqual([targetTexts(second), 1])
    // Neither a further edit nor a save decides on them.
    first.change(({ config }) => (config.open = false))
    await first.save()

    const later = await reopened()
    later.restoreDraft()
    await later.save()
    const saved = await reopened()
    expect([targetTexts(saved), drafts()]).toEqual([expected, 0])
    expect(saved.project).toMatchObject({ overlays: [{ text: '' }], config: { open: false } })
    expect(saved.pendingAudioIndices).toEqual('taskType' in sample ? [] : [0])
  })

  test.each(['typed', 'moved'])(
    'a row that the draft has %s stays one row, with the new text and times',
    async (edit) => {
      const { first, second, reopened } = await twoTabs(sample)
      const [typist, mover] = edit === 'typed' ? [first, second] : [second, first]
      const { bg, eg } = mover.project!.rows[1]!
      typist.text(1, 'target', 'Typed.')
      mover.time(1, bg + 100, eg - 100)
      await dubPendingRows(second)
      await second.save()

      const later = await reopened()
      later.restoreDraft()
      expect(targetTexts(later)).toEqual(targetTexts(typist))
      expect(later.project!.rows[1]).toMatchObject({ bg: bg + 100, eg: eg - 100 })
      if (edit === 'moved') expect(later.pendingAudioIndices).toEqual([])
    },
  )

  test('two rows that were merged since stay one, with the words of both', async () => {
    const { first, second, reopened } = await twoTabs(sample)
    const { bg, eg } = first.project!.rows[1]!
    first.text(0, 'target', 'Mine.')
    first.time(1, bg, eg - 100)
    second.merge(0)
    await second.save()

    const later = await reopened()
    later.restoreDraft()
    await later.save()
    const [mine, next, ...rest] = targetTexts(first)
    expect(targetTexts(later)).toEqual([`${mine} ${next}`, ...rest])
  })

  test('where both changed one row the restored draft wins, and can be undone', async () => {
    const { first, second, reopened } = await twoTabs(sample)
    first.text(0, 'target', 'Mine, in two halves.')
    first.split(0, 'Mine, '.length)
    second.text(0, 'target', 'Theirs, which is a good deal longer.')
    await dubPendingRows(second)
    await second.save()

    const later = await reopened()
    later.restoreDraft()
    await later.undo()
    expect(targetTexts(later)).toEqual(targetTexts(second))
    await later.redo()
    await dubPendingRows(later)
    await later.save()
    expect(targetTexts(await reopened())).toEqual(targetTexts(first))
  })
})

test('what was saved can be restored when the connection breaks during an undo', async () => {
  const { editor, service, reopened } = await testEditor({ rows: 2 })
  editor.text(0, 'target', 'One.')
  editor.text(1, 'target', 'Two.')
  await editor.save()
  await editor.undo()
  await editor.redo()
  editor.change(({ config }) => (config.open = false))
  await editor.save()
  await editor.undo()
  service.fault({ method: 'GET', path: '/task/*', effect: 'never-arrives' })
  await expect(editor.undo()).rejects.toThrow()

  const later = await reopened()
  later.restoreDraft()
  expect(targetTexts(later)).toEqual(['One.', 'Two.'])
})

test.each(['refuse', 'never-arrives'] as const)(
  'an undo that took nothing back (%s) leaves no draft that would go over the edits of another tab',
  async (effect) => {
    const { first, second, service, reopened } = await twoTabs({ rows: 2 })
    first.text(0, 'target', 'Mine.')
    await first.save()
    await second.open(second.taskId)
    second.text(0, 'target', 'Theirs.')
    await second.save()
    service.fault({ method: 'POST', path: '/task/*', effect })
    await expect(first.undo()).rejects.toThrow()
    expect((await reopened()).draftsAside).toEqual([])
  },
)

test('what a broken undo took back is offered, though another tab has retyped one of its texts since', async () => {
  const { first, second, service, reopened } = await twoTabs({ rows: 2 })
  first.text(0, 'target', 'Mine.')
  first.text(1, 'original', 'Mine as well.')
  await first.save()
  service.fault({ method: 'POST', path: '/task/*', effect: 'lose-reply' })
  await expect(first.undo()).rejects.toThrow()
  await second.open(second.taskId)
  second.text(0, 'target', 'Theirs.')
  await second.save()
  expect((await reopened()).draftsAside).toHaveLength(1)
})

test('what a redo brought back after a save is offered when the next undo breaks off', async () => {
  const { editor, service, reopened } = await testEditor({ rows: 2 })
  editor.text(0, 'target', 'One.')
  editor.text(0, 'target', 'Two.')
  await editor.undo()
  await editor.save()
  await editor.redo()
  await editor.save()
  service.fault({ method: 'POST', path: '/task/*', effect: 'lose-reply' })
  await expect(editor.undo()).rejects.toThrow()
  const later = await reopened()
  later.restoreDraft()
  expect(targetTexts(later)[0]).toBe('Two.')
})

test('what a redo leads to is offered when the editor is left meanwhile, with all that was saved before it', async () => {
  const { editor: before, reopened } = await testEditor({ rows: 2 })
  before.text(0, 'target', 'One.')
  const editor = await reopened()
  editor.text(1, 'target', 'Two.')
  await editor.undo()
  await editor.save()
  const redone = editor.redo()
  editor.clear()
  await redone
  const later = await reopened()
  later.restoreDraft()
  expect(targetTexts(later)).toEqual(['One.', 'Two.'])
})

test('a split keeps its dub when fields that the row lacked are null by now', async () => {
  const { editor, reopened } = await testEditor({ rows: 3 })
  const rows = JSON.parse(JSON.stringify(editor.project!.rows, (_, value) => value ?? undefined))
  editor.showSaved({ ...editor.project!, rows })
  editor.split(1, 3)
  const later = await reopened()
  later.restoreDraft()
  expect([targetTexts(later), later.pendingAudioIndices]).toEqual([targetTexts(editor), []])
})

const VOICE = { id: '1007', supportedLanguages: ['en'] }

test.each<[string, Edit, Edit, number[]]>([
  [
    'in the voice that both tabs chose, only what was typed',
    (first) => {
      first.voice(0, VOICE)
      first.text(0, 'target', 'Mine.')
    },
    (second) => second.voice(0, VOICE),
    [0],
  ],
  [
    'what was split from a deleted row',
    (first) => first.deleteRow(1),
    (second) => second.split(1, 'Today, '.length),
    [1],
  ],
  ['what was merged with a deleted row', (first) => first.deleteRow(1), (second) => second.merge(0), [0]],
])('after a restored draft is due for dubbing: %s', async (_, mine, theirs, due) => {
  const { first, second, reopened } = await twoTabs({ rows: 4 })
  mine(first)
  theirs(second)
  await dubPendingRows(second)
  const later = await reopened()
  later.restoreDraft()
  expect(later.pendingAudioIndices).toEqual(due)
})

test('the drafts of two tabs both outlast a reload', async () => {
  const { first, second, reopened, drafts } = await twoTabs({ rows: 2 })
  first.text(0, 'target', 'Mine.')
  second.text(1, 'target', 'Theirs.')
  ;(await reopened()).restoreDraft()
  const later = await reopened()
  expect([targetTexts(later), later.draftsAside, drafts()]).toEqual([['Mine.', 'Theirs.'], [], 1])
})

test('a tab that went on from a draft does not remove what was added to it since; only the user does', async () => {
  const { editor, reopened, drafts } = await testEditor({ rows: 2 })
  editor.text(0, 'target', 'Seen by both.')
  const second = await reopened()
  editor.text(1, 'target', 'Added since.')
  await second.save()
  const later = await reopened()
  expect(later.draftsAside).toHaveLength(1)
  later.discardDraft()
  expect([targetTexts(later), drafts()]).toEqual([targetTexts(second), 0])
})

test('settling the re-dub of one tab keeps the draft of another', async () => {
  const { first, second, service, reopened, charges } = await twoTabs({ rows: 2, legacy: true })
  first.text(0, 'target', 'Dubbed.')
  await first.preparePendingSynthesis()
  await second.open(second.taskId)
  second.text(1, 'target', 'Unsaved.')
  service.fault({ method: 'PUT', path: '*', effect: 'never-arrives' })
  await expect(first.confirmAllSynthesis()).rejects.toThrow()

  const later = await reopened()
  await later.recoverSynthesis()
  later.restoreDraft()
  expect([targetTexts(later), later.pendingAudioIndices, charges()]).toEqual([
    ['Dubbed.', 'Unsaved.'],
    [1],
    1,
  ])
})
