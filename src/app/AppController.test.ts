import { afterEach, expect, test, vi } from 'vitest'
import { ServiceError } from '@/platform/ServiceError'
import { RECORDED_TASKS } from '@/session/taskTypes'
import { PHONE_NUMBER, reloadedApp, signedInApp, type SignedInApp, toolOf } from '@/testing/testApp'
import { AppController } from './AppController'

const ERASE = toolOf('erase')

afterEach(() => vi.useRealTimers())

/** The app with an uploaded video on the erase tool. */
async function pricedErase() {
  const signedIn = await signedInApp()
  const { app, phone } = signedIn
  await app.tools.openTool(ERASE)
  phone.pick({ name: 'clip.mp4', duration: 12, width: 1280, height: 720 })
  await app.sources.choose()
  await app.sources.upload()
  return signedIn
}

test('the back key closes what lies on top first, then goes back, then leaves the app', async () => {
  const { app, state } = await signedInApp()
  await app.tools.openTool(ERASE)
  Object.assign(state, {
    regionOpen: true,
    voicePickerOpen: true,
    importOpen: true,
    legalKind: 'terms',
    submitConfirm: true,
    languagePicker: 'target',
    showLogin: true,
    toolsOpen: true,
  })
  const open = () =>
    [
      state.regionOpen && 'region',
      state.voicePickerOpen && 'voice',
      state.importOpen && 'import',
      state.legalKind && 'legal',
      state.submitConfirm && 'confirm',
      state.languagePicker && 'language',
      state.showLogin && 'login',
      state.toolsOpen && 'tools',
      state.page,
    ].filter(Boolean)
  const order: unknown[] = []
  for (let presses = 0; presses < 9; presses++) {
    order.push(open()[0])
    expect(app.navigation.backPress()).toBe(true)
  }
  expect(order).toEqual([
    'region',
    'voice',
    'import',
    'legal',
    'confirm',
    'language',
    'login',
    'tools',
    'create',
  ])
  expect(state.page).toBe('home')
  expect(app.navigation.backPress()).toBe(false)
  await app.canvas.openCanvas()
  expect([app.navigation.backPress(), state.page]).toEqual([true, 'home'])
})

test('a session that the service ended leaves nothing of its user', async () => {
  const { app, service, state } = await pricedErase()
  expect(app.quotes.canSubmit).toBe(true)
  service.expire(PHONE_NUMBER)
  await app.works.loadAccount()
  expect(state).toMatchObject({ page: 'home', showLogin: true, quote: null, covers: {} })
  expect(state.notice).toBe(app.t('sessionExpired'))
  const { batch, flow, library } = app.models
  expect(flow.owner).toBe(0)
  expect([flow.video, flow.recovery, library.user, batch.assets[0]]).toEqual(Array(4).fill(undefined))
})

test.each([
  [201, [undefined, true]],
  [1003, [expect.any(String), false]],
])(
  'a 401 ends a session only with the code that rejects it, on a new page too: %i',
  async (code, outcome) => {
    for (const visit of [
      async ({ app }: SignedInApp) => app.navigation.show().then(() => app),
      ({ phone }: SignedInApp) => reloadedApp(phone),
    ]) {
      const user = await signedInApp()
      const fault = { effect: 'status', status: 401, code, message: 'No' } as const
      user.service.fault({ method: 'GET', path: '/user/getUserInfo', ...fault })
      const { state } = await visit(user)
      expect([await user.phone.secureSession!.read(), state.showLogin]).toEqual(outcome)
    }
  },
)

test('a 401 to the check of an earlier token comes late, and leaves the session of now', async () => {
  const { app, phone, service } = await signedInApp()
  const { request } = phone
  let reject: ((error: Error) => void) | undefined
  phone.request = () => {
    phone.request = request
    return new Promise((_, fail) => (reject = fail))
  }
  const checks = [app.navigation.show()]
  await vi.waitUntil(() => phone.request === request)
  const { token, owner } = service.signIn(PHONE_NUMBER)
  await app.models.flow.rotateToken(token)
  checks.push(app.navigation.show())
  await app.navigation.followSession()
  reject!(new ServiceError(201, 'No', 401))
  await Promise.all(checks)
  expect(app.models.flow.owner).toBe(owner)
  app.navigation.hide()
})

test('the next person finds no choice of the last one that changes a price or a result', async () => {
  const { app } = await signedInApp()
  const { avatar, speech, taskForm, voiceCreation } = app.models
  const shown = () => ({
    erase: taskForm.eraseMode,
    extras: [taskForm.removeSubtitle, taskForm.lipSync, taskForm.burnSubtitle],
    speech: speech.settings(),
    avatar: [avatar.mode, avatar.ratio, avatar.ratioChosen],
    voice: voiceCreation.gender,
  })
  const first = shown()
  Object.assign(taskForm, { eraseMode: 2, removeSubtitle: true, lipSync: true, burnSubtitle: false })
  Object.assign(speech, { rate: 80, volume: 80 })
  Object.assign(avatar, { mode: 'audio', ratio: '16:9', ratioChosen: true })
  voiceCreation.gender = 'male'
  await app.navigation.logout()
  expect(shown()).toEqual(first)
})

test('what earlier work has left set is named before it is paid for again', async () => {
  const { app } = await signedInApp()
  Object.assign(app.models.taskForm, { lipSync: true, burnSubtitle: false, faceMode: 'head' })
  await app.tools.openTool(toolOf('translate'))
  expect(app.page.submission?.().tool).toBe('视频翻译 · 口型同步 · 字幕不烧进成片')
  await app.tools.openTool(toolOf('face'))
  expect(app.page.submission?.().tool).toBe('换头')
  app.models.speech.language = 'ja'
  await app.tools.openTool(toolOf('tts'))
  expect(app.page.submission?.().tool).toBe('文本转语音 · 日语')
})

test('a changed option needs a new price, and the newest price wins', async () => {
  const { app, phone, state } = await pricedErase()
  const { request } = phone
  let failOldPrice: ((error: Error) => void) | undefined
  phone.request = (path, ...rest) => {
    if (!path.endsWith('/describe')) return request(path, ...rest)
    phone.request = request
    return new Promise((_, reject) => (failOldPrice = reject))
  }
  app.models.taskForm.eraseMode = 2
  app.models.taskForm.regions = [{ x: 0.1, y: 0.1, width: 0.4, height: 0.2 }]
  app.quotes.submit()
  expect(state).toMatchObject({ submitConfirm: false, notice: app.t('quoteChanged') })

  await vi.waitFor(() => expect(failOldPrice).toBeDefined())
  const newest = app.quotes.estimate()
  failOldPrice?.(new Error('old price'))
  await newest
  expect(state.quoteError).toBe('')
  app.quotes.submit()
  expect(state.submitConfirm).toBe(true)
})

test('a failure that comes late stays off the next page', async () => {
  const { app, service, state } = await signedInApp()
  service.fault({ method: 'POST', path: '/user/checkin/do', effect: 'refuse', code: 7, message: 'No' })
  const checkin = app.works.checkin()
  app.navigation.go('account')
  await checkin
  expect(state.notice).toBe('')
})

test('a price that has risen is asked for again, and the task can then be confirmed', async () => {
  const { app, state, account } = await pricedErase()
  const { cost } = state.quote!
  state.quote!.cost--
  await app.quotes.confirmSubmit()
  await vi.waitFor(() => expect([state.quote?.cost, state.notice]).toEqual([cost, app.t('quoteChanged')]))
  await app.quotes.confirmSubmit()
  expect(account().charges).toBe(1)
})

test('a look-up that fails late pulls nobody back to the form', async () => {
  const { app, service, state } = await pricedErase()
  service.fault({ method: 'POST', path: '/task/submissions', effect: 'never-arrives' })
  await app.quotes.confirmSubmit()
  app.navigation.switchTab('home')
  const lookUp = app.resume.open()
  app.navigation.go('account')
  await lookUp
  expect([state.page, state.notice]).toEqual(['account', ''])
})

test('back at home, work that was started meanwhile is listed, paid and followed', async () => {
  const { app: elsewhere, phone, account } = await pricedErase()
  const app = await reloadedApp(phone)
  app.navigation.go('support')
  await elsewhere.quotes.confirmSubmit()
  app.navigation.back()
  const { works } = app.models.library
  await vi.waitFor(() => expect([works.total, app.totalCredits]).toEqual([1, account().balance]))
  expect(app.page.poll?.due()).toBe(true)
})

test('what was paid is at home at once, though the lists of the service lag behind', async () => {
  const { app, service } = await pricedErase()
  const { works } = app.models.library
  service.lag(60_000)
  await app.works.loadHome()
  await app.quotes.confirmSubmit()
  expect([works.records[0]?.status, works.total, app.page.poll?.due()]).toEqual([0, 1, true])
})

test('a form that was short of credits can be sent after a visit to the plans', async () => {
  const { app, state } = await pricedErase()
  state.quote!.remaining = 0
  app.account.openPricing()
  app.navigation.back()
  await vi.waitFor(() => expect(app.quotes.canSubmit).toBe(true))
})

test('a picker whose limits come late does not open over the next page', async () => {
  const { app, state } = await pricedErase()
  const opening = app.sources.pickLibrary()
  app.navigation.back()
  await opening
  expect([state.page, state.assetPicker]).toEqual(['home', ''])
})

test('a chosen video that was deleted since is forgotten', async () => {
  const { app, phone } = await pricedErase()
  await app.models.collections.deleteAssets([app.models.flow.recovery!.assetId])
  const reloaded = await reloadedApp(phone)
  await reloaded.tools.openTool(ERASE)
  expect([reloaded.state.notice, phone.load(app.models.flow.owner, RECORDED_TASKS)]).toEqual(['', undefined])
})

test('signing out holds after a reload, though another tab signed in later', async () => {
  const { app, phone, save, signIn } = await signedInApp()
  await save({ version: 1, ...signIn() })
  await app.navigation.logout()
  expect((await reloadedApp(phone)).models.flow.owner).toBe(0)
})

test.each([
  { effect: 'delay', ms: 50 },
  { effect: 'never-arrives' },
  { effect: 'refuse', code: 201 },
] as const)(
  "signing out waits for no answer, and the late one is not the next session's: %j",
  async (trouble) => {
    const { app, phone, service, sent } = await signedInApp()
    const { flow } = app.models
    const sleeping = await reloadedApp(phone)
    service.fault({ method: 'GET', path: '/login/logout', ...trouble })
    await app.navigation.logout()
    expect(flow.owner).toBe(0)

    const next = '13900139000'
    await flow.api('/user/sendCode', 'POST', { phone: next, codeType: 'login' })
    await flow.login(next, service.inbox(next)[0]!.code, 'sms')
    const { owner } = flow
    const answers = trouble.effect === 'never-arrives' ? 0 : 1
    await vi.waitFor(() => expect(sent('/login/logout')).toBe(answers))
    await sleeping.navigation.show()
    const reloaded = await reloadedApp(phone)
    expect([flow.owner, sleeping.models.flow.owner, reloaded.models.flow.owner]).toEqual([owner, 0, owner])
    expect([app.state.notice, sleeping.state.showLogin]).toEqual(['', true])
  },
)

test.each([
  [undefined, 'create'],
  [{ effect: 'never-arrives' }, 'home'],
  [{ effect: 'refuse', code: 201 }, 'home'],
] as const)(
  'a tool tapped while the saved session is checked opens with it, and the next person finds nothing: %j',
  async (trouble, page) => {
    const { phone, service, sent } = await signedInApp()
    const app = new AppController(phone)
    const { agent, flow } = app.models
    if (trouble) service.fault({ method: 'GET', path: '/user/getUserInfo', ...trouble })
    const { request } = phone
    phone.request = (...check) => {
      phone.request = request
      const reply = request<never>(...check)
      app.navigation.switchTab('agent')
      agent.draft = 'A film about me'
      app.navigation.switchTab('home')
      void app.tools.openTool(ERASE)
      expect(app.state).toMatchObject({ page: 'home', awaited: 'erase' })
      return reply
    }
    await app.navigation.show()
    expect(app.state).toMatchObject({ page, awaited: '' })
    // A page that loads again would take the form from under the typing hand.
    expect(sent('/project/list')).toBe(flow.owner ? 1 : 0)

    if (flow.owner) return
    const next = '13900139000'
    app.state.showLogin = true
    app.models.auth.phone = next
    await flow.api('/user/sendCode', 'POST', { phone: next, codeType: 'login' })
    // Back from reading the code.
    await app.navigation.show()
    await flow.login(next, service.inbox(next)[0]!.code, 'sms')
    await app.navigation.login()
    expect(agent.draft).toBe('')
  },
)

test('a tab that could not check its saved session shows nothing of it to whoever signs in elsewhere', async () => {
  const { phone, save, service } = await signedInApp()
  service.fault({ method: 'GET', path: '/user/getUserInfo', effect: 'never-arrives' })
  const app = await reloadedApp(phone)
  app.models.agent.draft = 'A film about me'
  const next = service.signIn('13900139000')
  await save({ version: 1, ...next })
  await app.navigation.show()
  expect([app.models.flow.owner, app.models.agent.draft]).toEqual([next.owner, ''])
})

test('a phone that wakes before its line does checks its session again, but not once it is put away', async () => {
  const { app, service, state } = await signedInApp()
  service.fault({ method: 'GET', path: '/user/getUserInfo', effect: 'never-arrives', times: 2 })
  vi.useFakeTimers()
  await Promise.all([app.navigation.show(), app.navigation.show()])
  app.navigation.hide()
  await vi.advanceTimersByTimeAsync(5000)
  expect(app.navigation.shown).toBe(false)
  await app.navigation.show()
  expect(state.notice).not.toBe('')
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(state.notice).toBe(''))
})

test('the check of a saved session locks no sign-in that is being filled in', async () => {
  const { phone, service } = await signedInApp()
  service.fault({ method: 'GET', path: '/user/getUserInfo', effect: 'never-arrives' })
  vi.useFakeTimers()
  const { models, state } = await reloadedApp(phone)
  state.showLogin = true
  await vi.advanceTimersByTimeAsync(5000)
  expect(models.flow.owner).toBe(0)
  state.showLogin = false
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(models.flow.owner).toBeGreaterThan(0))
})

test('a token that one tab renews keeps the others signed in', async () => {
  const { app, phone, service } = await signedInApp()
  const { flow } = app.models
  const sleeping = await reloadedApp(phone)
  const { accounts } = service.sandbox
  await flow.rotateToken(accounts.renew(accounts.byToken(flow.token)!))
  await sleeping.navigation.show()
  expect([sleeping.models.flow.owner, sleeping.state.showLogin]).toEqual([flow.owner, false])
})

test.each([
  ['unlinking a sign-in', false],
  ['deleting the account', true],
])(
  'a tab that meets its ended token does not end the one that waits for the answer to %s',
  async (_, deletes) => {
    const { app, phone, service } = await signedInApp()
    const { account, flow, library } = app.models
    const { owner } = flow
    const other = await reloadedApp(phone)
    service.sandbox.accounts.byToken(flow.token)!.email = 'lin@example.com'
    await library.account()
    await account.code('cancelUser', PHONE_NUMBER)
    const { code } = service.inbox(PHONE_NUMBER)[0]!
    phone.storeDraft!(owner, 'canvas:new', { name: 'Film' })

    let followed: Promise<void> | undefined
    const { request } = phone
    phone.request = async (...call) => {
      const reply = await request<never>(...call)
      if (/cancel$|unbind/.test(call[0])) {
        await expect(other.models.library.account()).rejects.toMatchObject({ code: 201 })
        followed = app.navigation.followSession()
        await new Promise((goOn) => setTimeout(goOn))
      }
      return reply
    }
    if (deletes) await account.cancel(code, true).then(app.navigation.accountDeleted)
    else await account.unbind('EMAIL', code)
    await followed
    const kept = Boolean(phone.loadDraft!(owner, 'canvas:new'))
    expect([flow.owner, kept, app.state.notice]).toEqual(deletes ? [0, false, ''] : [owner, true, ''])
  },
)

test('what is chosen while a tool opens stays, and so does its open confirmation', async () => {
  const { app, service, state } = await signedInApp()
  const [used, chosen] = [service.addAsset(PHONE_NUMBER), service.addAsset(PHONE_NUMBER)]
  await app.models.batch.loadLimits()
  service.fault({ method: 'GET', path: '/project/list', effect: 'delay', ms: 100 })
  const opened = app.tools.useAssets([used], ERASE)
  await app.sources.selectVideoAssets([chosen])
  app.quotes.submit()
  await opened
  expect([state.submitConfirm, app.models.batch.assets[0]!.id]).toEqual([true, chosen.id])
})

test('the form shows and sells its own tool, whatever was opened from it', async () => {
  const { app, account } = await pricedErase()
  await app.voiceLibrary.create('clone')
  app.navigation.back()
  await vi.waitFor(() => expect(app.quotes.canSubmit).toBe(true))
  expect(app.title).toBe(app.t('erase'))
  await app.quotes.confirmSubmit()
  expect(account().tasks[0]!.taskType).toBe(12)
})
