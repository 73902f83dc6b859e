import { expect, test } from 'vitest'
import { signedInPhone } from '@/testing/testApp'
import { troubleAt } from '@/testing/testPlatform'
import type { PendingSpeechSubmission } from './pendingSpeech'
import type { SessionFlow } from './SessionFlow'
import { RECORDED_TASKS } from './taskTypes'

const SPEECH = { text: '城市从不入睡，它只是换了一种声音。', timbre: '1001', language: 'zh', rate: 50 }
const CREDITS = 20

/** What the speech screen offers: look the speech up, send it again for its new price, or write it anew. */
async function goOn(flow: SessionFlow, speech = SPEECH) {
  if (flow.recovery?.taskId) return
  if (!flow.submissionUnknown) return await flow.submitSpeech(speech, CREDITS)
  const quote = await flow.prepareSpeechRetry()
  if (!quote) return
  expect(flow.pendingSpeechSubmission?.text).toBe(speech.text)
  await flow.retrySpeechSubmission(quote.credits)
}

const sweep = (['lose-reply', 'never-arrives', 'refuse'] as const).flatMap((effect) =>
  ['after a restart', 'at once'].map((when) => [effect, when] as const),
)

test.each(sweep)('whatever "%s" meets, a speech is charged once %s', async (effect, when) => {
  for (let n = 1; n <= 3; n++) {
    const user = await signedInPhone()
    const { flow } = await user.run()
    troubleAt(user, n, effect)
    await flow.submitSpeech(SPEECH, CREDITS).catch(() => {})
    expect(JSON.stringify([...user.phone.items])).not.toContain('城市')

    const next = when === 'at once' ? flow : (await user.run()).flow
    await goOn(next)
    expect(next).toMatchObject({ busy: false, pendingSpeech: undefined, recovery: { submitStarted: true } })
    const { tasks, charges } = user.account()
    expect([tasks.length, charges]).toEqual([1, 1])
    expect(tasks[0]!.id).toBe(next.recovery!.taskId)
    expect(await user.phone.secureSpeechSubmission!(next.owner).read()).toBeUndefined()
  }
})

test('a refused speech keeps its text, locks nothing, and is sent again as a new request', async () => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  const refusal = { method: 'POST', path: '/task/text-dubbing/submissions', effect: 'refuse' } as const
  user.service.fault({ ...refusal, code: 9, message: 'Not this text' })
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('Not this text')
  expect(flow.submissionUnknown).toBe(false)
  const { requestId, text } = flow.pendingSpeech!
  expect(text).toBe(SPEECH.text)
  await flow.submitSpeech(SPEECH, CREDITS)
  const [task, ...others] = user.account().tasks
  expect([task!.requestId === requestId, others]).toEqual([false, []])
})

test.each([{ text: ' ' }, { text: 'x'.repeat(10_001) }, { timbre: '10a' }, { language: '' }, { rate: 24 }])(
  'an unusable speech is not sent (%#)',
  async (change) => {
    const { run, sent } = await signedInPhone()
    const { flow } = await run()
    await expect(flow.submitSpeech({ ...SPEECH, ...change }, CREDITS)).rejects.toThrow('INVALID_SPEECH')
    expect(sent('/task/text-dubbing')).toBe(0)
  },
)

test.each([
  [{ canSubmit: false, credits: 5, availableCredits: 100 }, 'INSUFFICIENT_CREDITS'],
  [{ canSubmit: true, credits: 5, availableCredits: 4 }, 'INSUFFICIENT_CREDITS'],
  [{ canSubmit: true, credits: CREDITS + 1, availableCredits: 100 }, 'QUOTE_CHANGED'],
])('the price %j is not paid: %s', async (quote, code) => {
  const { run, sent } = await signedInPhone()
  const { flow } = await run()
  flow.quoteSpeechSubmission = () => Promise.resolve(quote)
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow(code)
  expect([sent('/task/text-dubbing/submissions'), flow.recovery]).toEqual([0, undefined])
})

test('a speech that has no price any more is not called submitted', async () => {
  const { run, service } = await signedInPhone()
  const { flow } = await run()
  service.fault({ method: 'POST', path: '/task/text-dubbing/submissions', effect: 'never-arrives' })
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('request:fail')
  service.fault({ method: 'POST', path: '*/quote', effect: 'status', status: 200, code: 0 })
  await expect(flow.retrySpeechSubmission(CREDITS)).rejects.toThrow('QUOTE_CHANGED')
})

test('a speech that cannot be kept safe is not sent', async () => {
  const { phone, run, sent } = await signedInPhone()
  const { flow } = await run()
  const slot = phone.secureSpeechSubmission!(flow.owner)
  flow.platform.secureSpeechSubmission = () => ({ ...slot, write: () => Promise.reject(new Error('Locked')) })
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('SECURE_STORAGE_ERROR')
  expect([
    sent('/task/text-dubbing/submissions'),
    flow.recovery,
    phone.load(flow.owner, RECORDED_TASKS),
  ]).toEqual([0, undefined, undefined])
})

test.each<[string, object, Partial<PendingSpeechSubmission>]>([
  ['of another user', { owner: 1 }, {}],
  ['of another version', { version: 2 }, {}],
  ['of another request', {}, { requestId: '00000000-0000-4000-8000-000000000000' }],
  ['with an impossible voice', {}, { timbre: '0101' }],
  ['with an endless language', {}, { language: 'x'.repeat(33) }],
])('a kept speech %s is never sent', async (_, change, inputChange) => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  user.service.fault({ method: 'POST', path: '/task/text-dubbing/submissions', effect: 'never-arrives' })
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('request:fail')
  const slot = user.phone.secureSpeechSubmission!(flow.owner)
  const kept = JSON.parse((await slot.read())!)
  await slot.write(JSON.stringify({ ...kept, ...change, input: { ...kept.input, ...inputChange } }))

  const { flow: restarted } = await user.run()
  expect([restarted.pendingSpeechSubmission, await slot.read()]).toEqual([undefined, undefined])
  await expect(restarted.prepareSpeechRetry()).rejects.toThrow('SUBMIT_UNKNOWN')
  restarted.giveUpSubmission()
  await restarted.submitSpeech(SPEECH, CREDITS)
  expect(user.account().charges).toBe(1)
})

test.each(['sent again', 'given up'])(
  'a tab whose speech another has %s leaves the script of a newer one',
  async (way) => {
    const user = await signedInPhone()
    const submission = { method: 'POST', path: '/task/text-dubbing/submissions' } as const
    const { flow: stale } = await user.run()
    user.service.fault({ ...submission, effect: 'never-arrives' })
    await expect(stale.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('request:fail')

    const { flow: other } = await user.run()
    const quote = await other.prepareSpeechRetry()
    if (way === 'sent again') await other.retrySpeechSubmission(quote!.credits)
    else other.giveUpSubmission()
    other.startDraft()
    const newer = { ...SPEECH, text: '另一段还没有送到的话。' }
    user.service.fault({ ...submission, effect: 'never-arrives' })
    await expect(other.submitSpeech(newer, CREDITS)).rejects.toThrow('request:fail')

    await goOn(stale).catch(() => {})
    expect((await user.run()).flow.pendingSpeechSubmission?.text).toBe(newer.text)
  },
)

test('a speech that is sent again after it was given up keeps its script from other tabs', async () => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  const submission = { method: 'POST', path: '/task/text-dubbing/submissions' } as const
  user.service.fault({ ...submission, effect: 'never-arrives', times: 2 })
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('request:fail')
  await expect(flow.refresh()).rejects.toThrow('SUBMIT_UNKNOWN')
  flow.giveUpSubmission()
  const { flow: other } = await user.run()
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('request:fail')

  const newer = { ...SPEECH, text: '另一段还没有送到的话。' }
  await expect(other.submitSpeech(newer, CREDITS)).rejects.toThrow('SUBMIT_UNKNOWN')
  expect((await user.run()).flow.pendingSpeechSubmission?.text).toBe(SPEECH.text)
})

test('the next user does not pay for a speech whose look-up outlasted its session', async () => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  user.service.fault({ method: 'POST', path: '/task/text-dubbing/submissions', effect: 'never-arrives' })
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('request:fail')
  await expect(flow.refresh()).rejects.toThrow('SUBMIT_UNKNOWN')
  flow.giveUpSubmission()

  const { request } = user.phone
  user.phone.request = async (...call) => {
    if (!call[0].startsWith('/task/submissions/')) return request(...call)
    await flow.clearSession()
    Object.assign(flow, user.service.signIn('13900139000'))
    throw new Error('request:fail timeout')
  }
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('SESSION_CHANGED')
  expect(user.service.state('13900139000').tasks).toEqual([])
})

test('a speech whose session ends meanwhile stays with its user', async () => {
  const user = await signedInPhone()
  const { flow } = await user.run()
  const { request } = user.phone
  user.phone.request = async (...call) => {
    const reply = await request(...call)
    if (call[0].endsWith('submissions')) await flow.clearSession()
    return reply as never
  }
  await expect(flow.submitSpeech(SPEECH, CREDITS)).rejects.toThrow('SESSION_CHANGED')
  expect([flow.pendingSpeech, flow.recovery, flow.busy]).toEqual([undefined, undefined, false])
  user.phone.request = request
  await user.save({ version: 1, ...user.signIn() })
  const { flow: next } = await user.run()
  expect(next.pendingSpeechSubmission?.text).toBe(SPEECH.text)
  expect(await next.prepareSpeechRetry()).toBeUndefined()
  expect(next.recovery?.taskId).toBe(user.account().tasks[0]!.id)
})
