import { expect, test } from 'vitest'
import { localizedMessage } from '@/i18n/texts'
import { TaskForm } from './TaskForm'

const REGION = { x: 0.1, y: 0.8, width: 0.8, height: 0.1 }
const GROUP = { id: 7, name: 'Show', isDefault: 0, assetCount: 0 }
const VOICE = { id: '88', name: 'Lin', langName: 'English' }

function formWith(options: Partial<TaskForm>) {
  return Object.assign(new TaskForm(() => [GROUP]), { tool: 'translate', voice: VOICE }, options)
}

test.each<[TaskForm['tool'], Partial<TaskForm>, string]>([
  ['erase', {}, ''],
  ['erase', { eraseMode: 2 }, 'modal.erase.drawFrameError'],
  ['erase', { eraseMode: 2, regions: [REGION] }, ''],
  ['lip', { destLang: 'zh', voice: undefined }, ''],
  ['translate', {}, ''],
  ['translate', { originalLang: 'ko' }, ''],
  ['translate', { destLang: 'zh', voice: undefined }, 'modal.unifiedTranslation.sameLanguageError'],
  ['translate', { voice: undefined }, 'modal.videoTranslation.form.pleaseSelectTimbre'],
  ['translate', { translationMode: 'subtitle', voice: undefined, cast: true }, ''],
  ['translate', { translationMode: 'dub-multi', cast: true }, 'modal.roleCast.errors.selectProject'],
  ['translate', { translationMode: 'dub-multi', cast: true, projectId: 7 }, ''],
  // The group was deleted.
  [
    'translate',
    { translationMode: 'dub-multi', cast: true, projectId: 8 },
    'modal.roleCast.errors.selectProject',
  ],
  ['translate', { translationMode: 'dub-multi', subtitleSource: 'screen' }, ''],
  [
    'translate',
    { subtitleSource: 'screen', originalLang: 'ko' },
    'modal.unifiedTranslation.ocrSourceRequired',
  ],
  ['translate', { subtitleSource: 'screen' }, 'modal.erase.drawFrameError'],
  ['translate', { subtitleSource: 'screen', regions: [REGION] }, ''],
])('%s with %o: "%s"', (tool, options, problem) => {
  const form = formWith({ tool, ...options })
  const validate = expect(() => form.validate())
  if (problem) {
    validate.toThrow(problem)
    expect(localizedMessage(problem, 'en-US')).not.toBe(problem)
  } else {
    validate.not.toThrow()
  }
})

test('each way to translate is a task of its own, priced as it is sent', () => {
  const common = { originalLang: 'zh', destLang: 'en', translateOriginLang: 'zh' }
  const options = { lipSync: true, removeSubtitle: true, burnSubtitle: false, projectId: 7 }
  const dubbing = { ...common, subtitleRemoval: 1, needLipSync: 1, burnSubtitle: 0 }
  const price = { timeSpan: '12.5', targetLanguage: 'en', selectSubtitleRemove: true, selectLipSync: true }

  const single = formWith({ ...options, subtitleSource: 'screen', regions: [REGION] })
  expect(single.payload()).toEqual({
    ...dubbing,
    taskType: 1,
    subtitleExtractionMode: 'screen',
    regions: JSON.stringify([REGION]),
    voiceMode: 0,
    timbre: '88',
  })
  expect(single.quote(12.5)).toEqual({ ...price, videoModelType: 1, voiceMode: 0 })

  const multi = formWith({
    ...options,
    translationMode: 'dub-multi',
    subtitleSource: 'screen',
    regions: [REGION],
  })
  const voices = { voiceMode: 1, timbre: 'VOICE_CLONE', speakerRouting: true }
  const speech = { subtitleExtractionMode: 'audio' }
  expect(multi.payload()).toEqual({ ...dubbing, ...speech, ...voices, taskType: 1 })
  expect(multi.quote(12.5)).toEqual({ ...price, videoModelType: 1, voiceMode: 1 })

  multi.cast = true
  expect(multi.payload()).toEqual({
    ...dubbing,
    ...speech,
    taskType: 17,
    speakerMode: 2,
    projectId: 7,
  })
  expect(multi.quote(12.5)).toEqual({ ...price, videoModelType: 17, speakerMode: 2 })

  const subtitles = formWith({ lipSync: true, translationMode: 'subtitle' })
  expect(subtitles.payload()).toEqual({
    ...common,
    ...speech,
    taskType: 13,
    subtitleRemoval: -2,
  })
  expect(subtitles.quote(30)).toMatchObject({ timeSpan: '30', selectLipSync: false })
})

test('only a drawn region is sent with an erase task, and it is no place of subtitles', () => {
  const form = formWith({ tool: 'erase', regions: [REGION] })
  const task = { taskType: 12, provider: 'ji_ke', subtitleRemoval: 1, erasureType: 1 }
  expect(form.payload()).toEqual(task)
  form.eraseMode = 2
  const regions = { normalizedRegions: [REGION], regions: JSON.stringify([REGION]) }
  expect(form.payload()).toEqual({ ...task, subtitleRemoval: 2, ...regions })
  form.tool = 'translate'
  expect(form.regions).toEqual([])
})

test('a language that is read in part says so', () => {
  const hint = (originalLang: string) => formWith({ subtitleSource: 'screen', originalLang }).ocrLanguageHint
  expect(['ja-JP', 'nl', 'en', 'ko'].map(hint)).toEqual([
    'modal.unifiedTranslation.ocrJapaneseLimitation',
    'modal.unifiedTranslation.ocrDutchLimitation',
    '',
    '',
  ])
  expect(formWith({ originalLang: 'ja' }).ocrLanguageHint).toBe('')
})
