import { expect, test } from 'vitest'
import { localizedText } from '@/i18n/locale'
import type { VoiceRecord } from '@/session/records'
import {
  characteristicLines,
  labelContext,
  sceneLabel,
  voiceDescription,
  voiceLanguageLabel,
  voiceTags,
  voiceTone,
} from './voiceLabels'

const [zh, en] = [labelContext('zh-CN'), labelContext('en-US')]
const plain: VoiceRecord = {
  id: '1',
  name: '清岚',
  langName: '',
  lang: 'zh',
  type: 0,
  gender: 2,
  remark: '备注',
}
const tagged: VoiceRecord = {
  ...plain,
  identityVersion: 'v1',
  perceivedAgeTag: '青年',
  pitchTag: '低沉',
  textureTags: ['清澈', '温润', '磁性'],
}

test.each([
  [localizedText('中', '  ', 'en-US'), '中'],
  [localizedText('中', 'En', 'zh-TW'), '中'],
  [voiceLanguageLabel(en, 'EN-US'), 'English'],
  [voiceLanguageLabel(en, 'jpn'), 'Japanese'],
  [voiceLanguageLabel(en, 'qqq'), 'QQQ'],
  [voiceLanguageLabel(en, null), ''],
  [sceneLabel(en, { ...plain, sceneList: [9, 5, 6] }, []), 'Drama dubbing'],
  [sceneLabel(en, { ...plain, sceneList: [5, 6] }, [6]), 'Audiobook'],
  [voiceTone({ id: 'a' }), 'voice-tone-7'],
  [
    voiceDescription(en, tagged),
    'Chinese female voice, young adult. Low pitch, clear, warm, and resonant texture.',
  ],
  [voiceDescription(en, { ...tagged, pitchTag: null }), '备注'],
  [voiceDescription(en, { ...tagged, type: 1 }), '备注'],
  [voiceDescription(zh, { ...tagged, remarkEn: 'Note' }), '备注'],
])('label %# is "%s"', (label, expected) => expect(label).toBe(expected))

test('tags are listed once, new words as they come, and Chinese fallbacks only in Chinese', () => {
  const repeated = { ...tagged, textureTags: ['清澈', '空灵', '清澈'] }
  expect(voiceTags(en, repeated)).toEqual(['Female', 'Young adult', 'Low', 'Clear', '空灵'])
  const coded = { ...plain, ageRange: 9, ageRangeStr: '壮年', emotion: 23 }
  expect(characteristicLines(zh, coded)).toEqual(['中文 · 女 · 壮年 · 年轻热情'])
  expect(characteristicLines(en, coded)).toEqual(['Chinese · Female · Young & enthusiastic'])
  expect(characteristicLines(en, { id: '2', name: '', langName: '', identityVersion: 'v1' })).toEqual([])
})
