import { BufferSource, Input, MP4 } from 'mediabunny'
import { afterEach, expect, test, vi } from 'vitest'
import { stepsOf, type AgentMessage } from '@/services/agent/agentRecords'
import { historyItems } from '@/services/agent/historyItems'
import { EFFECTS, sweepFaults } from '@/testing/sweepFaults'
import { PHONE_NUMBER, reloadedApp, signedInApp, type SignedInApp } from '@/testing/testApp'
import type { AppController } from '../AppController'

const AT_ONCE = 1e9

afterEach(() => vi.useRealTimers())

/** Opens the agent's tab, and the newest conversation where there is one. */
async function openChat(app: AppController) {
  const { agent } = app.models
  app.navigation.switchTab('agent')
  await agent.resume()
  if (agent.conversations[0]) await agent.select(agent.conversations[0].conversationId)
  return agent
}

async function ask({ app, service }: SignedInApp, text: string) {
  const { agent } = app.models
  service.clock(AT_ONCE)
  if (!agent.visible) await openChat(app)
  agent.draft = text
  await agent.send()
  return agent
}

const card = ({ models }: AppController, kind: string) =>
  models.agent.items.findLast((item) => item.kind === kind)!
/** The run that the newest plan shows. */
const runOf = (app: AppController) => card(app, 'plan_group').data.canvasRunId
const confirm = (kind: string) => (app: AppController) => app.models.agent.confirm(card(app, kind))
const redo = (step: string) => (app: AppController) => app.models.agent.rerun(card(app, 'plan_group'), step)

/** Waits for the run that the service calls the plan's newest. */
const planEnds = (app: AppController, state = 'success') =>
  vi.waitFor(async () => {
    await app.models.agent.refresh()
    expect(card(app, 'plan_group').state).toBe(state)
  })

async function finishedPlan(user: SignedInApp) {
  const agent = await ask(user, '一键成片')
  await confirm('plan_group')(user.app)
  await planEnds(user.app)
  return agent
}

/** A redo whose reply was lost had run, and another step was redone since. */
async function forgottenRedo(user: SignedInApp) {
  await finishedPlan(user)
  user.service.fault({ method: 'POST', path: '*/rerun-step', effect: 'lose-reply' })
  await redo('voice')(user.app)
  await planEnds(user.app)
  await redo('dub')(user.app)
  await planEnds(user.app)
}

/** Asks once more when the app says that the earlier redo had run. */
async function insist(app: AppController) {
  await redo('voice')(app)
  if (app.models.agent.actionError === 'REDO_RAN_ALREADY') await redo('voice')(app)
}

for (const [name, prepare, start] of [
  ['a proposed task', (user: SignedInApp) => ask(user, '生成一张海报'), confirm('plan')],
  ['a plan', (user: SignedInApp) => ask(user, '一键成片'), confirm('plan_group')],
  ['a redo', finishedPlan, redo('voice')],
  ['a redo after a forgotten one', forgottenRedo, insist],
] as const) {
  sweepFaults({
    name,
    effects: [...EFFECTS, 'cut'],
    prepare: (_, user) => prepare(user),
    start,
    waysOut: { 'status checked': openChat },
    again: start,
  })
}

test('a task is proposed for an uploaded video, followed to its end, and reads the same from the history', async () => {
  const user = await signedInApp()
  const { app, phone } = user
  await openChat(app)
  phone.pick({ name: 'talk.mp4' })
  await app.agent.chooseAgentMedia('video')
  await app.agent.uploadAgentMedia()
  const agent = await ask(user, '擦除字幕')
  await confirm('plan')(app)
  await vi.waitFor(() => expect(card(app, 'plan').state).toBe('success'))

  const chat = () =>
    agent.items.map(({ kind, text, state, taskId, attachments }) => [kind, text, state, taskId, attachments])
  const streamed = chat()
  await agent.refresh()
  expect(chat()).toEqual(streamed)
  expect(agent.items.map(({ kind }) => kind)).toEqual(['user', 'assistant', 'plan', 'result'])
  expect(agent.subtotal).toBe(user.account().tasks[0]!.cost)
  app.navigation.switchTab('home')
  await vi.waitFor(() => expect(app.totalCredits).toBe(agent.balance))
})

test('who leaves the chat while a task is confirmed finds it at home, though the service lists it later', async () => {
  const user = await signedInApp()
  const { app, service } = user
  const { works } = app.models.library
  service.lag(1500)
  await works.search()
  await ask(user, '生成一张海报')
  service.clock(0)
  vi.useFakeTimers({ now: Date.now() + 60_000 })
  void confirm('plan')(app)
  await vi.waitFor(() => expect(user.account().tasks).toHaveLength(1))
  app.navigation.switchTab('home')
  await vi.advanceTimersByTimeAsync(3000)
  expect(works.records).toHaveLength(1)
})

test('an upload that was cancelled holds up no message, and its file joins none when it arrives after all', async () => {
  const { app, phone, account } = await signedInApp()
  const agent = await openChat(app)
  phone.pick({ name: 'late.mp4' })
  await app.agent.chooseAgentMedia('video')
  const { request } = phone
  phone.request = (path, ...rest) => {
    if (path.endsWith('/media-asset')) {
      app.models.agentMedia.cancel()
      app.agent.closeAgentImport()
      expect(agent.uploading).toBe(false)
    }
    return request(path, ...rest)
  }
  const assets = account().assets.length
  await app.agent.uploadAgentMedia()
  expect([account().assets.length, agent.attachments]).toEqual([assets + 1, []])
  agent.pause()
})

test('a file that went with one message joins no other, though the upload beside it still hangs', async () => {
  const user = await signedInApp()
  const { app, phone, service } = user
  const { agent, agentMedia } = app.models
  await openChat(app)
  phone.pick({ name: 'first.png' }, { name: 'late.png' })
  await app.agent.chooseAgentMedia('image')
  service.fault({ method: 'POST', path: '/file/app-upload/media', effect: 'delay', ms: 200, skip: 1 })
  const hanging = app.agent.uploadAgentMedia()
  await vi.waitFor(() => expect(agentMedia.files[1]!.state).toBe('uploading'), { interval: 1 })
  agentMedia.cancel()
  app.agent.closeAgentImport()
  expect(agent.attachments.map(({ name }) => name)).toEqual(['first.png'])
  await ask(user, '你好')
  app.agent.openAgentImport()
  await hanging
  await app.agent.uploadAgentMedia()
  expect(agent.attachments.map(({ name }) => name)).toEqual(['late.png'])
  agent.pause()
})

test('a confirmation goes on when the agent is left, and is known on the way back', async () => {
  const user = await signedInApp()
  const agent = await ask(user, '生成一张海报')
  user.service.fault({ method: 'POST', path: '*/confirm', effect: 'delay', ms: 20 })
  const confirmed = confirm('plan')(user.app)
  user.app.navigation.switchTab('home')
  await confirmed
  expect([user.account().charges, card(user.app, 'plan').taskId]).toEqual([1, expect.stringMatching(/^\d+$/)])
  expect(agent.needsRefresh).toBe(false)
})

test('the film of a plan is as long as its card says, has the voice-over, stays up to date when saved, and is redone as it is', async () => {
  const user = await signedInApp()
  const agent = await finishedPlan(user)
  agent.pause()
  const { canvas } = user.app.models
  const { canvasId, canvasRunId } = card(user.app, 'plan_group').data
  await canvas.open(String(canvasId), String(canvasRunId))
  const reply = await user.service.fetch(canvas.nodes.find(({ id }) => id === 'dub')!.data.mediaUrl!)
  const film = new Input({ source: new BufferSource(await reply.arrayBuffer()), formats: [MP4] })
  expect(await film.computeDuration()).toBeCloseTo(12, 0)
  expect(await (await film.getPrimaryAudioTrack())!.getSampleRate()).toBe(24_000)
  canvas.name = 'mine'
  await canvas.save()
  await canvas.refreshRuns()
  expect(canvas.materials.nodes.filter(({ stale }) => stale)).toEqual([])

  await canvas.preparePartial('shot1', 'NODE_ONLY')
  await canvas.confirmRun()
  const { taskId } = canvas.currentItem!.nodes[0]!
  await agent.resume()
  await redo('film')(user.app)
  await planEnds(user.app)
  expect(stepsOf(card(user.app, 'plan_group'))[0]).toMatchObject({ stepKey: 'shot1', taskId })
  agent.pause()
})

test('a reply that breaks off locks sending until the status was checked', async () => {
  const user = await signedInApp()
  user.service.fault({ method: 'POST', path: '*/messages', effect: 'cut', events: 20 })
  const agent = await ask(user, '你好')
  expect([card(user.app, 'assistant').state, agent.needsRefresh]).toEqual(['interrupted', true])
  await ask(user, '还在吗')
  expect(agent.items).toHaveLength(2)
  agent.draft = ''
  await agent.refresh()
  expect([card(user.app, 'assistant').state, agent.needsRefresh, agent.draft]).toEqual([
    'complete',
    false,
    '',
  ])
  agent.pause()
})

test('an answer that the service was still working on appears by itself, also when the line was lost meanwhile', async () => {
  const user = await signedInApp()
  user.service.fault({ method: 'POST', path: '*/messages', effect: 'cut', events: 0 })
  const agent = await ask(user, '你好')
  const api = vi.spyOn(agent, 'api').mockResolvedValueOnce([{ seq: 1, role: 'user', content: '你好' }])
  vi.useFakeTimers()
  // As after a look at another conversation.
  await agent.select(agent.activeId)
  expect([agent.items.length, agent.answerDue]).toEqual([1, true])
  api.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(agent.error).toBe('Failed to fetch'))
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect([agent.items.length, agent.answerDue, agent.error]).toEqual([2, false, '']))
  agent.pause()
})

test('an answer that never comes is not waited for without end', async () => {
  const user = await signedInApp()
  user.service.fault({ method: 'POST', path: '*/messages', effect: 'cut', events: 0 })
  const agent = await ask(user, '你好')
  const api = vi
    .spyOn(agent, 'api')
    .mockImplementation(async (path) =>
      path.endsWith('/messages') ? [{ seq: 1, role: 'user', content: '你好' }] : {},
    )
  vi.useFakeTimers()
  await agent.refresh()
  expect(agent.answerDue).toBe(true)
  await vi.advanceTimersByTimeAsync(11 * 60_000)
  api.mockClear()
  await vi.advanceTimersByTimeAsync(60_000)
  expect([agent.answerDue, api.mock.calls]).toEqual([false, []])
  agent.pause()
})

test('a plan that another device confirms shows it, also while an answer is awaited', async () => {
  const user = await signedInApp()
  const agent = await ask(user, '一键成片')
  user.service.fault({ method: 'POST', path: '*/messages', effect: 'cut', events: 0 })
  await ask(user, '你好')
  const api = agent.api.bind(agent)
  vi.spyOn(agent, 'api').mockImplementation(async (path, ...request) => {
    const reply = await api(path, ...request)
    return path.endsWith('/messages') ? (reply as AgentMessage[]).slice(0, -1) : reply
  })
  await agent.refresh()
  expect([agent.answerDue, card(user.app, 'plan_group').state]).toEqual([true, 'pending'])
  agent.pause()
  const other = await reloadedApp(user.phone)
  await openChat(other)
  await confirm('plan_group')(other)
  other.models.agent.pause()
  await agent.resume()
  await planEnds(user.app)
  expect(agent.answerDue).toBe(true)
  agent.pause()
})

test('a message that never arrived comes back into the composer, and stays with its conversation', async () => {
  const user = await signedInApp()
  const { id, name } = user.service.addAsset(PHONE_NUMBER)
  const agent = await ask(user, '你好')
  agent.attach({ assetId: id, name })
  user.service.fault({ method: 'POST', path: '*/messages', effect: 'never-arrives' })
  await ask(user, '你好')
  const { activeId } = agent
  agent.newDraft()
  user.service.fault({ method: 'GET', path: '*/messages', effect: 'never-arrives' })
  await agent.select(activeId)
  await ask(user, '在吗')
  await agent.refresh()
  expect([agent.draft, agent.attachments]).toEqual(['你好\n在吗', [{ assetId: id, name }]])
  agent.newDraft()
  expect([agent.draft, agent.attachments]).toEqual(['', []])
  await agent.select(activeId)
  expect([agent.draft, agent.attachments]).toEqual(['你好\n在吗', [{ assetId: id, name }]])
  agent.pause()
})

test.each([
  ['never-arrives', '在吗'],
  ['lose-reply', ''],
] as const)(
  'a message into a history that could not be read, and %s, leaves the draft %j',
  async (effect, draft) => {
    const user = await signedInApp()
    const agent = await ask(user, '你好')
    user.service.fault({ method: '*', path: '*/messages', effect, times: 2 })
    await agent.select(agent.activeId)
    await ask(user, '在吗')
    await agent.refresh()
    expect(agent.draft).toBe(draft)
    agent.pause()
  },
)

test('a message that arrived stays out of the composer, also after one that was refused', async () => {
  const user = await signedInApp()
  const agent = await openChat(user.app)
  agent.attach({ assetId: 404, name: 'gone.mp4' })
  await ask(user, '你好')
  await ask(user, '还在吗')
  await agent.refresh()
  expect([card(user.app, 'user').text, agent.draft]).toEqual(['还在吗', ''])
  agent.pause()
})

test('a message takes ten files, and the next one is refused in words', async () => {
  const user = await signedInApp()
  const agent = await openChat(user.app)
  user.phone.pick({ name: 'a.mp4' }, { name: 'b.mp4' })
  await user.app.agent.chooseAgentMedia('video')
  for (let assetId = 1; assetId < 10; assetId++) agent.attach({ assetId, name: 'c.mp4' })
  await user.app.agent.uploadAgentMedia()
  expect([agent.attachments.length, agent.actionError]).toEqual([10, 'ATTACHMENT_LIMIT'])
  agent.pause()
})

test('a proposed redo that one tab has started is not offered in another', async () => {
  const user = await signedInApp()
  await finishedPlan(user)
  await ask(user, '重做旁白配音')
  const other = await reloadedApp(user.phone)
  const chat = await openChat(other)
  const earlier = await chat.api(`${chat.path}/messages`)
  await redo('voice')(user.app)
  await vi.waitFor(() => expect(card(other, 'rerun_proposal').state).toBe('submitted'))
  // The history may tell of it later than the other tab.
  vi.spyOn(chat, 'api').mockResolvedValueOnce(earlier)
  await chat.refresh()
  expect(card(other, 'rerun_proposal').state).toBe('submitted')
  await chat.refresh()
  expect(card(other, 'rerun_proposal')).toBeUndefined()
  for (const app of [user.app, other]) app.navigation.dispose()
})

test('whoever comes back to the chat sees at once what another tab has redone', async () => {
  const user = await signedInApp()
  await finishedPlan(user)
  await ask(user, '你好')
  user.app.navigation.hide()
  const other = await reloadedApp(user.phone)
  await openChat(other)
  await redo('voice')(other)
  await user.app.navigation.show()
  expect(runOf(user.app)).toBe(runOf(other))
  for (const app of [user.app, other]) app.navigation.dispose()
})

test('a step whose redo lost its reply can be redone again later, and hides no newer run', async () => {
  const user = await signedInApp()
  const agent = await finishedPlan(user)
  user.service.fault({ method: 'POST', path: '*/rerun-step', effect: 'lose-reply' })
  const runs = new Set()
  for (const [step, ran, told] of [
    ['voice', 2, expect.any(String)],
    ['dub', 3, ''],
    ['voice', 3, 'REDO_RAN_ALREADY'],
    ['voice', 4, ''],
  ] as const) {
    await redo(step)(user.app)
    expect(agent.actionError).toEqual(told)
    runs.add(runOf(user.app))
    await planEnds(user.app)
    runs.add(runOf(user.app))
    expect([runs.size, user.account().charges]).toEqual([ran, ran])
  }
  agent.pause()
})

test('what was asked, paid and redone a moment ago stays, though the history lacks it yet', async () => {
  const user = await signedInApp()
  const agent = await ask(user, '你好')
  const api = agent.api.bind(agent)
  const { activeId } = agent
  const shown = () => agent.items.map(({ data, kind, state }) => [kind, state, data.canvasRunId])
  const lookElsewhere = () => {
    agent.newDraft()
    return agent.select(activeId)
  }
  for (const act of [() => ask(user, '一键成片'), confirm('plan_group'), redo('voice')]) {
    const earlier = await api(`${agent.path}/messages`)
    await act(user.app)
    await vi.waitFor(() => expect(['pending', 'success']).toContain(card(user.app, 'plan_group').state))
    const before = shown()
    const latest = await api<AgentMessage[]>(`${agent.path}/messages`)
    for (const history of [earlier, latest.slice(0, -1), latest, earlier, latest]) {
      for (const look of [() => agent.refresh(), lookElsewhere]) {
        vi.spyOn(agent, 'api').mockResolvedValueOnce(history)
        await look()
        expect([agent.answerDue, shown()]).toEqual([history !== latest, before])
      }
    }
  }
  agent.pause()
})

test('what was redone a moment ago shows also in a page that was loaded again, though the history tells of it late', async () => {
  const user = await signedInApp()
  const { app, phone, service } = user
  const agent = await finishedPlan(user)
  service.lag(5000)
  await agent.refresh()
  await redo('voice')(app)
  const run = runOf(app)
  // As after an answer that broke off.
  agent.needsRefresh = true
  await agent.refresh()
  expect(runOf(app)).toBe(run)
  app.navigation.dispose()

  vi.useFakeTimers({ now: Date.now() })
  const reloaded = await reloadedApp(phone)
  const chat = await openChat(reloaded)
  expect(runOf(reloaded)).not.toBe(run)
  // The answer takes longer than the history.
  service.clock(0.1)
  chat.draft = '你好'
  void chat.send()
  chat.actionError = 'ATTACHMENT_LIMIT'
  await vi.advanceTimersByTimeAsync(45_000)
  expect([runOf(reloaded), chat.actionError]).toEqual([run, 'ATTACHMENT_LIMIT'])
  reloaded.navigation.dispose()
})

test('a plan that was too dear can be confirmed once credits were bought', async () => {
  const user = await signedInApp()
  const { credits, accounts } = user.service.sandbox
  const owner = accounts.byPhone(PHONE_NUMBER)!
  credits.spend(owner, credits.balance(owner).total, '')
  const agent = await ask(user, '生成一张海报')
  await expect(confirm('plan')(user.app)).rejects.toThrow('INSUFFICIENT_CREDITS')
  credits.raise(owner, 'purchase', 800, 'packs', '')
  await agent.resume()
  await confirm('plan')(user.app)
  expect(user.account().tasks).toHaveLength(1)
  agent.pause()
})

test('a task that failed and was run again elsewhere is followed to its new end', async () => {
  const user = await signedInApp()
  const agent = await ask(user, '生成一张海报 [fail]')
  await confirm('plan')(user.app)
  const states = () => [card(user.app, 'plan').state, card(user.app, 'result').state]
  await vi.waitFor(() => expect(states()).toEqual(['failed', 'failed']))
  agent.pause()
  user.service.clock(1)
  await agent.library.api(`/task/${card(user.app, 'plan').taskId}/retry`, 'POST')
  await agent.resume()
  expect(states()).toEqual(['submitted', 'submitted'])
  user.service.clock(AT_ONCE)
  await vi.waitFor(() => expect(states()).toEqual(['success', 'success']))
  agent.pause()
})

test('what a failed plan gives back counts at once', async () => {
  const user = await signedInApp()
  const agent = await ask(user, '一键成片 [fail]')
  user.service.clock(1)
  await confirm('plan_group')(user.app)
  user.service.clock(AT_ONCE)
  await agent.outcomes.refreshPlans()
  await vi.waitFor(() => expect(agent.balance).toBe(user.account().balance))
  agent.pause()
})

test('a plan whose canvas was deleted is history, and is asked for no more', async () => {
  const user = await signedInApp()
  const agent = await finishedPlan(user)
  const { canvasId } = card(user.app, 'plan_group').data
  user.service.fault({ method: 'GET', path: '/canvas/runs/*', effect: 'refuse' })
  await agent.refresh()
  expect(card(user.app, 'plan_group')).toMatchObject({ state: 'running', data: { canvasId } })
  await agent.library.api(`/canvas/${String(canvasId)}`, 'DELETE')
  await planEnds(user.app, 'history')
  expect(runOf(user.app)).toBe('')
  agent.pause()
})

test('a plan is not taken for a deleted one while neither its run nor its canvas is told of yet', async () => {
  const user = await signedInApp()
  const { app, phone, service } = user
  await ask(user, '一键成片')
  service.lag(60_000)
  await app.models.library.api('/canvas')
  service.fault({ method: 'GET', path: '/canvas/runs/*', effect: 'refuse', times: 100 })
  await confirm('plan_group')(app)
  const reloaded = await reloadedApp(phone)
  await openChat(reloaded)
  expect([app, reloaded].map((each) => card(each, 'plan_group').state)).toEqual(['running', 'running'])
  for (const each of [app, reloaded]) each.navigation.dispose()
})

test('live updates come back ever more slowly, and say so once they have been away for a while', async () => {
  const user = await signedInApp()
  const agent = await ask(user, '你好')
  vi.useFakeTimers()
  const start = Date.now()
  const tries: number[] = []
  agent.platform.stream = () => {
    tries.push((Date.now() - start) / 1000)
    return { done: Promise.reject(new Error('HTTP_503')), cancel: () => {} }
  }
  agent.reconnect()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(agent.eventsStalled).toBe(false)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([tries, agent.eventsStalled]).toEqual([[0, 3, 9, 21, 45, 75], true])
  agent.pause()
})

test('another conversation is usable at once, whatever the first was waiting for', async () => {
  const user = await signedInApp()
  const agent = await ask(user, '你好')
  const reading = agent.refresh()
  agent.uploading = true
  agent.newDraft()
  await reading
  expect([agent.items, agent.loading, agent.uploading]).toEqual([[], false, false])
  agent.pause()
})

test('the history drops upload markers, blank replies and settled redos', () => {
  const items = historyItems([
    { seq: 1, role: 'user', content: '翻译 \n\n[已上传素材 assetId=42 文件名=a b.mp4]' },
    { seq: 2, role: 'assistant', content: '  ' },
    {
      seq: 3,
      role: 'tool',
      content: '',
      toolName: 'propose_task',
      toolResult: '{}',
      proposalStatus: 'PENDING',
    },
    {
      seq: 4,
      role: 'tool',
      content: '',
      toolName: 'plan_rerun_step',
      toolResult: '{"planId":1,"stepKey":"a"}',
    },
  ])
  expect(items).toMatchObject([
    { text: '翻译', attachments: [{ assetId: 42, name: 'a b.mp4' }] },
    { kind: 'plan', state: 'expired' },
  ])
})

test('archived conversations are listed although a turn ends while they load', async () => {
  const agent = await ask(await signedInApp(), 'library')
  await agent.archive(agent.activeId)
  await Promise.all([agent.loadList(true), agent.loadList()])
  expect([agent.archived.length, agent.listsLoading.size]).toEqual([1, 0])
})
