/*
 * Checks that an overlong prompt stops a run before a quote exists, and that only the steps about
 * to run are checked. The tests edit the `concepts` and `motion` steps of a storyboard canvas,
 * prepare a full or partial run and look at `canvas.quote`.
 */
import { expect, test } from 'vitest'
import { signedInApp } from '@/testing/testApp'
import { fromTemplate } from '@/testing/testCanvas'

test.each([
  ['a pasted prompt', 'concepts', {}, 8000],
  ['a prompt whose model was changed later', 'motion', { genModel: 'hailuo_2_3_fast' }, 2000],
])('%s that is too long has no price, and so can’t be paid', async (_, key, changes, limit) => {
  const user = await signedInApp()
  const canvas = await fromTemplate(user.app, user, 'storyboard')
  const write = (length: number) => {
    const { params } = canvas.nodes.find(({ id }) => id === key)!.data
    canvas.updateParams(key, { ...params, ...changes, prompt: '字'.repeat(length) })
  }
  // The limit itself is allowed, so 8000 characters pass and 8001 fail.
  write(limit + 1)
  const fault = { message: 'canvas.param.promptTooLong', nodeKey: key }
  await expect(canvas.prepareRun()).rejects.toMatchObject(fault)
  await expect(canvas.preparePartial('concepts', 'WITH_DOWNSTREAM')).rejects.toMatchObject(fault)
  expect(canvas.quote).toBeUndefined()
  write(limit)
  await canvas.preparePartial('concepts', 'NODE_ONLY')
  expect(canvas.quote).toBeDefined()
})

test('neither the prompt of another step nor a model list that can’t be read keeps a step from being run', async () => {
  const user = await signedInApp()
  const canvas = await fromTemplate(user.app, user, 'storyboard')
  const { params } = canvas.nodes.find(({ id }) => id === 'motion')!.data
  canvas.updateParams('motion', { ...params, prompt: '字'.repeat(8001) })
  await canvas.preparePartial('concepts', 'NODE_ONLY')
  expect(canvas.quote).toBeDefined()

  // The full run below includes this step, so its short prompt has to be back first.
  canvas.updateParams('motion', params!)
  // A 403 is an answer from the service, so the check falls back to the general limit; a failed
  // connection would be thrown on.
  user.service.fault({ method: 'GET', path: '/video/generation/models', effect: 'status', status: 403 })
  await canvas.prepareRun()
  expect(canvas.quote).toBeDefined()
})
