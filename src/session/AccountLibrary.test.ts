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
