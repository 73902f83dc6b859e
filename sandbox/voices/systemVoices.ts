import type { VoiceRecord } from '../../src/session/records.ts'
import { LANGUAGES } from '../languages.ts'

const [MALE, FEMALE] = [1, 2]

type Row = [
  lang: string,
  name: string,
  nameEn: string,
  gender: number,
  age: '少年' | '青年' | '成熟' | '年长',
  pitch: '低沉' | '均衡' | '偏高',
  textures: string[],
  scenes: number[],
]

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
]

const AGE_RANGES = { 少年: 2, 青年: 2, 成熟: 3, 年长: 3 }
const PITCHES = { 低沉: 0.8, 均衡: 1, 偏高: 1.2 }

const languageName = (code: string) => LANGUAGES.find(([language]) => language === code)?.[1] ?? code

/** The service's own voices. */
export const SYSTEM_VOICES: VoiceRecord[] = ROWS.map(
  ([lang, name, nameEn, gender, age, pitch, textures, scenes], index) => ({
    id: String(1001 + index),
    name,
    nameEn,
    lang,
    langName: languageName(lang),
    supportedLanguages: [lang],
    type: 0,
    gender,
    ageRange: AGE_RANGES[age],
    perceivedAgeTag: age,
    pitchTag: pitch,
    textureTags: textures,
    identityVersion: 'v1',
    sceneList: scenes,
    newArrival: index % 9 === 2,
    useCount: 4200 - index * 97,
    collectCount: 380 - index * 11,
    collected: 0,
    remark: `${languageName(lang)}${age}${gender === MALE ? '男' : '女'}声，音高${pitch}，声音质地${textures.join('、')}。`,
    supportsEmotionOverride: index % 2 === 0,
  }),
)

export const findVoice = (id: string) => SYSTEM_VOICES.find((voice) => voice.id === id)

/** How high a voice speaks, in hertz. */
export function voicePitch({ gender, pitchTag }: VoiceRecord) {
  const base = gender === MALE ? 120 : 205
  return base * (PITCHES[pitchTag as keyof typeof PITCHES] ?? 1)
}
