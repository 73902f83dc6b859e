import { expect, test } from 'vitest'
import { testUser } from '@/testing/testUser'
import { MediaImport } from './MediaImport'

function importOf({ phone, library, owner }: ReturnType<typeof testUser>) {
  return new MediaImport(phone, library, owner)
}

test('files that are still being read stand in the list, and lock it', async () => {
  const user = testUser()
  const { phone } = user
  const media = importOf(user)
  phone.pick({ name: 'a.mp4' }, { name: 'b.mp4' })
  const { chooseFiles } = phone
  const named = ['a.mp4', 'b.mp4'].map((name) => ({ name, kind: 'video' as const }))
  phone.chooseFiles = async (kind, count, onRead) => {
    onRead?.(named, 1)
    expect(media.reading.map(({ name, state }) => [name, state])).toEqual([
      ['a.mp4', 'ready'],
      ['b.mp4', 'reading'],
    ])
    await expect(media.choose('video')).rejects.toThrow('BUSY')
    return chooseFiles!(kind, count)
  }
  await media.choose('video')
  expect([media.reading, media.files.length, media.locked]).toEqual([[], 2, false])

  phone.chooseFiles = async (_kind, _count, onRead) => {
    onRead?.(named, 0)
    throw new Error('unreadable')
  }
  await expect(media.choose('video')).rejects.toThrow('unreadable')
  expect([media.files.length, media.locked]).toEqual([2, false])
})

function tooLong() {
  throw new Error('too long')
}

test('a cancelled import goes on after a reload, in the slot that it had', async () => {
  const user = testUser()
  const { phone, service } = user
  const media = importOf(user)
  phone.pick({ name: 'a.mp4' }, { name: 'b.mp4' }, { name: 'c.wav' }, { name: 'd.png' })
  await media.choose('all')

  const { upload } = phone
  let transfers = 0
  phone.upload = (...transfer) => {
    if (++transfers === 2) queueMicrotask(() => media.cancel())
    return upload(...transfer)
  }
  await media.upload()
  expect(media.files.map(({ state, progress, error }) => [state, progress, error])).toEqual([
    ['done', 100, ''],
    ['ready', 0, ''],
    ['ready', 0, ''],
    ['ready', 0, ''],
  ])
  expect(media.busy).toBe(false)

  const reloaded = importOf(user)
  reloaded.restore()
  expect(reloaded.files.map(({ name }) => name)).toEqual(['b.mp4', 'c.wav', 'd.png'])
  const before = service.log().length
  await reloaded.upload()
  expect(service.log()[before]).toMatchObject({
    method: 'GET',
    path: `/file/app-upload/${media.files[1]!.fileId}`,
  })
  expect(reloaded.files.every(({ state }) => state === 'done')).toBe(true)
  expect(user.account().assets).toHaveLength(4)
  expect(user.account().files).toHaveLength(4)
  expect(phone.items.size).toBe(0)
})

test('a file that reaches the library after the upload was cancelled is not handed on', async () => {
  const user = testUser()
  const media = importOf(user)
  user.phone.pick({ name: 'a.mp4' })
  await media.choose('video')
  const { request } = user.phone
  user.phone.request = (path, ...rest) => {
    if (path.endsWith('/media-asset')) media.cancel()
    return request(path, ...rest)
  }
  await expect(media.uploadAll()).rejects.toThrow('UPLOAD_CANCELLED')
  expect(user.account().assets).toHaveLength(1)
})

test('a file that fails keeps its slot and does not stop the next one', async () => {
  const user = testUser()
  const media = importOf(user)
  user.phone.pick({ name: 'a.mp4' }, { name: 'b.mp4' })
  await media.choose('video')
  // The bytes arrive, but the phone never learns of it.
  user.service.fault({ method: 'POST', path: '/sandbox-files/upload*', effect: 'lose-reply' })
  await media.upload()
  expect(media.files.map(({ state }) => state)).toEqual(['failed', 'done'])
  expect(media.files[0]!.error).not.toBe('')

  user.phone.upload = () => {
    throw new Error('The bytes are there already')
  }
  await media.upload()
  expect(media.files.map(({ state }) => state)).toEqual(['done', 'done'])
  expect(user.account().files).toHaveLength(2)
})

test('one file can be imported beside an unfinished queue', async () => {
  const user = testUser()
  const media = importOf(user)
  user.phone.pick({ name: 'film.mp4' })
  await media.choose('video')
  user.phone.pick({ name: 'voice.wav' })
  const assetId = await (await media.pickOne('audio'))()
  expect(await user.library.api(`/asset/${assetId}`)).toMatchObject({ name: 'voice.wav', kind: 'audio' })

  user.phone.pick({ name: 'long.wav' })
  await expect(media.pickOne('audio', tooLong)).rejects.toThrow('too long')
  user.phone.pick({ name: 'lost.wav' })
  user.service.fault({ method: 'POST', path: '*/complete', effect: 'never-arrives' })
  await expect((await media.pickOne('audio'))()).rejects.toThrow('request:fail')

  expect(media.files.map(({ name, state }) => [name, state])).toEqual([['film.mp4', 'ready']])
  const reloaded = importOf(user)
  reloaded.restore()
  expect(reloaded.files).toHaveLength(1)
})

test('an upload ends with its session, and an expired session is no missing file', async () => {
  const user = testUser()
  const media = importOf(user)
  user.phone.pick({ name: 'a.mp4' }, { name: 'b.mp4' })
  await media.choose('video')
  const { request, upload } = user.phone
  user.phone.upload = (...transfer) => {
    const handle = upload(...transfer)
    media.clear()
    return handle
  }
  await media.upload()
  expect([media.files, media.busy, user.phone.items.size]).toEqual([[], false, 0])
  expect(user.account().assets).toHaveLength(0)

  user.phone.pick({ name: 'a.mp4' })
  await media.choose('video')
  user.phone.upload = () => {
    throw new Error('No bytes may be sent')
  }
  user.phone.request = (path, ...rest) => {
    if (path.endsWith('/complete')) user.service.expire('13800138000')
    return request(path, ...rest)
  }
  await media.upload()
  expect(media.files[0]).toMatchObject({ state: 'failed', error: '登录已过期，请重新登录' })
})

test('a stored file that cannot be right is dropped alone', () => {
  const user = testUser()
  const good = { path: 'phone-file:1.mp4', name: 'a.mp4', size: 1, duration: 0, kind: 'video', format: 'mp4' }
  const file = { ...good, fileId: 5, state: 'uploading', progress: 40 }
  const wrong = [
    { size: 1_073_741_825 },
    { name: 'x'.repeat(256) },
    { state: 'done' },
    { projectId: 0 },
    { path: '' },
    { kind: 'file' },
  ]
  const files = [...wrong.map((fault) => ({ ...file, ...fault })), null, file]
  user.phone.storeDraft!(user.owner(), 'media-import', { owner: user.owner(), files })
  const media = importOf(user)
  media.restore()
  expect(media.files).toEqual([{ ...file, state: 'ready', progress: 0, assetId: 0, error: '' }])
})

test('two tabs with the same queue bring every file in once', async () => {
  const user = testUser()
  const [first, second] = [importOf(user), importOf(user)]
  user.phone.pick({ name: 'a.mp4' }, { name: 'b.mp4' })
  await first.choose('video')
  second.restore()
  user.phone.pick({ name: 'c.mp4' })
  await second.choose('video')

  // The first file arrives, but the phone never learns of it.
  user.service.fault({ method: 'POST', path: '*/media-asset', effect: 'lose-reply' })
  await first.upload()
  const reloaded = importOf(user)
  reloaded.restore()
  expect(reloaded.files.map(({ name }) => name)).toEqual(['c.mp4', 'a.mp4'])
  await second.upload()
  expect(second.files.map(({ name, state }) => [name, state])).toEqual([
    ['a.mp4', 'done'],
    ['c.mp4', 'done'],
  ])
  expect(user.account().assets).toHaveLength(3)
})
