import { expect, test, vi } from 'vitest'
import { VoiceStore } from '@/services/speech/VoiceStore'
import { AccountLibrary } from '@/session/AccountLibrary'
import { testUser } from '@/testing/testUser'
import { VoiceLibraryView, type VoiceLibraryProps } from './VoiceLibraryView'

function libraryOf(user = testUser(), props: Partial<VoiceLibraryProps> = {}) {
  const voices = props.voices ?? new VoiceStore(user.library)
  const events = { login: vi.fn(), audition: vi.fn(), use: vi.fn(), removed: vi.fn() }
  const view = new VoiceLibraryView(
    { voices, owner: user.owner(), locale: 'en-US', playingVoice: '', ...props },
    events,
  )
  return { ...user, voices, events, view }
}

/** The tab of a user who has one voice of each state. */
async function mineTab() {
  const page = libraryOf()
  const { sandbox } = page.service
  sandbox.seed(sandbox.accounts.users.get(page.owner())!, 'en')
  await page.view.selectTab('mine')
  return { ...page, named: (name: string) => page.voices.mineVoices.find((voice) => voice.name === name)! }
}

test('a guest pages through every voice once and searches, but is asked to sign in for more', async () => {
  const user = testUser()
  const guest = new VoiceStore(new AccountLibrary(user.phone, () => ({ owner: 0, token: '' })))
  const { view, events, service } = libraryOf(user, { voices: guest, owner: 0 })
  await view.enter()
  for (let page = 0; page < 4; page++) await Promise.all([guest.load(false), guest.load(false)])
  expect(new Set(guest.system.map(({ id }) => id)).size).toBe(guest.total)
  expect(service.log().filter(({ path }) => path.endsWith('recommended'))).toHaveLength(3)

  guest.keyword = ' a warm English female voice '
  await guest.load()
  expect(guest.system[0]).toMatchObject({ nameEn: 'Eileen' })
  expect(guest.total).toBe(guest.system.length)

  await view.openDetail(guest.system[0]!)
  await view.toggleFavorite()
  await view.chooseVoice(guest.system[0]!)
  expect([events.login.mock.calls.length, events.use.mock.calls.length, view.actionError]).toEqual([2, 0, ''])
})

test('a picker offers only voices of its language that are not excluded, related ones too', async () => {
  const { view, voices, events } = libraryOf(testUser(), { selecting: true, excludedIds: ['1007'] })
  voices.filters = { langList: ['ja'] }
  voices.lockedLang = 'en'
  await view.enter()
  await view.openDetail(view.visibleVoices[0]!)
  await view.toggleRelated()
  expect(view.relatedVoices).not.toEqual([])
  for (const voice of [...view.visibleVoices, ...view.relatedVoices]) {
    expect(voice.supportedLanguages).toContain('en')
    expect(voice.id).not.toBe('1007')
  }
  expect(view.neighbour(view.visibleVoices[0]!, 1)?.id).toBe('1008')
  await view.chooseVoice(voices.system.find(({ id }) => id === '1007')!)
  expect(events.use).not.toHaveBeenCalled()
})

test('late replies are dropped, and a heart changes in the list and the sheet at once', async () => {
  const { view, voices, service } = libraryOf()
  const slow = (path: string) => service.fault({ method: '*', path, effect: 'delay', ms: 30 })
  slow('/timbre/discover/recommended')
  voices.filters = { genderList: [1] }
  const men = voices.load()
  await view.clearAllFilters()
  await men
  const [first, second] = voices.system
  expect(first!.gender).toBe(2)

  slow('/timbre/info/detail')
  await Promise.all([view.openDetail(first!), view.openDetail(second!)])
  expect(view.activeVoice!.id).toBe(second!.id)

  const heart = { collected: 1, collectCount: second!.collectCount! + 1 }
  await view.toggleFavorite()
  expect([view.activeVoice, voices.system[1], await voices.detail(second!)]).toMatchObject([
    heart,
    heart,
    heart,
  ])
})

test('a voice is used only once it is activated', async () => {
  const { view, events, service, named } = await mineTab()
  service.fault({ method: 'POST', path: '/user/timbre/info/activate', effect: 'refuse', message: 'No' })
  await view.chooseVoice(named('Lin, the host'))
  expect([view.actionError, events.use.mock.calls.length]).toEqual(['No', 0])
  await view.chooseVoice(named('Lin, the host'))
  expect(events.use).toHaveBeenCalledOnce()
  expect(named('Lin, the host').activationRequired).toBe(false)
})

test('the next voice is one that can be heard', async () => {
  const { view, named } = await mineTab()
  named('Late-night radio').auditionUrl = null
  expect(view.neighbour(named('My voice'), 1)).toBe(named('Lin, the host'))
})

test('a designed voice with a long description can be renamed, and deleting it gives no slot back', async () => {
  const { view, voices, library, named } = await mineTab()
  const long = 'x'.repeat(300)
  const { id } = named('Late-night radio')
  await library.api('/user/timbre/info/saveUpdate', 'POST', { id, name: 'Radio', description: long })
  await voices.mine()
  view.open('edit', named('Radio'))
  await view.saveVoiceEdit('Night', long.slice(1))
  expect([view.sheet, view.actionError]).toEqual(['edit', 'INVALID_NAME'])
  await view.saveVoiceEdit(' Night ', long)
  voices.mineType = 'design'
  expect(view.visibleVoices).toMatchObject([{ name: 'Night', remark: long }])

  view.open('delete', named('Night'))
  await view.confirmVoiceDelete()
  await library.account()
  expect([view.sheet, view.visibleVoices, library.rights!.timbreCloneUsed]).toEqual(['', [], 5])
})
