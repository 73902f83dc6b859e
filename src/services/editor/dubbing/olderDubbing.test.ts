import { expect, test } from 'vitest'
import { ROLE_TRANSLATION, TRANSLATION } from '@/session/taskTypes'
import { dubPendingRows, testEditor } from '@/testing/testEditor'

const STEPS = 40

/** Numbers from 0 up to a limit, the same for the same seed. */
function dice(seed: number) {
  let state = seed
  return (limit: number) => (state = (state * 48_271) % 2_147_483_647) % limit
}

const words = (texts: unknown[]) => texts.join(' ').match(/\w+/g)?.toSorted()

test.each([
  ['one speaker, voices told by their files', 1, TRANSLATION, undefined],
  ['one speaker, voices told by their times', 2, TRANSLATION, []],
  ['two speakers, voices told by their files', 3, ROLE_TRANSLATION, undefined],
  ['two speakers, voices told by their times', 4, ROLE_TRANSLATION, []],
  ['one speaker, files that are gone', 5, TRANSLATION, [1]],
])(
  'however an older dubbing is edited, each text is heard once and paid once (%s)',
  async (_, seed, taskType, files) => {
    const roll = dice(seed)
    const { editor, sent } = await testEditor({ rows: 5, legacy: true, taskType }, { editor: undefined })
    const rows = () => editor.project!.rows
    let typed = 0
    const type = (row: number) => editor.text(row, 'target', `a${++typed} b${typed} c${typed}.`)
    const edits = [
      type,
      (row: number) => {
        const before = rows()[row]!.targetText
        type(row)
        editor.text(row, 'target', before)
      },
      (row: number) => {
        const { timbre } = rows()[row]!
        if (!timbre) return
        const voice = { id: String(timbre), supportedLanguages: ['en'] }
        editor.voice(row, { ...voice, id: '1007' })
        editor.voice(row, voice)
      },
      (row: number) => editor.split(row, rows()[row]!.targetText.indexOf(' ') + 1),
      (row: number) => editor.merge(row),
      (row: number) => rows().length > 3 && editor.deleteRow(row),
      (row: number) => editor.time(row, 100 * row, 1000 + roll(13_000)),
      (row: number) => {
        const bg = roll(14_000)
        const added = { cueId: `added-${++typed}`, bg, eg: bg + 900, originalText: '', targetText: '' }
        editor.change((project) => project.rows.splice(row, 0, added))
        if (roll(4)) type(row)
      },
    ]

    rows().forEach((_row, index) => type(index))
    await dubPendingRows(editor)
    if (files) editor.change((project) => project.rows.forEach((row) => (row.relatedDestTrackS3Ids = files)))
    await editor.save()
    for (let step = 0; step < STEPS; step++) {
      try {
        edits[roll(edits.length)]!(roll(rows().length))
      } catch (error) {
        expect(String(error)).toMatch(/invalidCursor|mergeDifferentSpeakers|noRoomToInsert|RANGE_INVALID/)
      }
      if (roll(4)) continue
      await dubPendingRows(editor)
      const heard = words(Object.values(editor.project!.tracks).map((block) => block.ttsText))
      expect(heard, `step ${step}`).toEqual(words(rows().map((row) => row.targetText)))
    }
    const paid = sent('/compose-segment').map(({ body }) => Object(body).text)
    expect(paid).toEqual([...new Set(paid)])
  },
)
