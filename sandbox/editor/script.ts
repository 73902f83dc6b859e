import type { Task } from '../records.ts'
import { addTranslations, translate } from '../speech/translate.ts'

/** One thing said in a video: when in ms, in the original language, and in whose voice it is dubbed. */
export interface ScriptLine {
  bg: number
  eg: number
  text: string
  timbreId: string
}

/** How long a sentence with its pause takes. */
export const LINE_MS = 3300
const PAUSE_SHARE = 0.06

const LANGUAGES = ['zh', 'en', 'ja', 'ko', 'es']
const SENTENCES = [
  [
    '大家好，欢迎回来。',
    'Hello, and welcome back.',
    'みなさん、おかえり。',
    '안녕하세요, 반가워요.',
    'Hola de nuevo a todos.',
  ],
  [
    '今天讲一个小故事。',
    'Today, a short story.',
    '今日は小さな物語です。',
    '오늘은 짧은 이야기예요.',
    'Hoy, una historia breve.',
  ],
  [
    '一切从一张桌子开始。',
    'It began at one table.',
    '始まりは机一つでした。',
    '책상 하나로 시작했죠.',
    'Todo empezó en una mesa.',
  ],
  [
    '那时我们只有两个人。',
    'There were two of us.',
    '当時は二人だけでした。',
    '그때는 둘뿐이었어요.',
    'Solo éramos dos.',
  ],
  [
    '第一年最难，也最有趣。',
    'Year one was hard, but fun.',
    '一年目は大変でした。',
    '첫해가 가장 힘들었어요.',
    'El primer año fue duro.',
  ],
  [
    '我们试了很多次。',
    'We tried again and again.',
    '何度も試しました。',
    '몇 번이고 시도했어요.',
    'Probamos una y otra vez.',
  ],
  [
    '后来，订单来了。',
    'Then the orders came.',
    'やがて注文が来ました。',
    '그러다 주문이 왔어요.',
    'Luego llegaron pedidos.',
  ],
  [
    '每个细节都很重要。',
    'Every detail matters.',
    '細部がすべて大切です。',
    '작은 것도 다 중요해요.',
    'Cada detalle importa.',
  ],
  [
    '现在，全世界都能看到。',
    'Now the world can see it.',
    '今は世界に届きます。',
    '이제 전 세계가 봐요.',
    'Ahora lo ve el mundo.',
  ],
  [
    '你也可以试一试。',
    'You can try it, too.',
    'あなたも試してみて。',
    '여러분도 해 보세요.',
    'Tú también puedes.',
  ],
  ['别急，慢慢来。', 'Take your time.', '焦らず、ゆっくり。', '서두르지 마세요.', 'Tómate tu tiempo.'],
  [
    '最好的还在后面。',
    'The best is yet to come.',
    '本番はこれからです。',
    '진짜는 이제부터예요.',
    'Lo mejor está por venir.',
  ],
]
addTranslations(
  SENTENCES.map((row) => Object.fromEntries(LANGUAGES.map((code, index) => [code, row[index]!]))),
)

/** Nothing here can listen, so the service's own sentences are spread over the video, the voices taking turns. */
export function spreadSentences(durationMs: number, language: string, voiceIds: string[], count?: number) {
  const lines = count ?? Math.max(1, Math.round(durationMs / LINE_MS))
  const slot = durationMs / lines
  return Array.from({ length: lines }, (_, index): ScriptLine => ({
    bg: Math.floor(slot * index),
    eg: Math.ceil(slot * (index + 1 - PAUSE_SHARE)),
    text: translate(SENTENCES[index % SENTENCES.length]![0]!, 'zh', language),
    timbreId: voiceIds[index % voiceIds.length] ?? '',
  }))
}

/** The languages that a task was ordered with, and the one that its video counts as spoken in. */
export function languagesOf({ plan }: Task) {
  const ordered = plan.params as Record<string, string | undefined>
  const originalLang = ordered.originalLang || 'zh'
  const destLang = ordered.destLang || 'en'
  const guessed = destLang === 'zh' ? 'en' : 'zh'
  return { originalLang, destLang, detectedLang: originalLang === 'auto' ? guessed : originalLang }
}
