import { expect, test, vi } from 'vitest'
import type { AppController } from '@/app/AppController'
import type { CastModel } from '@/services/editor/cast/CastModel'
import type { SavedRole } from '@/services/editor/cast/records'
import type { VoiceRecord } from '@/session/records'
import { sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, type SignedInApp } from '@/testing/testApp'
import { openedEditor, testDownloader, testEngine } from '@/testing/testEditor'

/** A dubbing into English that has been scanned: 30 s, ten sentences of 2.8 s, three speakers. */
async function scanEpisode({ app, service }: SignedInApp) {
  const { id: assetId, projectId } = service.addAsset(PHONE_NUMBER, { seconds: 30 })
  const task = { taskType: 17, assetId, projectId, originalLang: 'zh', destLang: 'en' }
  const order = { task, requestId: `episode-${assetId}`, authorizedCredits: 20 }
  const id = await app.models.library.api<number>('/task/submissions', 'POST', order)
  service.sandbox.tasks.all.get(id)!.length = 0
}

async function openNewest(app: AppController) {
  await app.works.loadWorks()
  await app.detail.openWork(app.models.library.works.records[0]!)
  return app.models.cast
}

const voicesOf = (app: AppController, language: string) => app.models.library.recommendedVoices(language)
const keyOf = (cast: CastModel, name: string) => cast.roles.find((role) => role.name === name)!.key

/** The host is cloned, the guest has a voice of the library, and the narrator shares it. */
async function annotated(user: SignedInApp) {
  await scanEpisode(user)
  const cast = await openNewest(user.app)
  for (const [position, name] of ['Host', 'Guest', 'Narrator'].entries()) {
    cast.addRole(` ${name} `, null)
    cast.bind(cast.clusters[position]!.speaker, keyOf(cast, name))
  }
  cast.cloneSamples(keyOf(cast, 'Host'), [0, 2])
  cast.selectVoice(keyOf(cast, 'Guest'), (await voicesOf(user.app, 'en'))[0]!)
  cast.reuseVoice(keyOf(cast, 'Narrator'), cast.roles[1]!)
  return cast
}

async function pay(cast: CastModel) {
  await cast.estimate()
  return cast.confirm()
}

sweepFaults({
  name: 'the confirmation of the roles',
  prepare: (_, user) => annotated(user),
  start: (app) => pay(app.models.cast).catch(() => {}),
  waysOut: { 'opened again': openNewest },
  again: (app) => pay(app.models.cast),
})

test('a cast survives a reload, is charged as quoted, and comes back for the next episode', async () => {
  const user = await signedInApp()
  const before = await annotated(user)
  before.editText(3, 'Corrected')
  before.assign(9, keyOf(before, 'Guest'))

  const app = await reloadedApp(user.phone)
  const cast = await openNewest(app)
  expect(app.state.page).toBe('cast')
  expect(cast.buildPayload()).toEqual(before.buildPayload())
  await cast.estimate()
  expect(cast.quote).toMatchObject({ baseCharge: 20, newCloneCount: 1, totalCharge: 40 })
  expect(await cast.confirm()).toBe(true)
  expect(user.service.state(PHONE_NUMBER).ledger.at(-1)?.amount).toBe(-40)
  expect(user.phone.loadDraft!(user.credential.owner, `cast:${cast.taskId}`)).toBeUndefined()
  expect(await app.models.library.api('/user/timbre/info/page', 'POST', {})).toEqual([])

  await scanEpisode(user)
  await openNewest(app)
  expect(cast.roles.map(({ name, voiceMode }) => `${name} ${voiceMode}`)).toEqual([
    'Host EXISTING',
    'Guest EXISTING',
    'Narrator EXISTING',
  ])
  await cast.estimate()
  expect(cast.quote?.totalCharge).toBe(20)

  const [host, guest, narrator] = cast.roles
  const [, newer] = await voicesOf(app, 'en')
  cast.reuseVoice(narrator!.key, host!)
  const changed = { name: 'Guest', timbreId: newer!.id }
  await app.models.library.api(`/project/roles/${guest!.id}`, 'PUT', changed)
  await cast.open(cast.taskId)
  expect(cast.roles.map(({ timbreId }) => timbreId)).toEqual([host!.timbreId, newer!.id, host!.timbreId])

  const [foreign] = await voicesOf(app, 'ja')
  await app.models.library.api(`/project/roles/${guest!.id}`, 'PUT', { ...changed, timbreId: foreign!.id })
  await cast.open(cast.taskId)
  expect(cast.usedRolesMissingVoice).toMatchObject([{ name: 'Guest' }])
})

test('the finished dubbing opens in the editor with the confirmed sentences and voices', async () => {
  const user = await signedInApp()
  const { library } = user.app.models
  const cast = await annotated(user)
  cast.editText(1, '大家好。')
  await pay(cast)
  user.service.sandbox.tasks.all.get(cast.taskId)!.length = 0

  library.platform.editor = testEngine().bridge
  const editor = await openedEditor(library, testDownloader(user.service), cast.taskId)
  const [host, guest] = await library.api<SavedRole[]>(`/project/${cast.detail!.projectId}/roles`)
  expect(editor.project!.rows).toHaveLength(10)
  expect(editor.project!.rows.slice(0, 2)).toMatchObject([
    { timbre: host!.timbreId, timbreName: 'Host' },
    { timbre: guest!.timbreId, originalText: '大家好。', targetText: 'Hello, everyone.' },
  ])
})

test('an edit discards the quote, and a clone that loses its samples has no voice', async () => {
  const user = await signedInApp()
  const cast = await annotated(user)
  await cast.estimate()
  cast.editText(0, 'Changed')
  expect(await cast.confirm()).toBe(false)
  cast.assign(2, keyOf(cast, 'Guest'))
  expect(cast.usedRolesMissingVoice).toMatchObject([{ name: 'Host' }])
  cast.bind(cast.clusters[2]!.speaker, null)
  expect(cast).toMatchObject({ canConfirm: false, unassignedCount: 2, unassignedSpeakers: ['spk_2'] })
  expect(user.sent(`/task/${cast.taskId}/cast-confirm`)).toBe(0)
})

test.each<[Partial<VoiceRecord>, string]>([
  [{ id: '7', supportedLanguages: ['ja'] }, 'INVALID_VOICE_LANGUAGE'],
  [{}, 'VOICE_ALREADY_ASSIGNED'],
  [{ id: '07' }, 'INVALID_VOICE'],
  [{ id: '1'.repeat(20) }, 'INVALID_VOICE'],
])('the voice %j is refused with %s', async (change, code) => {
  const user = await signedInApp()
  const cast = await annotated(user)
  const [taken] = await voicesOf(user.app, 'en')
  expect(() => cast.selectVoice(keyOf(cast, 'Host'), { ...taken!, ...change })).toThrow(new Error(code))
  expect(cast.roles[0]!.voiceMode).toBe('CLONE_THIS')
})

test.each([
  ['lose-reply', true],
  ['never-arrives', false],
] as const)(
  'after a confirmation that meets "%s" editing is locked until Refresh',
  async (effect, confirmed) => {
    const user = await signedInApp()
    const cast = await annotated(user)
    user.service.fault({ method: 'POST', path: `/task/${cast.taskId}/cast-confirm`, effect })
    await expect(pay(cast)).rejects.toThrow()
    expect(cast).toMatchObject({ uncertain: true, editable: false, quote: undefined })
    expect(await cast.recover()).toBe(confirmed)
    expect(cast.canConfirm).toBe(!confirmed)
  },
)

test('a confirmation that arrives after a cancel and a new scan is not charged, and the new scan starts afresh', async () => {
  const user = await signedInApp()
  const cast = await annotated(user)
  const otherTab = await openNewest(await reloadedApp(user.phone))
  user.service.fault({ method: 'POST', path: `/task/${cast.taskId}/cast-confirm`, effect: 'hold' })
  await expect(pay(cast)).rejects.toThrow()
  await otherTab.action('cancel')
  await otherTab.action('rescan')
  otherTab.changed()
  await user.service.deliver()
  await cast.recover()
  expect(cast).toMatchObject({ editable: true, roles: [], unassignedCount: 10 })
  expect(user.account().charges).toBe(0)
})

test('of two tabs on one episode, the one behind takes up the work of the other before it edits or pays', async () => {
  const user = await signedInApp()
  const first = await annotated(user)
  const otherTab = await reloadedApp(user.phone)
  const second = await openNewest(otherTab)
  first.editText(0, 'From the first')

  second.addRole('Behind', null)
  await vi.waitUntil(() => second.editable)
  second.editText(1, 'From the second')
  await second.estimate()
  await user.app.navigation.show()
  first.editText(2, 'After the quote')

  expect(await second.confirm()).toBe(false)
  await vi.waitUntil(() => second.editable)
  expect(second.segments.slice(0, 3).map(({ text }) => text)).toEqual([
    'From the first',
    'From the second',
    'After the quote',
  ])

  expect(await pay(first)).toBe(true)
  await otherTab.navigation.show()
  expect([second.detail?.castStatus, user.account().charges]).toEqual([1, 1])
})

test('who comes back to the roles an hour later hears the speakers still, and learns that the time for them is over', async () => {
  const user = await signedInApp()
  const cast = await annotated(user)
  vi.setSystemTime(Date.now() + 3600_000)
  cast.clusters[0]!.clipUrl = 'run out'
  user.service.sandbox.tasks.all.get(cast.taskId)!.castStatus = 2
  await user.app.navigation.show()
  expect(cast.clusters[0]!.clipUrl).toContain('://')
  expect(cast.editable).toBe(false)
  vi.useRealTimers()
})

test('a draft meets roles that were deleted and saved since, without mixing up their keys', async () => {
  const user = await signedInApp()
  const { library } = user.app.models
  const { projectId } = user.service.addAsset(PHONE_NUMBER)
  const save = (name: string) => library.api<{ id: number }>(`/project/${projectId}/roles`, 'POST', { name })
  const [gone] = [await save('Gone'), await save('Kept')]
  await scanEpisode(user)
  const cast = await openNewest(user.app)
  const [voice] = await voicesOf(user.app, 'en')
  cast.selectVoice(keyOf(cast, 'Kept'), voice!)
  cast.bind('spk_1', keyOf(cast, 'Kept'))
  cast.bind('spk_0', keyOf(cast, 'Gone'))
  await library.api(`/project/roles/${gone.id}`, 'DELETE')
  await save('New')

  // As if an earlier run had counted the keys that this one gives out next.
  const { owner } = user.credential
  const key = `cast:${cast.taskId}`
  const draft = JSON.stringify(user.phone.loadDraft!(owner, key))
  user.phone.storeDraft!(owner, key, JSON.parse(draft.replace(/r_(\d+)/g, (_, n) => `r_${Number(n) + 2}`)))
  await cast.open(cast.taskId)
  cast.addRole('Added', 1)
  expect(cast.roles).toMatchObject([
    { name: 'Kept', timbreId: voice!.id },
    { name: 'New' },
    { name: 'Added' },
  ])
  expect(new Set(cast.roles.map((role) => role.key)).size).toBe(3)
  expect(cast.unassignedSpeakers).toEqual(['spk_0', 'spk_2'])

  user.phone.storeDraft!(owner, key, { ...JSON.parse(draft), segmentTexts: { 0: 5 } })
  await cast.open(cast.taskId)
  expect(cast.unassignedCount).toBe(10)
  expect(user.phone.loadDraft!(owner, key)).toBeUndefined()
})
