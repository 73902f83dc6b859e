/*
 * Builds the catalogue of system voices once, when the module loads, from a compact table. A row
 * holds what sets a voice apart; its id, counts, flags and a small shift in pitch follow from its
 * place in the table. `voicePitch` also serves voices designed from a description, so both kinds
 * share one scale.
 */
import { SPEECH_LANGUAGES, speechLanguageName } from '../../src/services/speech/speechLanguages.ts'
import { FEMALE, MALE, SYSTEM, USABLE, type Voice } from './records.ts'

/**
 * The Chinese labels do more than show: age and pitch are keys of the two tables below, and search
 * looks up its words by the same labels. A new texture needs an entry there too, or words in a
 * query won't match it as a trait.
 */
type Row = [
  lang: string,
  name: string,
  nameEn: string,
  gender: number,
  age: '儿童' | '少年' | '青年' | '成熟' | '年长',
  pitch: '低沉' | '均衡' | '偏高',
  textures: string[],
  scenes: number[],
]

/**
 * Order matters. The first row gets id 1001 and Doudou, the 32nd, gets 1032, so a row put in the
 * middle would give every later voice another id, and favourites or use recorded under the old ids
 * would point to a different voice. New rows belong at the end.
 */
const ROWS: Row[] = [
  ['zh', '清岚', 'Qinglan', FEMALE, '青年', '均衡', ['清澈', '温润'], [3, 6]],
  ['zh', '沐言', 'Muyan', MALE, '成熟', '低沉', ['醇厚', '磁性'], [5, 7]],
  ['zh', '小满', 'Xiaoman', FEMALE, '少年', '偏高', ['清脆', '明亮'], [1, 2]],
  ['zh', '老周', 'Lao Zhou', MALE, '年长', '低沉', ['沙感'], [6]],
  ['zh', '闻舟', 'Wenzhou', MALE, '青年', '均衡', ['清澈'], [4, 3]],
  ['en', '艾琳', 'Eileen', FEMALE, '青年', '均衡', ['温润', '清澈'], [3, 7]],
  ['en', '马修', 'Matthew', MALE, '成熟', '低沉', ['醇厚'], [4, 6]],
  ['en', '可可', 'Coco', FEMALE, '青年', '偏高', ['明亮'], [1, 2]],
  ['en', '奥利弗', 'Oliver', MALE, '青年', '均衡', ['磁性'], [5, 7]],
  ['ja', '美咲', 'Misaki', FEMALE, '青年', '偏高', ['清脆'], [2, 5]],
  ['ja', '健太', 'Kenta', MALE, '成熟', '均衡', ['温润'], [4, 6]],
  ['ko', '智友', 'Jiwoo', FEMALE, '青年', '均衡', ['清澈'], [2, 7]],
  ['ko', '敏俊', 'Minjun', MALE, '青年', '低沉', ['磁性'], [5]],
  ['es', '露西亚', 'Lucía', FEMALE, '青年', '均衡', ['温润'], [1, 3]],
  ['es', '迭戈', 'Diego', MALE, '成熟', '低沉', ['颗粒感'], [5, 7]],
  ['pt', '贝阿特丽丝', 'Beatriz', FEMALE, '青年', '偏高', ['明亮'], [1, 2]],
  ['pt', '蒂亚戈', 'Tiago', MALE, '成熟', '均衡', ['醇厚'], [4]],
  ['th', '纳塔丽', 'Nattalie', FEMALE, '青年', '偏高', ['清脆'], [1, 3]],
  ['th', '塔那功', 'Thanakorn', MALE, '成熟', '均衡', ['温润'], [4]],
  ['vi', '阮玲', 'Linh', FEMALE, '青年', '均衡', ['清澈'], [2, 3]],
  ['vi', '明德', 'Minh', MALE, '成熟', '低沉', ['醇厚'], [6]],
  ['id', '德维', 'Dewi', FEMALE, '青年', '均衡', ['温润'], [1, 3]],
  ['id', '布迪', 'Budi', MALE, '成熟', '均衡', ['磁性'], [4]],
  ['ar', '莱拉', 'Layla', FEMALE, '青年', '均衡', ['温润'], [6, 7]],
  ['ar', '奥马尔', 'Omar', MALE, '成熟', '低沉', ['醇厚'], [4, 5]],
  ['fr', '卡米耶', 'Camille', FEMALE, '青年', '均衡', ['清澈'], [3, 7]],
  ['fr', '朱利安', 'Julien', MALE, '成熟', '低沉', ['磁性'], [5, 6]],
  ['de', '莱娜', 'Lena', FEMALE, '青年', '均衡', ['清脆'], [3]],
  ['de', '卢卡斯', 'Lukas', MALE, '成熟', '低沉', ['醇厚'], [4, 7]],
  ['ru', '阿尼娅', 'Anya', FEMALE, '青年', '偏高', ['明亮'], [2]],
  ['ru', '德米特里', 'Dmitri', MALE, '成熟', '低沉', ['沙感'], [5, 6]],
  ['zh', '豆豆', 'Doudou', MALE, '儿童', '偏高', ['清脆'], [3, 6]],
  ['zh', '知夏', 'Zhixia', FEMALE, '成熟', '均衡', ['温润', '磁性'], [4, 7]],
  ['zh', '阿澈', 'A-Che', MALE, '少年', '偏高', ['明亮', '清澈'], [2, 5]],
  ['zh', '兰姨', 'Aunt Lan', FEMALE, '年长', '低沉', ['温润', '沙感'], [6, 5]],
  ['zh', '大勇', 'Dayong', MALE, '成熟', '偏高', ['明亮', '颗粒感'], [1]],
  ['en', '哈珀', 'Harper', FEMALE, '成熟', '低沉', ['磁性', '醇厚'], [4, 7]],
  ['en', '沃尔特', 'Walter', MALE, '年长', '低沉', ['沙感', '颗粒感'], [6, 5]],
  ['en', '波比', 'Poppy', FEMALE, '儿童', '偏高', ['清脆', '明亮'], [3]],
  ['en', '杰登', 'Jayden', MALE, '少年', '均衡', ['明亮'], [2, 1]],
  ['it', '朱莉娅', 'Giulia', FEMALE, '青年', '均衡', ['明亮', '温润'], [7, 2]],
  ['hi', '阿尔琼', 'Arjun', MALE, '青年', '均衡', ['清澈'], [3, 4]],
  ['tr', '埃莉芙', 'Elif', FEMALE, '成熟', '均衡', ['温润'], [5, 6]],
  ['ms', '艾莎', 'Aisyah', FEMALE, '青年', '偏高', ['清脆'], [1]],
  ['all', '诺亚', 'Noa', FEMALE, '青年', '均衡', ['清澈', '明亮'], [3, 7]],
  ['all', '凯', 'Kai', MALE, '青年', '均衡', ['温润', '磁性'], [2, 4]],
  ['all', '米拉', 'Mira', FEMALE, '成熟', '低沉', ['醇厚'], [6, 5]],
  ['all', '阿特拉斯', 'Atlas', MALE, '成熟', '低沉', ['醇厚', '颗粒感'], [7, 1]],
]

/**
 * Five ages share three ranges: 少年 and 青年 are both 2, 成熟 and 年长 both 3.
 */
const AGE_RANGES = { 儿童: 1, 少年: 2, 青年: 2, 成熟: 3, 年长: 3 }
/**
 * Factors on a base of 120 Hz for MALE and 205 otherwise: a low male voice speaks at 96, a high
 * female one at 246. A label missing here would make the pitch NaN, since the `!` below checks
 * nothing at run time.
 */
const PITCHES: Record<string, number> = { 低沉: 0.8, 均衡: 1, 偏高: 1.2 }

/** How high a voice of this kind speaks, in hertz. */
export const voicePitch = (gender: number, pitchTag = '均衡') =>
  (gender === MALE ? 120 : 205) * PITCHES[pitchTag]!

/** The service's own voices. Those of the language "all" speak every one. */
export const SYSTEM_VOICES: Voice[] = ROWS.map(
  ([lang, name, nameEn, gender, age, pitch, textures, scenes], index) => {
    // "all" is no single language, so it gets a label of its own instead of a looked-up name.
    const langName = lang === 'all' ? '多语种' : speechLanguageName(lang, 'zh-CN')
    // The counts fall with each row: the 48th has 241 uses and 43 favourites, and a 51st would
    // bring `useCount` to -50. The shift in pitch runs from 0 to 12 Hz and repeats every five
    // rows. Doudou, a high male child at index 31, speaks at 120 × 1.2 × 1.5 + 3 = 219 Hz.
    // `newArrival` marks the third row and every ninth after it.
    return {
      id: String(1001 + index),
      name,
      nameEn,
      lang,
      langName,
      supportedLanguages: lang === 'all' ? SPEECH_LANGUAGES.map(({ code }) => code) : [lang],
      type: SYSTEM,
      status: USABLE,
      gender,
      ageRange: AGE_RANGES[age],
      perceivedAgeTag: age,
      pitchTag: pitch,
      textureTags: textures,
      identityVersion: 'v1',
      sceneList: scenes,
      newArrival: index % 9 === 2,
      useCount: 4800 - index * 97,
      collectCount: 560 - index * 11,
      remark: `${langName}${age}${gender === MALE ? '男' : '女'}声，音高${pitch}，声音质地${textures.join('、')}。`,
      supportsEmotionOverride: index % 2 === 0,
      // No two voices of a kind sound quite the same.
      pitch: voicePitch(gender, pitch) * (age === '儿童' ? 1.5 : 1) + (index % 5) * 3,
    }
  },
)
