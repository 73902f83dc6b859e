/*
 * Makes assets, conversations, a group, a role and invoice titles, lets the service's lists fall
 * behind, and then edits these records one after another. After the edits the lists on screen must
 * show the new state, though the service may still list the old one.
 */
import { expect, test } from 'vitest'
import { PHONE_NUMBER, signedInPhone } from '@/testing/testApp'

test('what was just renamed or taken away is not taken back by lists that lag behind', async () => {
  const { service, run } = await signedInPhone()
  service.fill(PHONE_NUMBER, { assets: 3 })
  const { accountExtras: extras, agent, collections, library } = await run()
  const { assets } = library
  const [kept, archived] = [await agent.create(), await agent.create()]
  await collections.loadScope()
  library.assetProjectId = collections.groups[0]!.id
  await collections.saveRole(undefined, 'Ann')
  const form = {
    titleType: 1,
    taxNumber: '91330100TEST',
    address: '',
    phone: '',
    bankName: '',
    bankAccount: '',
  }
  for (const companyName of ['Harbour', 'Lantern']) {
    await extras.saveTitle(undefined, { ...form, companyName, isDefault: companyName === 'Harbour' })
  }
  service.lag(60_000)
  await Promise.all([assets.search(), agent.loadList(), collections.loadScope(), extras.load('invoice')])

  await agent.rename(kept, 'Summer film')
  await agent.archive(archived)
  // The match also covers the length, so the archived conversation has to be gone.
  expect(agent.conversations).toMatchObject([{ conversationId: kept, title: 'Summer film' }])
  // With `true` the archiving is undone, and the conversation is back at once.
  await agent.archive(archived, true)
  expect(agent.conversations).toHaveLength(2)

  const [group] = collections.groups
  await collections.saveGroup(group, 'Drama', '')
  expect(collections.groups).toMatchObject([{ name: 'Drama' }])

  // Whoever edits it again must not bring back the earlier voice.
  const [voice] = await library.recommendedVoices('en')
  await collections.saveRole(collections.roles[0], 'Beth', voice!.id)
  expect(collections.roles).toMatchObject([{ name: 'Beth', timbreId: voice!.id }])

  // Looks the title up anew at each call. "Lighthouse" is found only if the list already shows the
  // rename from "Lantern".
  const titleOf = (name: string) => extras.titles.find(({ companyName }) => companyName === name)!
  await extras.saveTitle(titleOf('Lantern'), { ...form, companyName: 'Lighthouse', isDefault: false })
  await extras.defaultTitle(titleOf('Lighthouse'))
  // A new default must also take the mark from the old one without waiting for the service.
  expect([titleOf('Harbour').isDefault, titleOf('Lighthouse').isDefault]).toEqual([false, true])

  const [first, ...others] = assets.records
  await collections.renameAsset(first!, 'intro.mp4')
  await collections.deleteAssets(others.map(({ id }) => id))
  // Reads the lagging list once more: neither the old name nor the deleted assets may return with
  // it.
  await assets.search()
  expect(assets.records.map(({ name }) => name)).toEqual(['intro.mp4'])
  await collections.deleteAssets([first!.id])
  expect(assets.records).toEqual([])
})
