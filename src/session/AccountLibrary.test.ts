import { expect, test } from 'vitest'
import { signedInPhone } from '@/testing/testApp'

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
