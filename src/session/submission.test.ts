import { expect, test } from 'vitest'
import { signedInPhone } from '@/testing/testApp'
import type { SessionFlow } from './SessionFlow'

type Phone = Awaited<ReturnType<typeof signedInPhone>>

const CLIP = { name: 'clip.mp4', duration: 12 }
const ERASE = { taskType: 12, subtitleRemoval: 1, confirmedCost: 1000 }
const GIGABYTE = 1_073_741_824

async function uploadClip({ phone }: Phone, flow: SessionFlow) {
  phone.pick(CLIP)
  await flow.choose()
  await flow.upload()
}

test.each([
  [{ size: GIGABYTE }, true],
  [{ size: GIGABYTE + 1 }, false],
  [{ name: 'clip.avi' }, false],
  [{ duration: 0 }, false],
])('the video %j can be chosen: %s', async (media, usable) => {
  const { phone, run } = await signedInPhone()
  const { flow } = await run()
  phone.pick({ ...CLIP, ...media })
  const choice = flow.choose()
  await (usable ? expect(choice).resolves.toBeUndefined() : expect(choice).rejects.toThrow('INVALID_VIDEO'))
  expect([Boolean(flow.video), flow.busy]).toEqual([usable, false])
})

test.each([
  ['POST', '/file/app-upload/*/complete', 'never-arrives'],
  ['POST', '/sandbox-files/upload', 'lose-reply'],
  ['POST', '/sandbox-files/upload', 'never-arrives'],
  ['POST', '/file/app-upload/*/asset', 'lose-reply'],
] as const)('an upload cut at %s %s (%s) goes on in its own slot', async (method, path, effect) => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  user.service.fault({ method, path, effect })
  await expect(uploadClip(user, flow)).rejects.toThrow('request:fail')
  await flow.upload()
  expect(flow).toMatchObject({ progress: 100, busy: false, uploading: false })
  expect(user.account()).toMatchObject({ files: { length: 1 }, assets: { length: 1 } })
})

test('an uploaded portrait is no longer on its way', async () => {
  const { phone, run } = await signedInPhone()
  const { flow } = await run()
  phone.pick({ name: 'face.png' })
  await flow.uploadImage()
  expect([flow.transfer, flow.busy]).toEqual([undefined, false])
})

test('a video that was picked while the session ended belongs to nobody', async () => {
  const { phone, run } = await signedInPhone()
  const { flow } = await run()
  const { chooseVideo } = flow.platform
  flow.platform.chooseVideo = async () => {
    await flow.clearSession()
    return await chooseVideo()
  }
  phone.pick(CLIP)
  await expect(flow.choose()).rejects.toThrow('SESSION_CHANGED')
  expect([flow.video, flow.recovery, flow.busy]).toEqual([undefined, undefined, false])
})

test('an upload ends with its session, and sign-in is free at once', async () => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  const stopped = new AbortController()
  flow.platform.upload = () => ({
    done: new Promise((_, reject) => {
      stopped.signal.addEventListener('abort', () => reject(new Error('request:fail abort')))
      queueMicrotask(() => void flow.clearSession())
    }),
    cancel: () => stopped.abort(),
  })
  const upload = uploadClip(user, flow)
  await expect(upload).rejects.toThrow('SESSION_CHANGED')
  expect([stopped.signal.aborted, flow.busy, flow.uploading]).toEqual([true, false, false])
})

test.each([
  [{ taskType: 55 }, 'INVALID_TOOL'],
  [{ taskType: 15, imageS3Id: 5 }, 'CONSENT_REQUIRED'],
  [{ taskType: 13, originalLang: 'zh', destLang: 'zh' }, 'INVALID_LANGUAGE'],
  [{ confirmedCost: 0 }, 'QUOTE_CHANGED'],
  [{ confirmedCost: undefined }, 'QUOTE_CHANGED'],
])('the task %j is not sent: %s', async (change, code) => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  await uploadClip(user, flow)
  await expect(flow.submit({ ...ERASE, ...change })).rejects.toThrow(code)
  expect([user.sent('/task/submissions'), flow.recovery?.submitStarted]).toEqual([0, false])
})

test('a phone without room for the record uploads, but pays for nothing', async () => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  const { store } = flow.platform
  flow.platform.store = () => {
    throw new Error('No room')
  }
  await uploadClip(user, flow)
  await expect(flow.submit(ERASE)).rejects.toThrow('No room')
  expect(user.sent('/task/submissions')).toBe(0)

  flow.platform.store = store
  await flow.submit(ERASE)
  expect(user.account()).toMatchObject({ tasks: { length: 1 }, charges: 1 })
})

test('a submission that one tab left open is resolved before another tab pays', async () => {
  const user = await signedInPhone()
  const [first, second] = [(await user.run()).flow, (await user.run()).flow]
  await uploadClip(user, second)
  await uploadClip(user, first)
  user.service.fault({ method: 'POST', path: '/task/submissions', effect: 'lose-reply' })
  await expect(first.submit(ERASE)).rejects.toThrow('request:fail')

  await expect(second.submit(ERASE)).rejects.toThrow('SUBMIT_UNKNOWN')
  expect([second.submissionUnknown, second.video]).toEqual([true, undefined])
  await second.refresh()
  expect(second.task?.id).toBe(user.account().tasks[0]!.id)
  await uploadClip(user, second)
  await second.submit(ERASE)
  expect(user.account()).toMatchObject({ tasks: { length: 2 }, charges: 2 })
})
