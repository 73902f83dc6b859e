import type { CastSegment } from '../../src/services/editor/cast/records.ts'
import { addTranslations, translate } from '../speech/translate.ts'

const SENTENCE_MS = 3000
const BREATH_MS = 100

/** How high each speaker's voice is, in hertz. */
export const SPEAKER_PITCH: Record<string, number> = { spk_0: 125, spk_1: 215, spk_2: 165 }

const LINES: [speaker: number, zh: string, en: string, ja: string][] = [
  [
    0,
    '欢迎回来，今天请到一位老朋友。',
    'Welcome back. An old friend joins us today.',
    'おかえりなさい。今日は旧友をお招きしました。',
  ],
  [
    1,
    '谢谢邀请，很高兴又见面了。',
    'Thanks for having me, good to be back.',
    'お招きありがとう、また会えてうれしいです。',
  ],
  [
    0,
    '你的工作室是怎么开始的？',
    'How did your studio get started?',
    'スタジオはどうやって始まったのですか？',
  ],
  [
    1,
    '一开始只有两个人和一张桌子。',
    'At first it was two people and one desk.',
    '最初は二人と机ひとつだけでした。',
  ],
  [
    1,
    '我们白天拍片，晚上剪片。',
    'We filmed by day and edited by night.',
    '昼は撮影して、夜は編集していました。',
  ],
  [
    2,
    '那一年，他们做了四十支短片。',
    'That year they made forty short films.',
    'その年、四十本の短編を作りました。',
  ],
  [0, '最难的时候想过放弃吗？', 'Did you ever think of giving up?', 'あきらめようと思ったことは？'],
  [
    1,
    '想过，但观众一直在等我们。',
    'I did, but people kept waiting for more.',
    'あります。でも皆さんが待っていてくれました。',
  ],
  [
    2,
    '第二年，故事传到了海外。',
    'A year later their stories went abroad.',
    '翌年、物語は海外へ届きました。',
  ],
  [0, '稍后回来，我们接着聊。', 'Stay with us, there is more to come.', 'この後も、お話は続きます。'],
]

addTranslations(LINES.map(([, zh, en, ja]) => ({ zh, en, ja })))

/** The whole talk, once, in a language. */
export function dialogue(language: string) {
  return LINES.map(([speaker, zh]) => ({ speaker: `spk_${speaker}`, text: translate(zh, 'zh', language) }))
}

/** The service can't listen, so it spreads the talk over the video, again and again for a long one. */
export function spreadDialogue(durationMs: number, language: string): CastSegment[] {
  const lines = dialogue(language)
  const length = Math.max(1, Math.round(durationMs / SENTENCE_MS))
  const at = (index: number) => Math.floor((durationMs * index) / length)
  const breath = Math.min(BREATH_MS, Math.floor(at(1) / 4))
  return Array.from({ length }, (_, index) => ({
    index,
    ...lines[index % lines.length]!,
    bg: at(index) + breath,
    eg: at(index + 1) - breath,
  }))
}
