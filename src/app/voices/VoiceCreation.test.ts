import { expect, test, vi } from 'vitest'
import { readMedia } from '@/platform/mediaFiles'
import { phoneText } from '@/platform/phoneTexts'
import { encodeWav } from '@/platform/wav'
import type { RightsRecord } from '@/session/records'
import { sweepFaults, type PaidFlow } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, toolOf, type SignedInApp } from '@/testing/testApp'
import type { AppController } from '../AppController'

const SAVE = '/user/timbre/info/saveUpdate'
const SAVE_DESIGN = '/user/timbre/info/design/save'
const DESCRIPTION = 'A calm and friendly storyteller'
const ignored = () => {}

async function prepareClone(app: AppController, { phone }: SignedInApp) {
  const creation = app.models.voiceCreation
  await app.tools.openTool(toolOf('clone'))
  phone.pick({ name: 'me.mp3' })
  await creation.choose()
  Object.assign(creation, { name: 'Me', agreed: true })
  return creation
}

async function prepareDesign(app: AppController) {
  const creation = app.models.voiceCreation
  await app.tools.openTool(toolOf('voice'))
  Object.assign(creation, { description: DESCRIPTION, name: 'Teller' })
  await creation.generate()
  creation.selected = creation.candidates[0]!
  return creation
}

const made =
  (wanted: string) =>
  ({ service }: SignedInApp) =>
    service.log().filter(({ path, code }) => path === wanted && code === 0).length
const clonesMade = made(SAVE)

async function lookUp({ models }: AppController) {
  models.voiceCreation.restore()
  await models.voiceCreation.recover().catch(ignored)
  await models.voiceCreation.recoverDesign().catch(ignored)
}

async function clear({ models }: AppController) {
  models.voiceCreation.submission.giveUp()
  models.voiceCreation.designSubmission.giveUp()
}

const newVoices: Omit<PaidFlow, 'waysOut'>[] = [
  {
    name: 'a clone',
    prepare: prepareClone,
    start: (app) => app.models.voiceCreation.submitClone().catch(ignored),
    charges: clonesMade,
  },
  {
    name: 'a design',
    prepare: prepareDesign,
    start: (app) => app.models.voiceCreation.saveDesign().catch(ignored),
    charges: made(SAVE_DESIGN),
  },
]
for (const voice of newVoices) {
  // Without a request id nothing stops a cleared voice that arrives after the next one was sent; the card warns of that.
  sweepFaults({
    ...voice,
    effects: ['lose-reply', 'never-arrives', 'refuse', 'status'],
    waysOut: { 'looked up, then cleared': (app) => lookUp(app).then(() => clear(app)) },
  })
  sweepFaults({ ...voice, effects: ['lose-reply', 'hold', 'refuse'], waysOut: { 'looked up': lookUp } })
}

test.each(newVoices)('$name can be the first voice, of which the service has no list yet', async (voice) => {
  const user = await signedInApp()
  await voice.prepare(user.app, user)
  user.service.fault({ method: 'POST', path: '*/info/page', effect: 'status', status: 200, code: 0 })
  await voice.start(user.app, user)
  expect(voice.charges!(user)).toBe(1)
})

test('an unconfirmed clone stops every tab, and is cleared only after a look that found nothing', async () => {
  const user = await signedInApp()
  const first = await prepareClone(user.app, user)
  const second = await prepareClone(await reloadedApp(user.phone), user)
  user.service.fault({ method: 'POST', path: SAVE, effect: 'hold' })
  await expect(first.submitClone()).rejects.toThrow('request:fail')
  await expect(second.submitClone()).rejects.toThrow('CLONE_SUBMISSION_UNKNOWN')
  user.service.fault({ method: 'POST', path: '*/info/page', effect: 'never-arrives' })
  await second.recover().catch(ignored)
  second.submission.giveUp()
  await expect(second.recover()).rejects.toThrow('CLONE_SUBMISSION_UNKNOWN')
  expect(second.submission).toMatchObject({ mayGiveUp: true, pending: first.pending })

  await user.service.deliver()
  await second.recover()
  expect([second.step, second.pending, second.clonePending, clonesMade(user)]).toEqual([2, null, true, 1])
})

test('a cleared clone that arrives late stops the next one once, also after a reload and with another clip', async () => {
  const user = await signedInApp()
  const first = await prepareClone(user.app, user)
  user.service.fault({ method: 'POST', path: SAVE, effect: 'hold' })
  await first.submitClone().catch(ignored)
  await lookUp(user.app)
  first.submission.giveUp()
  const second = await prepareClone(await reloadedApp(user.phone), user)
  await user.service.deliver()
  await expect(second.submitClone()).rejects.toThrow('CLONE_ARRIVED_LATE')
  expect([second.name, second.pending, clonesMade(user)]).toEqual(['Me', null, 1])
  await second.submitClone()
  expect(clonesMade(user)).toBe(2)
})

test('the voice of a second attempt is not taken for the refused first', async () => {
  const user = await signedInApp()
  const creation = await prepareClone(user.app, user)
  user.service.fault({ method: 'POST', path: SAVE, effect: 'refuse' })
  await creation.submitClone().catch(ignored)
  await creation.submitClone()
  creation.clear()
  await (await prepareClone(user.app, user)).submitClone()
  expect(clonesMade(user)).toBe(2)
})

test('each wizard stays as it is while the other is used, also to its end', async () => {
  const user = await signedInApp()
  const creation = await prepareClone(user.app, user)
  await prepareDesign(user.app)
  await user.app.tools.openTool(toolOf('clone'))
  expect(creation).toMatchObject({ step: 0, name: 'Me', description: '', audio: { name: 'me.mp3' } })
  await creation.submitClone()
  creation.clearClone()
  await user.app.tools.openTool(toolOf('voice'))
  expect(creation).toMatchObject({ step: 1, name: 'Teller', description: DESCRIPTION })

  // Its voice is found while the other wizard shows, so it is not offered to be saved again.
  user.service.fault({ method: 'POST', path: SAVE_DESIGN, effect: 'lose-reply' })
  await creation.saveDesign().catch(ignored)
  await prepareClone(user.app, user)
  await creation.recoverDesign()
  expect(creation).toMatchObject({ name: 'Me', audio: { name: 'me.mp3' }, selected: null })
  await user.app.tools.openTool(toolOf('voice'))
  expect(creation).toMatchObject({ step: 0, name: '', candidates: [] })
})

test('finding an unconfirmed clone leaves a design where it is', async () => {
  const user = await signedInApp()
  const creation = await prepareClone(user.app, user)
  user.service.fault({ method: 'POST', path: SAVE, effect: 'lose-reply' })
  await creation.submitClone().catch(ignored)
  await user.app.tools.openTool(toolOf('voice'))
  await lookUp(user.app)
  expect(creation).toMatchObject({ mode: 'design', step: 0, pending: null })
  expect(user.app.models.library.rights).toMatchObject<Partial<RightsRecord>>({ timbreCloneUsed: 1 })
  await user.app.tools.openTool(toolOf('clone'))
  expect(creation).toMatchObject({ step: 2, clonePending: true })
})

test('finding an unconfirmed design leaves one that is being generated', async () => {
  const user = await signedInApp()
  const creation = await prepareDesign(user.app)
  user.service.fault({ method: 'POST', path: SAVE_DESIGN, effect: 'lose-reply' })
  await creation.saveDesign().catch(ignored)
  await Promise.all([creation.generate(), creation.recoverDesign()])
  expect(creation).toMatchObject({ description: DESCRIPTION, step: 1, candidates: [{}, {}] })
})

test('a clone is made from the clip that was confirmed, though another is chosen meanwhile', async () => {
  const user = await signedInApp()
  const creation = await prepareClone(user.app, user)
  const other = user.service.addAsset(PHONE_NUMBER, { name: 'other.wav', seconds: 20 })
  const submitted = creation.submitClone()
  await user.app.tools.useAssets([other], toolOf('clone'))
  await submitted
  const { body } = user.service.log().find(({ path }) => path === SAVE)!
  expect(body).toMatchObject({ format: 'mp3', audioSource: 'upload' })
  expect(body).not.toMatchObject({ audioS3Id: other.originalFileS3Id })
  expect(creation.audioFileId).toBe(other.originalFileS3Id)
})

test('a clone is followed until its sample is there, and the slots are loaded once', async () => {
  const user = await signedInApp()
  const creation = await prepareClone(user.app, user)
  const now = vi.spyOn(user.service.sandbox.clock, 'now').mockReturnValue(0)
  await creation.submitClone()
  await expect.poll(() => user.app.models.library.rights?.timbreCloneUsed).toBe(1)
  const loaded = user.sent('/user/right/current/right')
  const stages = []
  for (const time of [1000, 8000, 13_000]) {
    now.mockReturnValue(time)
    await user.app.page.poll!.tick()
    stages.push([creation.cloneStatus!.usable, user.app.page.poll!.due()])
  }
  expect(stages).toEqual([
    [false, true],
    [true, true],
    [true, false],
  ])
  expect(user.sent('/user/right/current/right') - loaded).toBe(1)
  // The list of voices shows what has become of others, so it needs their slots too.
  user.app.navigation.switchTab('voices')
  await expect.poll(() => user.sent('/user/right/current/right') - loaded).toBe(2)
})

test.each([
  ['never-arrives', false],
  ['refuse', true],
] as const)('a clone whose look-up meets "%s" is taken for lost: %s', async (effect, lost) => {
  const user = await signedInApp()
  const creation = await prepareClone(user.app, user)
  user.service.fault({ method: 'GET', path: '*/clone-status', effect })
  await creation.submitClone()
  expect([creation.clonePending, creation.cloneLost]).toEqual([true, lost])
})

test.each([
  [{ name: 'a.mp3', duration: 10, size: 52_428_800 }, ''],
  [{ name: 'a.mov', duration: 600 }, ''],
  [{ name: 'a.mp3', duration: 9.9 }, 'INVALID_CLONE_AUDIO'],
  [{ name: 'a.mp3', duration: 600.1 }, 'INVALID_CLONE_AUDIO'],
  [{ name: 'a.mp3', size: 52_428_801 }, 'INVALID_CLONE_AUDIO'],
  [{ name: 'a.m4a' }, 'INVALID_CLONE_FORMAT'],
])('choosing the file %j to clone gives the error "%s"', async (file, error) => {
  const { app, phone } = await signedInApp()
  phone.pick(file)
  await app.models.voiceCreation.choose().catch(ignored)
  expect(app.models.voiceCreation.error).toBe(error)
})

test('a silent recording gets its warnings; one that the page cuts off leaves that clip and no error', async () => {
  const { app, phone } = await signedInApp()
  const creation = app.models.voiceCreation
  await app.tools.openTool(toolOf('clone'))
  const silence = encodeWav(new Float32Array(16_000 * 31), 16_000)
  phone.pick({ name: 'silence.wav', duration: 31, bytes: new Uint8Array(await silence.arrayBuffer()) })
  await Promise.all([creation.record(), creation.record()])
  expect(creation.precheck!.issues).toEqual(['tooQuiet', 'mostlySilent'])

  const cutOff = creation.record()
  app.navigation.back()
  await cutOff
  expect(creation).toMatchObject({ recording: false, error: '', audio: { name: 'silence.wav' } })
})

test('a recording that ends because the phone goes dark is kept', async () => {
  const { app } = await signedInApp()
  const creation = app.models.voiceCreation
  await app.tools.openTool(toolOf('clone'))
  const recorded = creation.record()
  app.navigation.hide()
  await recorded
  expect(creation.audio).toMatchObject({ name: 'recording.wav' })
})

test('a recording ends at once while the phone still asks for the microphone', async () => {
  const { app } = await signedInApp()
  const creation = app.models.voiceCreation
  const { platform } = app.models.library
  const { recordAudio } = platform
  platform.recordAudio = () => recordAudio!(() => {})
  await Promise.all([creation.record(), creation.record()])
  expect(creation).toMatchObject({ recording: false, audio: null, error: '' })
})

test('a recording that was too short to use does not stay on the phone after signing out', async () => {
  const { app, phone } = await signedInApp()
  const creation = app.models.voiceCreation
  const recorder = vi.spyOn(app.models.library.platform, 'recordAudio')
  phone.pick({ name: 'short.wav', duration: 2 })
  await Promise.all([creation.record(), creation.record()])
  const { path } = await recorder.mock.results[0]!.value.done
  await app.navigation.logout()
  await expect(readMedia(path)).rejects.toThrow(phoneText('fileMissing'))
})

test('a design keeps two candidates, forgets the choice when made anew, and is found when its reply was lost', async () => {
  const { app, service, sent } = await signedInApp()
  const { voiceCreation: creation, library } = app.models
  await app.tools.openTool(toolOf('voice'))
  Object.assign(creation, { description: DESCRIPTION, gender: 'male', name: 'Teller' })
  await creation.generate()
  creation.selected = creation.candidates[0]!
  creation.language = 'uk'
  await creation.generate()
  expect(creation.selected).toBeNull()
  expect(new Set(creation.candidates.map((candidate) => creation.candidateUrl(candidate))).size).toBe(2)
  const asked = service.log().filter(({ path }) => path.endsWith('assist-preview-text'))
  expect(asked).toMatchObject([{ body: { language: 'Ukrainian' } }])

  creation.selected = creation.candidates[1]!
  service.fault({ method: 'POST', path: SAVE_DESIGN, effect: 'lose-reply' })
  await creation.saveDesign().catch(ignored)
  await expect(creation.saveDesign()).rejects.toThrow('CLONE_SUBMISSION_UNKNOWN')
  await creation.recoverDesign()
  await library.loadVoices()
  expect([sent(SAVE_DESIGN), creation.step, creation.candidates]).toEqual([1, 0, []])
  expect(library.voices).toMatchObject([{ name: 'Teller', type: 3, gender: 1, remark: DESCRIPTION }])
  expect(library.rights!.timbreCloneUsed).toBe(1)
})
