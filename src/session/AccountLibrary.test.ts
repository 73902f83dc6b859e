import { expect, test } from 'vitest'
import { signedInPhone } from '@/testing/testApp'
import { testUser } from '@/testing/testUser'

test('a balance that was read earlier never takes the place of a newer one', async () => {
  const { service, run } = await signedInPhone()
  const { library } = await run()
  service.fault({ method: 'GET', path: '/user/right/storage-quota', effect: 'delay', ms: 50 })
  const early = library.account()
  await library.checkin()
  await early
  expect(library.balance).toBe(2020)
})

test('a check-in whose reply was lost shows its credits', async () => {
  const { service, run } = await signedInPhone()
  const { library } = await run()
  service.fault({ method: 'POST', path: '/user/checkin/do', effect: 'lose-reply' })
  await expect(library.checkin()).rejects.toThrow('request:fail')
  await expect.poll(() => library.balance).toBe(2020)
})

test('a check-in is offered once, though the account tells of it late', async () => {
  const { service, run } = await signedInPhone()
  const { library } = await run()
  service.lag(60_000)
  await library.account()
  await library.checkin()
  expect(library.checkedToday).toBe(true)
})

test('uploads are listed at once, newest first, though the service lists them late', async () => {
  const { service, library, importAssets } = testUser()
  const { assets } = library
  service.lag(60_000)
  await assets.search()
  await assets.search('', 'image')
  await importAssets({ name: 'first.mp4' }, { name: 'second.mp4' })
  await assets.search()
  expect(assets.records).toEqual([])
  await assets.search('', '')
  expect(assets.records.map(({ name }) => name)).toEqual(['second.mp4', 'first.mp4'])
})
