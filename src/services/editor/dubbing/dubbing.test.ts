import { expect, test } from 'vitest'
import type { AppController } from '@/app/AppController'
import { AccountLibrary } from '@/session/AccountLibrary'
import { sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, type SignedInApp } from '@/testing/testApp'
import { dubPendingRows, openedEditor, targetTexts, testDownloader, testEditor } from '@/testing/testEditor'
import { testPlatform } from '@/testing/testPlatform'
import type { EditorSession } from '../EditorSession'
import { legacySynthesisRequest } from './legacyRequests'

const NEW_TEXTS = ['One.', 'Two.', 'Three.']
const LEGACY = { rows: 4, legacy: true }
const COMPOSE = { method: 'POST', path: '/task/*/compose-segment' }

const editors = new WeakMap<AppController, EditorSession>()

/** The user's one translation, open in this run of the app. */
async function editorOf(app: AppController, { service, account }: SignedInApp) {
  const taskId = account().tasks[0]!.id
  if (!editors.has(app))
    editors.set(app, await openedEditor(app.models.library, testDownloader(service), taskId))
  return editors.get(app)!
}

const quietly = (action: Promise<unknown>) => action.catch(() => {})

sweepFaults({
  name: 'dubbing three edited rows again, two of them merged',
  expected: NEW_TEXTS.length,
  async prepare(app, user) {
    user.service.addProject(PHONE_NUMBER, { rows: 3 })
    const editor = await editorOf(app, user)
    NEW_TEXTS.forEach((text, row) => editor.text(row, 'target', text))
    editor.merge(0)
  },
  start: async (app, user) => quietly(dubPendingRows(await editorOf(app, user))),
  waysOut: {
    async 'check status'(app, user) {
      await (await editorOf(app, user)).recoverSynthesis()
    },
    async 'give up after a refusal'(app, user) {
      const editor = await editorOf(app, user)
      user.service.fault({ method: '*', path: '*', effect: 'refuse' })
      await quietly(editor.recoverSynthesis())
      user.service.clearFaults()
      editor.giveUpSynthesis()
      await editor.open(editor.taskId)
    },
  },
  async again(app, user) {
    const editor = await editorOf(app, user)
    expect(targetTexts(editor)).toEqual(['One. Two.', 'Three.'])
    await dubPendingRows(editor)
    expect(editor.staleAudio).toBe(false)
  },
})

const EFFECTS = ['lose-reply', 'never-arrives', 'refuse', 'hold'] as const

test.each(EFFECTS)(
  'without a plan, no request is sent twice and no edit lost, whatever meets "%s"',
  async (effect) => {
    // The save with its check and reload, the check, the dubbing, and its save with check and reload.
    for (let skip = 0; skip < 8; skip++) {
      const { editor, service, reopened, charges } = await testEditor(LEGACY, { editor: undefined })
      editor.text(0, 'target', 'One.')
      service.fault({ method: '*', path: '*', effect, skip })
      await expect(dubPendingRows(editor)).rejects.toThrow()

      const after = await reopened()
      await quietly(after.recoverSynthesis())
      after.closeLegacySynthesis()
      await service.deliver()
      const reachedService = skip > 4 || (skip === 4 && ['lose-reply', 'hold'].includes(effect))
      expect(
        [targetTexts(after)[0], after.editable, after.staleAudio, charges()],
        `request ${skip + 1}`,
      ).toEqual(['One.', true, skip <= 4, Number(reachedService)])
    }
  },
)

test.each([{ rows: 4 }, LEGACY])(
  'a second tab does not pay again for what the first has dubbed (%o)',
  async (sample) => {
    const { editor, reopened, charges, service } = await testEditor(sample)
    editor.text(0, 'target', 'One.')
    await editor.preparePendingSynthesis()
    const [meanwhile, later] = [await reopened(), await reopened()]

    service.fault({ ...COMPOSE, effect: 'delay', ms: 0 })
    await Promise.all([editor.confirmAllSynthesis(), quietly(dubPendingRows(meanwhile))])
    await quietly(dubPendingRows(later))
    expect(charges()).toBe(1)
  },
)

test('Play, pressed while a batch is being sent, does not stop it', async () => {
  const { editor, engine, charges } = await testEditor(LEGACY)
  editor.text(0, 'target', 'One.')
  editor.text(2, 'target', 'Three.')
  await editor.preparePendingSynthesis()
  const batch = editor.confirmAllSynthesis()
  engine.bridge.update = () => batch.then(() => 'session')
  await editor.play()
  await batch
  expect([editor.editable, editor.staleAudio, charges()]).toEqual([true, false, 2])
})

test('nothing is sent when the device cannot keep the record', async () => {
  const { editor, phone, sent } = await testEditor(LEGACY)
  editor.text(0, 'target', 'One.')
  phone.storeDraft = () => {
    throw new Error('full')
  }
  await expect(dubPendingRows(editor)).rejects.toThrow('full')
  expect([sent('/compose-segment'), editor.pendingSynthesis, editor.editable]).toEqual([[], null, true])
})

test('audio that arrives after the user has left is placed at the next visit', async () => {
  const { editor, phone, reopened, charges } = await testEditor(LEGACY)
  const { request } = phone
  phone.request = (path, ...rest) => {
    if (path.endsWith('/compose-segment')) queueMicrotask(() => editor.clear())
    return request(path, ...rest)
  }
  editor.text(0, 'target', 'One.')
  await dubPendingRows(editor)
  const after = await reopened()
  await after.recoverSynthesis()
  expect([after.staleAudio, after.editable, charges()]).toEqual([false, true, 1])
})

test('audio whose save failed is placed without undoing what another tab has saved since', async () => {
  const { editor, service, reopened, charges } = await testEditor(LEGACY)
  editor.text(0, 'target', 'One.')
  await editor.save()
  const other = await reopened()
  service.fault({ method: 'PUT', path: '*', effect: 'never-arrives' })
  await expect(dubPendingRows(editor)).rejects.toThrow()
  other.text(2, 'target', 'Three.')
  await other.save()

  await editor.recoverSynthesis()
  const after = await reopened()
  expect([targetTexts(after)[2], after.pendingAudioIndices, charges()]).toEqual(['Three.', [2], 1])
})

test('closing the notice does not throw away audio that has arrived meanwhile', async () => {
  const { editor, phone, reopened, charges } = await testEditor(LEGACY)
  const { request } = phone
  let back = editor
  phone.request = async (path, ...rest) => {
    if (path.endsWith('/compose-segment')) {
      editor.clear()
      back = await reopened()
    }
    return await request(path, ...rest)
  }
  editor.text(0, 'target', 'One.')
  await dubPendingRows(editor)
  back.closeLegacySynthesis()
  await back.recoverSynthesis()
  expect([back.staleAudio, back.editable, charges()]).toEqual([false, true, 1])
})

test('a timeline that the service placed is sent whole with the row to dub', async () => {
  const { editor } = await testEditor(LEGACY)
  editor.change(({ tracks }) => {
    for (const block of Object.values(tracks)) block.actualPlacementMode = 'phase1_5'
  })
  editor.text(1, 'target', 'Two.')
  await expect(editor.prepareSynthesis(1)).rejects.toThrow('EDITOR_AUDIO_RELATION_MISSING')

  const project = editor.project!
  const task = { ...project.task, renderTimelineRevision: 3, renderTimelinePlanSha256: 'plan' }
  const [request] = legacySynthesisRequest(editor, { ...project, task }, 1).requests
  expect(request?.placementContext).toMatchObject({
    expectedTimelineRevision: 3,
    candidateItemId: `clip:${editor.cueTrackKeys(1)[0]}`,
    items: Object.values(project.tracks).map(({ bg, destTrackS3Id, ttsDuration }) => ({
      assetIdentity: `s3:${destTrackS3Id}:0:${ttsDuration}`,
      currentStartMs: bg,
      placementUserEdited: false,
    })),
  })
})

test('a batch that stopped at audio without a place goes on after the alignment', async () => {
  const { editor, charges } = await testEditor()
  const silent = { originalText: '', targetText: '', ttsText: '', cueId: 'silent' }
  editor.change(({ rows, duration }) => rows.push({ ...silent, bg: duration - 1, eg: duration }))
  editor.text(0, 'target', 'One. [fit]')
  editor.text(2, 'target', 'Three.')
  await expect(dubPendingRows(editor)).rejects.toMatchObject({ code: 211407 })
  await editor.recoverSynthesisFit()
  expect([editor.editable, editor.pendingAudioIndices]).toEqual([true, [2]])
  await dubPendingRows(editor)
  expect([editor.staleAudio, charges()]).toEqual([false, 2])
})

test('of a merged row only what says something else is paid for, also after a reload', async () => {
  const { editor, reopened, sent, charges } = await testEditor()
  editor.text(1, 'target', 'Two. [fit]')
  editor.text(2, 'target', 'Three.')
  editor.merge(0)
  editor.merge(0)
  await expect(dubPendingRows(editor)).rejects.toMatchObject({ code: 211407 })
  await editor.recoverSynthesisFit()
  const after = await reopened()
  await dubPendingRows(after)
  const texts = sent('/compose-segment').map(({ body }) => Object(body).text)
  expect([[...new Set(texts)], charges(), after.staleAudio]).toEqual([['Two. [fit]', 'Three.'], 2, false])
})

test('of a merged row only what says something else is paid for, though the editor was left during the save', async () => {
  const { editor, reopened, charges } = await testEditor()
  editor.text(0, 'target', 'One.')
  editor.merge(0)
  const saved = editor.save()
  editor.clear()
  await saved
  await dubPendingRows(await reopened())
  expect(charges()).toBe(1)
})

test('a merged row that an undo brings back after a save is not paid for whole', async () => {
  const { editor, reopened, charges } = await testEditor()
  editor.text(0, 'target', 'One.')
  editor.merge(0)
  await editor.save()
  editor.deleteRow(0)
  await editor.save()
  await editor.undo()
  await dubPendingRows(await reopened())
  expect(charges()).toBe(1)
})

test('a stale tab that may not save takes no known audio from the other tab', async () => {
  const { editor, reopened, charges } = await testEditor()
  const stale = await reopened()
  editor.text(0, 'target', 'One.')
  editor.text(1, 'target', 'Two.')
  await dubPendingRows(editor)
  editor.merge(0)
  editor.text(0, 'target', 'One. Three.')
  await editor.save()
  await expect(stale.save()).rejects.toThrow()
  await dubPendingRows(await reopened())
  expect(charges()).toBe(3)
})

test('a merged row is not left with audio that still says a half that was deleted', async () => {
  const { editor, reopened, sent } = await testEditor()
  editor.split(0, 'Hello,'.length)
  editor.selectAction({ kind: 'subtitle', key: editor.project!.rows[1]!.cueId! })
  editor.deleteSelection()
  await editor.save()
  const after = await reopened()
  after.text(1, 'target', 'Two.')
  after.merge(0)
  await dubPendingRows(after)
  expect(sent('/compose-segment').map(({ body }) => Object(body).text)).toEqual(['Hello,', 'Two.'])
})

test('what another phone has dubbed is not taken for a dubbing that was given up here', async () => {
  const { editor, service, session, taskId, reopened } = await testEditor()
  editor.text(0, 'target', 'One.')
  service.fault({ ...COMPOSE, effect: 'never-arrives', times: 2 })
  await quietly(dubPendingRows(editor))
  await quietly(editor.recoverSynthesis())
  editor.giveUpSynthesis()

  const library = new AccountLibrary(testPlatform(service), session)
  const other = await openedEditor(library, testDownloader(service), taskId)
  other.text(0, 'target', 'Uno.')
  await dubPendingRows(other)
  other.text(0, 'target', 'One.')
  await other.save()
  expect((await reopened()).pendingAudioIndices).toEqual([0])
})

test.each([{ rows: 4 }, LEGACY])('a voice that was only tried costs nothing (%o)', async (sample) => {
  const { editor, reopened, charges } = await testEditor(sample)
  const voice = { id: String(editor.project!.task.timbre), supportedLanguages: ['en'] }
  editor.merge(0)
  editor.voice(0, { ...voice, id: '1007' })
  await editor.save()
  const after = await reopened()
  after.voice(0, voice)
  await dubPendingRows(after)
  expect([after.staleAudio, charges()]).toEqual([false, 0])
})

test('an alignment whose save failed leaves no draft to decide on once its dubbing is settled', async () => {
  const { editor, service, reopened, drafts } = await testEditor()
  editor.text(1, 'target', `${'Far too long. '.repeat(8)}[fit]`)
  await expect(dubPendingRows(editor)).rejects.toThrow()
  service.fault({ method: 'PUT', path: '*', effect: 'never-arrives' })
  await expect(editor.recoverSynthesisFit()).rejects.toThrow()
  const after = await reopened()
  await after.recoverSynthesisFit()
  expect([after.editable, after.draftsAside.length, drafts()]).toEqual([true, 0, 0])
})

test('audio that awaits a place is aligned and settled without a second charge', async () => {
  const { editor, reopened, charges } = await testEditor()
  editor.text(1, 'target', 'This one is long. [fit]')
  await expect(dubPendingRows(editor)).rejects.toMatchObject({ code: 211407 })
  const after = await reopened()
  await expect(after.recoverSynthesis()).rejects.toMatchObject({ code: 211407 })
  expect([after.pendingSynthesis?._fitPending, after.mayGiveUp]).toEqual([true, false])
  after.giveUpSynthesis()
  await after.recoverSynthesisFit()
  expect([after.pendingSynthesis, after.editable, after.staleAudio, charges()]).toEqual([
    null,
    true,
    false,
    1,
  ])
  expect(await after.exportVideo()).toBe(true)
})

test.each([{}, LEGACY])(
  'a refused dubbing is told with its row, locks nothing, and is pending still (%j)',
  async (project) => {
    const { editor } = await testEditor(project)
    editor.text(1, 'target', '[fail]')
    await expect(dubPendingRows(editor)).rejects.toThrow(/#2$/)
    expect([editor.pendingSynthesis, editor.editable, editor.pendingAudioIndices]).toEqual([null, true, [1]])
  },
)

test('a voice that does not fit its row is kept, and fits without a second charge once the row is longer', async () => {
  const { editor, charges } = await testEditor(LEGACY)
  editor.time(0, 0, 300)
  editor.text(0, 'target', 'Seven words are far too many here.')
  await expect(dubPendingRows(editor)).rejects.toThrow('editor.voiceHurried#1')
  expect([editor.editable, editor.cueAudioSettings(0)!.speed]).toEqual([true, 5])
  editor.time(0, 0, 3000)
  editor.alignAudio()
  expect(editor.cueAudioSettings(0)!.speed).toBeLessThan(1.3)
  expect([editor.pendingAudioIndices, charges()]).toEqual([[], 1])
})

test.each([{ rows: 4 }, LEGACY])(
  'a subtitle that has nothing to say is named, and the others are dubbed without it (%o)',
  async (sample) => {
    const { editor, charges } = await testEditor(sample)
    editor.text(1, 'target', '')
    await expect(editor.preparePendingSynthesis()).rejects.toThrow('editor.noTextToDub#2')
    editor.text(2, 'target', 'Three.')
    await editor.preparePendingSynthesis()
    expect(editor.synthesis?.failures).toEqual(['editor.noTextToDub#2'])
    await editor.confirmAllSynthesis()
    expect([editor.pendingAudioIndices, charges()]).toEqual([[1], 1])
    for (const id of ['1007', String(editor.project!.task.timbre)]) {
      editor.voice(0, { id, supportedLanguages: ['en'] })
      await dubPendingRows(editor)
      expect(editor.pendingAudioIndices).toEqual([1])
    }
  },
)

test('what shares its audio with an emptied subtitle is paid once, however often an update is asked for', async () => {
  const { editor, charges } = await testEditor()
  editor.merge(0)
  editor.split(0, 'Hello, and welcome back. Today, '.length)
  editor.text(0, 'target', '')
  await dubPendingRows(editor)
  await expect(dubPendingRows(editor)).rejects.toThrow('editor.noTextToDub#1')
  expect(charges()).toBe(1)
})

test('a voice that says two subtitles still says both when the one that names it is rewritten', async () => {
  const { editor, sent } = await testEditor(LEGACY)
  editor.split(0, 'Hello,'.length)
  editor.change(({ rows }) => delete rows[1]!.relatedDestTrackS3Ids)
  await editor.save()
  editor.text(0, 'target', 'Hi,')
  await dubPendingRows(editor)
  expect(sent('/compose-segment').map(({ body }) => Object(body).text)).toEqual(['Hi, and welcome back.'])
})

test('a voice that was chosen for a subtitle which is gone again leaves nothing to dub', async () => {
  const { editor } = await testEditor({ ...LEGACY, taskType: 17 })
  const added = { cueId: 'added', bg: 0, eg: 500, originalText: '', targetText: '' }
  editor.change(({ rows }) => rows.unshift(added))
  editor.voice(0, { id: '1007', supportedLanguages: ['en'] })
  editor.selectAction({ kind: 'subtitle', key: 'added' })
  editor.deleteSelection()
  expect([editor.staleAudio, editor.pendingAudioIndices]).toEqual([false, []])
})

test.each([{ rows: 4 }, { ...LEGACY, taskType: 17 }])(
  'a subtitle that is added where another speaks gets a voice beside it, and nobody else is due (%o)',
  async (sample) => {
    const { editor, charges } = await testEditor(sample)
    const voices = () =>
      JSON.parse(editor.job()).audios.filter(({ kind }: { kind: string }) => kind === 'voice')
    const before = voices()
    const { bg } = editor.project!.rows[1]!
    const added = { cueId: 'added', manualCreated: true, bg, eg: bg + 900 }
    editor.change(({ rows }) => rows.splice(2, 0, { ...added, originalText: '', targetText: 'Wait.' }))
    await dubPendingRows(editor)
    await editor.syncPreview()
    expect([voices().slice(0, 4), voices().length, charges()]).toEqual([before, 5, 1])
  },
)

test('a merged row keeps both its voices when its text is replaced and typed back', async () => {
  const { editor, charges } = await testEditor()
  const voices = Object.keys(editor.project!.tracks)
  editor.merge(0)
  const [text] = targetTexts(editor)
  editor.text(0, 'target', 'Something else.')
  editor.text(0, 'target', text!)
  await dubPendingRows(editor)
  await editor.save()
  expect([Object.keys(editor.project!.tracks), charges()]).toEqual([voices, 0])
})

test('a half that went to another row and was written anew there is no longer heard in its old place', async () => {
  const { editor, sent } = await testEditor()
  editor.split(1, 'Today,'.length)
  editor.merge(0)
  editor.text(0, 'target', 'Something else.')
  await editor.save()
  await dubPendingRows(editor)
  expect(sent('/compose-segment').map(({ body }) => Object(body).text)).toEqual([
    'Something else.',
    'a short story.',
  ])
})
