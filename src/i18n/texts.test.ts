import { expect, test } from 'vitest'

type Row = [key: string, zh: string, en: string]

const files = import.meta.glob<Row[]>('./texts/*.json', { eager: true, import: 'default' })
const flat = files['./texts/flat.json'] ?? []
const dotted = Object.entries(files).flatMap(([file, rows]) => (file === './texts/flat.json' ? [] : rows))
const all = [...dotted, ...flat]

const SAME_IN_BOTH = [
  'chineseLocale',
  'englishLocale',
  'canvas.param.imageModelLite',
  'canvas.param.imageModelPro',
  'viewsPricing.ladder.pack',
  'voiceLibrary.player.voiceId',
  'voiceLibrary.modal.context.tts',
  'voiceLibrary.mine.glyph.design',
  'voiceLibrary.empty.tag',
  'voiceLibrary.wizard.clone.step1.scriptLang.zh',
  'voiceLibrary.wizard.clone.step1.scriptLang.en',
  'modal.unifiedTranslation.advancedSummarySeparator',
  'modal.personSwap.wan3',
  'modal.personSwap.h3',
  'modal.headSwap.wan3',
  'modal.headSwap.h3',
  'textToSpeechPage.panelCtaShortcut',
  'textToSpeechPage.panelSpeedMultiplier',
  'textToSpeechPage.panelVolumePercent',
  'userPanel.languageZh',
  'userPanel.languageEn',
  'myProjects.detail.kpi.statusBreak',
  'myProjects.detail.taskChip.ttsOk',
  'myProjects.detail.taskChip.ttsRun',
  'myProjects.detail.taskChip.ttsErr',
  'myProjects.detail.assetDetail.source.api',
  'videoEditor.sceneLabels.vlog',
  'videoEditor.overlayPresets.topChart.sample',
  'videoEditor.overlayPresets.step.sample',
  'videoEditor.overlayPresets.esports.sample',
  'videoEditor.overlayPresets.victory.sample',
  'videoEditor.overlayPresets.danger.sample',
  'videoGeneration.models.hedra_avatar.name',
  'videoGeneration.models.seedance_2_0_fast.name',
  'videoGeneration.models.seedance_2_0.name',
  'videoGeneration.models.seedance_2_0_mini.name',
  'videoGeneration.models.seedance_2_5.name',
  'videoGeneration.models.wan3_0_video.name',
  'videoGeneration.models.minimax_h3.name',
  'videoGeneration.models.minimax_h3_max.name',
]

const MENTION = "{'@'}"
const MENTION_KEYS = [
  'videoGeneration.promptPlaceholderOmni',
  'videoGeneration.omniReferenceHint',
  'videoGeneration.emptyState.examples.omniTeaTransition',
  'videoGeneration.emptyState.examples.omniDramaEdit',
]

const keysWhere = (rows: Row[], matches: (zh: string, en: string, key: string) => boolean) =>
  rows.filter(([key, zh, en]) => matches(zh, en, key)).map(([key]) => key)
const placeholders = (text: string) => [...new Set(text.match(/\{\w+\}/g))].toSorted().join()
const strayBrace = (text: string) => /[{}]/.test(text.replaceAll(MENTION, '').replace(/\{\w+\}/g, ''))

test('every key is there once, with a text of its own in both languages', () => {
  expect(new Set(all.map(([key]) => key)).size).toBe(all.length)
  expect(keysWhere(dotted, (_zh, _en, key) => !key.includes('.'))).toEqual([])
  expect(keysWhere(flat, (_zh, _en, key) => key.includes('.'))).toEqual([])
  expect(keysWhere(all, (zh, en) => !zh.trim() || !en.trim()).toSorted()).toEqual([
    'voiceLibrary.mine.itemSuffix',
    'voiceLibraryPage.personalTimbreCount',
  ])
  // A single small word such as "days" may well be its own English text.
  expect(keysWhere(all, (zh, en, key) => zh === key || (en === key && /[.A-Z]/.test(key)))).toEqual([])
})

test('both languages take the same placeholders and hold no other braces', () => {
  expect(keysWhere(all, (zh, en) => placeholders(zh) !== placeholders(en)).toSorted()).toEqual([
    'modal.headSwap.discount',
    'modal.personSwap.discount',
  ])
  expect(keysWhere(flat, (zh) => placeholders(zh) !== '')).toEqual(['editorBitrateInvalid'])
  expect(keysWhere(all, (zh, en) => zh.includes(MENTION) && en.includes(MENTION)).toSorted()).toEqual(
    MENTION_KEYS.toSorted(),
  )
  expect(keysWhere(all, (zh, en) => strayBrace(zh) || strayBrace(en))).toEqual([])
})

test('texts are one line each, but for the poster headline and one long example', () => {
  expect(keysWhere(all, (zh) => zh.includes('\n')).toSorted()).toEqual([
    'invite.posterHeadline',
    'videoGeneration.emptyState.examples.firstLastDeity',
  ])
  expect(keysWhere(all, (_zh, en) => en.includes('\n'))).toEqual(['invite.posterHeadline'])
  expect(
    keysWhere(flat, (zh, en) => [zh, en].some((text) => text !== text.trim() || text.includes('"'))),
  ).toEqual([])
})

test('markup stands only where the screens take it out', () => {
  const marked = keysWhere(all, (zh, en) => /[<>]/.test(zh + en))
  expect(marked.filter((key) => !/^home\.taskAside\.\w+\.tips\.\d$/.test(key)).toSorted()).toEqual([
    'textToSpeechPage.panelEmotionHelp',
    'textToSpeechPage.panelEmotionHelpTouch',
    'textToSpeechPage.panelTextNormalizationHelp',
  ])
})

test('nothing is left untranslated', () => {
  expect(keysWhere(all, (zh, en) => zh === en).toSorted()).toEqual(SAME_IN_BOTH.toSorted())
  expect(keysWhere(all, (_zh, en) => /\p{Script=Han}/u.test(en)).toSorted()).toEqual([
    'chineseLocale',
    'userPanel.languageZh',
    'voiceLibrary.wizard.clone.step1.scriptLang.zh',
  ])
})
