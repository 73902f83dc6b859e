/*
 * Finds voices by plain words and ranks them by score. Tags, scenes and genders are matched
 * through the words listed for them, and voice design reads its descriptions with the same
 * helpers. Search and related voices differ only in how they score; `ranked` then drops whatever
 * scored nothing, so the result may be empty.
 */
import { SPEECH_LANGUAGES } from '../../src/services/speech/speechLanguages.ts'
import { FEMALE, MALE, type Voice } from './records.ts'

/** What people write when they mean a tag, a scene or a gender. */
const WORDS: Record<string, string> = {
  儿童: '儿童 小孩 童声 child kid',
  少年: '少年 少女 teen',
  青年: '青年 年轻 young',
  成熟: '成熟 中年 沉稳 mature steady',
  年长: '年长 老 senior old elderly',
  低沉: '低沉 低音 low deep',
  均衡: '均衡 balanced',
  偏高: '偏高 高音 high',
  明亮: '明亮 活力 bright lively energetic',
  清澈: '清澈 清晰 干净 clear clean',
  温润: '温润 温柔 温暖 warm gentle soft soothing',
  清脆: '清脆 甜 crisp sweet',
  醇厚: '醇厚 浑厚 rich full',
  沙感: '沙感 沙哑 husky raspy',
  颗粒感: '颗粒 grainy',
  磁性: '磁性 resonant magnetic',
  scene1: '直播 带货 live commerce selling',
  scene2: '短视频 开场 short video hook',
  scene3: '教育 培训 课 education training lesson',
  scene4: '新闻 播报 news anchor',
  scene5: '影视 剧 drama dubbing movie',
  scene6: '有声书 旁白 故事 audiobook narration narrator story',
  scene7: '品牌 宣传 广告 brand film ad',
  [MALE]: '男 male man boy',
  [FEMALE]: '女 female woman girl',
}

const NAME_SCORE = 10
/**
 * A matching language weighs as much as three shared traits.
 */
const LANGUAGE_SCORE = 3

/** Chinese is written without blanks; other words count only whole, so that "female" is not "male". */
export function mentions(text: string, words: string[]) {
  // Splits at everything but Latin letters: "low-pitched" gives "low" and "pitched" and so
  // mentions "low", while "slow" does not.
  const written = text.toLowerCase().split(/[^\p{Script=Latin}]+/u)
  return words.some((word) =>
    /\p{Script=Han}/u.test(word) ? text.includes(word) : written.includes(word.toLowerCase()),
  )
}

/**
 * Each word of an entry counts alone, so "live" is enough for scene1. A tag without an entry is
 * never mentioned.
 */
export const mentionsTag = (text: string, tag: unknown) =>
  mentions(text, WORDS[String(tag)]?.split(' ') ?? [])

/**
 * Text that names both genders gives FEMALE, as it is tried first.
 */
export const genderIn = (text: string) => [FEMALE, MALE].find((gender) => mentionsTag(text, gender))

/**
 * Scenes are numbers like the genders, so they get a prefix; without it scene 1 would pass for
 * MALE.
 */
const traitsOf = (voice: Voice) =>
  [
    voice.gender,
    voice.perceivedAgeTag,
    voice.pitchTag,
    ...(voice.textureTags ?? []),
    ...(voice.sceneList ?? []).map((scene) => `scene${scene}`),
  ].filter(Boolean)

/** The voices that fit a name or a description, the best first. */
export function searchVoices(voices: Voice[], query: string) {
  const gender = genderIn(query)
  const holds = (text: string | null | undefined) => text?.toLowerCase().includes(query.toLowerCase())
  // A name match returns before gender is looked at. Otherwise the wrong gender rules a voice out:
  // for "warm low male voice" Muyan scores 2, for male and low, while Qinglan gets 0 despite her
  // warm tag.
  return ranked(voices, (voice) => {
    if (holds(voice.name) || holds(voice.nameEn)) return NAME_SCORE
    if (gender && voice.gender !== gender) return 0
    const language = SPEECH_LANGUAGES.find(({ code }) => code === voice.lang)
    const speaks = language && mentions(query, [language.zh, language.en])
    const traits = traitsOf(voice).filter((trait) => mentionsTag(query, trait))
    return (
      traits.length + (speaks ? LANGUAGE_SCORE : 0) + (holds(voice.remark) || holds(voice.remarkEn) ? 1 : 0)
    )
  })
}

/** The other voices, the most alike first. */
export function relatedVoices(voices: Voice[], to: Voice) {
  // Qinglan and Wenzhou share age, pitch tag, one texture and scene 3, which makes 4, and their
  // language adds 3, so they score 7.
  const traits = traitsOf(to)
  return ranked(
    voices.filter((voice) => voice !== to),
    (voice) =>
      traitsOf(voice).filter((trait) => traits.includes(trait)).length +
      (voice.lang === to.lang ? LANGUAGE_SCORE : 0),
  )
}

/**
 * The sort is stable, so voices with equal scores keep the order they came in.
 */
function ranked(voices: Voice[], scoreOf: (voice: Voice) => number) {
  return voices
    .map((voice) => ({ voice, score: scoreOf(voice) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .map(({ voice }) => voice)
}
