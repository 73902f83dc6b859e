import { expect, test, vi } from 'vitest'
import type { VoiceRecord } from '@/session/records'
import { signedInPhone } from '@/testing/testApp'
import { nextToneId, type ToneEmotion } from './sentences'
import { contentOfJob, copyContent, type SpeechContent } from './speechContent'
import { SPEECH_PRESETS } from './speechPresets'
import { markersAfterEdit } from './toneMarkers'

const voiceOf = (id: string) => ({ id }) as VoiceRecord
/** Two voices that know emotions, and a Chinese one that doesn't. */
const [CHINESE, ENGLISH, PLAIN] = [voiceOf('1001'), voiceOf('1007'), voiceOf('1002')]
const { example } = SPEECH_PRESETS[0]!
const TRANSLATION = '/subtitle/translation4Vad'

const marker = (offset: number, emotion: ToneEmotion = 'happy') => ({ id: nextToneId(), offset, emotion })

async function draft(voice = CHINESE, content: Partial<SpeechContent> = { text: '你好。再见。' }) {
  const user = await signedInPhone()
  const { flow, speech } = await user.run()
  speech.update(content)
  await speech.selectVoice(voice)
  return { ...user, flow, speech }
}

const translating = () => draft(ENGLISH, { mode: 'translate', originalText: '你好。再见。' })

test.each([
  ['typing at it', 'One. xTwo.', [5]],
  ['typing before it', 'Only one. Two.', [10]],
  ['deleting right before it', 'One.Two.', [4]],
  ['deleting around it', 'Onwo.', []],
  ['deleting all behind it', 'One. ', []],
])('a marker follows %s', (_, after, offsets) => {
  expect(markersAfterEdit('One. Two.', after, [marker(5)]).map(({ offset }) => offset)).toEqual(offsets)
})

test.each<[string, Partial<SpeechContent>]>([
  ['a blank script', { text: ' \n' }],
  ['too long a script', { text: 'x'.repeat(10_001) }],
  ['too long a source', { mode: 'translate', originalText: 'x'.repeat(10_001) }],
  ['no voice', { voice: null }],
  ['a voice to be activated', { voice: { ...CHINESE, lang: 'zh', activationRequired: true } }],
  ['a language that the voice lacks', { language: 'ja' }],
  ['too slow a speed', { rate: 24 }],
])('%s gets no quote', async (_, change) => {
  const { speech } = await draft()
  expect(speech.ready).toBe(true)
  speech.update(change)
  await speech.estimate()
  expect([speech.quote, speech.ready, speech.error]).toEqual([null, false, ''])
})

test('a limit on what is said is none on the text that it was translated from', async () => {
  const { flow, speech } = await translating()
  await speech.translateSource()
  Object.assign(flow, { maxTextCharacters: 3 })
  const fits = ['Hi.', 'Bye.'].map((text) => {
    speech.updateText(text)
    return speech.valid
  })
  expect(fits).toEqual([true, false])
})

test('twelve runs of emotion are the most, and a voice without emotions ignores them all', async () => {
  const { speech } = await draft(CHINESE, { text: '好。'.repeat(13) })
  const markers = Array.from({ length: 12 }, (_, index) => marker(2 + 2 * index, index % 2 ? 'sad' : 'happy'))
  speech.updateMarkers(markers.slice(0, 11))
  expect(speech.valid).toBe(true)
  speech.updateMarkers(markers)
  expect([speech.valid, speech.toneRuns]).toEqual([false, 13])
  await speech.selectVoice(PLAIN)
  expect(speech.ready).toBe(true)
  expect(speech.settings()).toBe('{"rate":50,"volume":50,"emotion":"neutral","textNormalization":"auto"}')
})

test('a quote counts only for the job and the price that it was given for', async () => {
  const { speech, account } = await draft()
  const late = speech.estimate()
  speech.updateText('另一段长得多的文稿，它的价格和前一段不一样。')
  await late
  await expect(speech.submit(1)).rejects.toThrow('QUOTE_CHANGED')
  await speech.estimate()
  await expect(speech.submit(speech.quote!.credits + 1)).rejects.toThrow('QUOTE_CHANGED')
  expect(account().charges).toBe(0)
})

test('a voice that is on its way outlives typing, but not a later choice or an undo', async () => {
  const { speech } = await draft()
  const chosen = speech.selectVoice(ENGLISH)
  speech.updateText('Typed meanwhile.')
  await Promise.all([chosen, speech.estimate()])
  expect(speech).toMatchObject({ voice: ENGLISH, language: 'en', ready: true })

  await Promise.all([speech.selectVoice(PLAIN), speech.selectVoice(CHINESE)])
  speech.applyPreset(example)
  const undone = speech.selectVoice(ENGLISH)
  speech.undoPreset()
  await undone
  expect(speech.voice).toMatchObject(CHINESE)
})

test('a screen that opens slowly does not take away the quote that was got meanwhile', async () => {
  const { speech } = await draft()
  let answer!: () => void
  vi.spyOn(speech.voicePages, 'load').mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const opened = speech.open()
  await speech.estimate()
  const { quote } = speech
  answer()
  await opened
  expect(speech.quote).toBe(quote)
})

test.each([
  ['zh-CN', 'direct', 'zh', { mode: 'direct', text: example.zh }],
  ['zh-CN', 'direct', 'en', { mode: 'translate', text: '', originalText: example.zh, language: 'en' }],
  ['zh-CN', 'translate', 'zh', { mode: 'translate', text: '', originalText: example.zh }],
  ['en-US', 'direct', 'zh', { mode: 'direct', text: example.zh }],
  ['en-US', 'translate', 'zh', { mode: 'direct', text: example.en }],
] as const)('an example in %s for a %s draft in %s, and its undo', async (locale, mode, language, result) => {
  const { speech } = await draft()
  speech.update({ mode, language, markers: [marker(3)] })
  const before = copyContent(speech)
  speech.applyPreset(example, locale)
  expect(speech).toMatchObject({ ...result, markers: [] })
  for (const preset of [1, 1, 2]) speech.applyPreset(SPEECH_PRESETS[preset]!.example, locale)
  for (const _ of [1, 2, 3]) speech.undoPreset()
  expect([copyContent(speech), speech.canUndo]).toEqual([before, false])
})

test('the source is translated only when it has changed, and an edit made meanwhile wins', async () => {
  const { speech, sent } = await translating()
  await speech.translateSource()
  expect([speech.text, speech.ready]).toEqual(['Hello. Goodbye.', true])
  await speech.selectVoice(CHINESE)
  expect([speech.language, speech.ready]).toEqual(['zh', false])
  speech.updateText('Thank you.')
  await speech.estimate()
  expect(speech.ready).toBe(true)
  await speech.selectVoice(ENGLISH)
  await speech.translateSource()
  const tones = [marker(3)]
  speech.updateMarkers(tones)
  await speech.translateSource(true, true)
  await speech.translateSource()
  expect([speech.originalText, speech.text, sent(TRANSLATION)]).toEqual(['谢谢。', 'Thank you.', 2])
  expect(speech.markers).toEqual(tones)

  for (const mode of ['direct', 'translate'] as const) {
    const late = speech.translateSource(false, true)
    speech.update({ mode })
    speech.updateText('My own words.')
    expect(speech.translation.translating).toBe(false)
    await late
    expect(speech.text).toBe('My own words.')
  }

  await speech.translateSource(false, true)
  speech.updateMarkers(tones)
  speech.update({ originalText: '再见。' })
  await speech.translateSource()
  speech.undoPreset()
  expect([speech.markers, speech.untranslated]).toEqual([tones, true])
})

test('a script that is undone by mistake comes back with the next undo', async () => {
  const { speech } = await draft()
  speech.updateText('第一稿。')
  speech.applyPreset(example)
  speech.updateText('第二稿。')
  const texts = [1, 2, 3].map(() => {
    speech.undoPreset()
    return speech.text
  })
  expect(texts).toEqual(['第一稿。', '第二稿。', '第一稿。'])
})

test('a source that the user wrote comes back, also when a translation has said the very same before', async () => {
  const { speech } = await translating()
  for (const script of ['Hello. Goodbye.', 'Thank you.']) {
    speech.updateText(script)
    await speech.translateSource(true)
  }
  expect(speech.originalText).toBe('谢谢。')
  speech.undoPreset()
  expect(speech.originalText).toBe('你好。再见。')
})

test('an empty translation leaves both texts as they are', async () => {
  const { speech } = await translating()
  speech.updateText('My own words.')
  vi.spyOn(speech.library, 'api').mockResolvedValueOnce([])
  await speech.translateSource(false, true)
  expect([speech.text, speech.error]).toEqual(['My own words.', 'TRANSLATION_EMPTY'])
})

test.each([
  ['of the earlier source', true],
  ['that the user wrote', false],
])(
  'a script %s is not sold when the translation of a new source fails, but one written after that is',
  async (_, translated) => {
    const { speech, service } = await translating()
    if (translated) await speech.translateSource()
    else speech.updateText('My own words.')
    speech.update({ originalText: '谢谢。' })
    service.fault({ method: 'POST', path: TRANSLATION, effect: 'never-arrives' })
    await speech.translateSource()
    await speech.translateSource(true, true)
    speech.undoPreset()
    speech.applyPreset(example)
    speech.undoPreset()
    await speech.estimate()
    expect([speech.quote, speech.ready]).toEqual([null, false])
    speech.updateText('Many thanks.')
    await speech.estimate()
    expect(speech.ready).toBe(true)
    await speech.translation.intoScript()
    expect([speech.text, speech.ready]).toEqual(['Thank you.', true])
    speech.undoPreset()
    await speech.translateSource()
    expect([speech.text, speech.canUndo]).toEqual(['Many thanks.', false])
  },
)

test('a record of the history gives its settings or all of itself, and a restored script is not translated over', async () => {
  const { speech, flow, sent, service } = await translating()
  const tones = { emotion: 'happy' as const, markers: [marker(4, 'sad')] }
  speech.update({ text: 'Hi. See you.', rate: 70, volume: 30, textNormalization: 'off', ...tones })
  await speech.estimate()
  await speech.submit(speech.quote!.credits)
  const submitted = speech.signature()
  flow.startDraft()
  speech.clear()
  speech.updateText('Something else.')
  await speech.loadHistory()
  const { id } = speech.history.records[0]!

  const reused = speech.useHistory(id, true)
  expect(speech.ready).toBe(false)
  await reused
  expect(speech).toMatchObject({ text: 'Something else.', voice: ENGLISH, volume: 30, canUndo: false })
  await speech.useHistory(id)
  await speech.translateSource()
  expect([speech.signature(), speech.ready]).toEqual([submitted, true])
  speech.applyPreset(example)
  speech.undoPreset()
  await speech.translateSource()
  expect([speech.signature(), sent(TRANSLATION)]).toEqual([submitted, 0])

  // Its voice was deleted.
  service.fault({ method: 'GET', path: '/timbre/selection/detail', effect: 'refuse', times: 2 })
  await expect(speech.useHistory(id, true)).rejects.toThrow()
  expect(speech.voice).toMatchObject(ENGLISH)
  await speech.useHistory(id)
  expect(speech).toMatchObject({ text: 'Hi. See you.', voice: null, ready: false })
})

test.each([
  ['{"rate":120,"volume":33.6,"emotion":"bored","textNormalization":"x"}', { rate: 100, volume: 34 }],
  ['{"rate":"fast","emotionSpans":[null]}', { rate: 50, volume: 50 }],
  ['not JSON', { rate: 50, volume: 50 }],
])('the stored settings %s are made fit', (settings, levels) => {
  const defaults = { emotion: 'neutral', markers: [], textNormalization: 'auto' }
  expect(contentOfJob({ text: 'x', language: 'en', settings })).toMatchObject({ ...defaults, ...levels })
})
