import { expect, test } from 'vitest'
import type { ResponseEnvelope } from '@/platform/types'
import { troubleAt } from '@/testing/testPlatform'
import { testUser } from '@/testing/testUser'
import { BatchTaskStore } from './BatchTaskStore'
import { PersonSwapStore } from './PersonSwapStore'

type User = ReturnType<typeof testUser>

const CLIPS = [{ duration: 8 }, { duration: 40 }]
const ERASE = { taskType: 12, subtitleRemoval: 1 }

/** Each kind of submission: its store over the user's phone, and how it is confirmed for all clips. */
const KINDS = {
  batch: {
    open: (user: User) => new BatchTaskStore(user.phone, user.library, user.owner),
    async submit(user: User, store: BatchTaskStore | PersonSwapStore) {
      const batch = store as BatchTaskStore
      const assets = await user.importAssets(...CLIPS)
      await batch.loadLimits()
      batch.setAssets(assets, ERASE.taskType)
      for (const { id, timeSpan } of assets) {
        const body = { videoModelType: ERASE.taskType, timeSpan }
        batch.quotes[id] = await user.library.api('/user/right/take/off/right/describe', 'POST', body)
      }
      const total = Object.values(batch.quotes).reduce((sum, { cost }) => sum + cost, 0)
      return () => batch.submit(ERASE, total)
    },
  },
  swap: {
    open: (user: User) => new PersonSwapStore(user.phone, user.library, user.session),
    async submit(user: User, store: BatchTaskStore | PersonSwapStore) {
      const swap = store as PersonSwapStore
      const [portrait, ...videos] = await user.importAssets({ name: 'face.png' }, ...CLIPS)
      await swap.load()
      const total = videos.reduce((sum, video) => sum + swap.quote(video)!, 0)
      return () => swap.submit(videos, portrait!, 'Replace the person', total)
    },
  },
}

/** Acts on the reply to the first task that is sent. */
function onFirstTask(user: User, act: (reply: ResponseEnvelope) => void) {
  const { request } = user.phone
  user.phone.request = async <T>(...sent: Parameters<typeof request>) => {
    const reply = await request<T>(...sent)
    if (sent[0] === '/task/submissions') {
      user.phone.request = request
      act(reply)
    }
    return reply
  }
}

const sweep = (['batch', 'swap'] as const).flatMap((kind) =>
  (['lose-reply', 'never-arrives'] as const).map((effect) => [kind, effect] as const),
)

test.each(sweep)('%s: whatever "%s" meets, every video is charged once', async (kind, effect) => {
  for (let n = 1; n <= 6; n++) {
    const user = testUser()
    const confirm = await KINDS[kind].submit(user, KINDS[kind].open(user))
    troubleAt(user, n, effect)
    const failed = await confirm().then(
      () => false,
      () => true,
    )

    const reloaded = KINDS[kind].open(user)
    if (reloaded instanceof PersonSwapStore) await reloaded.load()
    else reloaded.restore()
    expect(Boolean(reloaded.pending)).toBe(failed)
    await reloaded.sendPending()

    expect(reloaded.pending).toBeUndefined()
    const { ledger, tasks } = user.account()
    expect(new Set(tasks.map(({ assetId }) => assetId)).size).toBe(CLIPS.length)
    expect(tasks).toHaveLength(CLIPS.length)
    expect(ledger.filter(({ type }) => type === 'charge')).toHaveLength(CLIPS.length)
  }
})

test.each(sweep)('%s: after "%s" it can be given up, and the tools are free', async (kind, effect) => {
  const user = testUser()
  const store = KINDS[kind].open(user)
  const confirm = await KINDS[kind].submit(user, store)
  user.service.fault({ method: 'POST', path: '*/submissions', effect })
  await expect(confirm()).rejects.toThrow()

  const charged = user.account().tasks.length
  user.service.fault({ method: 'GET', path: '/task/submissions/*', effect: 'never-arrives' })
  await store.giveUp()
  store.restore()
  expect(store.pending).toBeUndefined()
  expect(user.account().tasks).toHaveLength(charged)
})

test('a reply that names no task is no success', async () => {
  const user = testUser()
  const store = KINDS.batch.open(user)
  const confirm = await KINDS.batch.submit(user, store)
  onFirstTask(user, (reply) => {
    reply.result = 'accepted'
  })
  await expect(confirm()).rejects.toThrow('SUBMIT_UNKNOWN')
  expect(store.pending!.items.map(({ started }) => started)).toEqual([true, false])
  expect(() => store.setAssets(store.assets, 12)).toThrow('SUBMIT_UNKNOWN')
})

test('a session that ends stops the submission, which waits for the user’s next sign-in', async () => {
  const user = testUser()
  const store = KINDS.batch.open(user)
  const confirm = await KINDS.batch.submit(user, store)
  onFirstTask(user, () => store.clear())
  await confirm()
  expect(user.account().tasks).toHaveLength(1)
  expect([store.pending, store.busy]).toEqual([undefined, false])

  store.restore()
  expect(store.assets).toHaveLength(CLIPS.length)
  await store.sendPending()
  expect(user.account().tasks).toHaveLength(CLIPS.length)
})

test('a swap is found in the mode it was made in, and without one the chosen mode stays', async () => {
  const user = testUser()
  const store = KINDS.swap.open(user)
  store.mode = 'head'
  store.restoreAny()
  expect(store.mode).toBe('head')
  const confirm = await KINDS.swap.submit(user, store)
  user.service.fault({ method: 'POST', path: '*/submissions', effect: 'never-arrives' })
  await expect(confirm()).rejects.toThrow()

  const reloaded = KINDS.swap.open(user)
  reloaded.restoreAny()
  expect([reloaded.mode, reloaded.pending?.items.length]).toEqual(['head', CLIPS.length])
})

test('what one tab has given up, another tab does not send', async () => {
  const user = testUser()
  const [first, second] = [KINDS.batch.open(user), KINDS.batch.open(user)]
  const confirm = await KINDS.batch.submit(user, first)
  user.service.fault({ method: 'POST', path: '/task/submissions', effect: 'never-arrives' })
  await expect(confirm()).rejects.toThrow()
  second.restore()
  await second.giveUp()
  await first.sendPending()
  expect([first.pending, user.account().tasks]).toEqual([undefined, []])
})

test('nothing is sent for a price that the user has not confirmed', async () => {
  const user = testUser()
  const store = KINDS.batch.open(user)
  await KINDS.batch.submit(user, store)
  await expect(store.submit(ERASE, -1)).rejects.toThrow('QUOTE_CHANGED')
  delete store.quotes[store.assets[0]!.id]
  const rest = Object.values(store.quotes).reduce((sum, { cost }) => sum + cost, 0)
  await expect(store.submit(ERASE, rest - 1)).rejects.toThrow('QUOTE_CHANGED')
  expect([store.pending, user.phone.items.size]).toEqual([undefined, 0])
})
