import { SPEECH_PRESETS } from '../../src/services/speech/speechPresets.ts'

/** One sentence, by language code. */
export type Translations = Record<string, string>

/**
 * Names the columns of PHRASES by position, so a new language needs a phrase at the same place in
 * every row.
 */
const LANGUAGES = ['zh', 'en', 'ja', 'ko', 'es']
const PHRASES = [
  ['你好。', 'Hello.', 'こんにちは。', '안녕하세요.', 'Hola.'],
  ['大家好。', 'Hello, everyone.', '皆さん、こんにちは。', '여러분, 안녕하세요.', 'Hola a todos.'],
  ['早上好。', 'Good morning.', 'おはようございます。', '좋은 아침입니다.', 'Buenos días.'],
  ['晚上好。', 'Good evening.', 'こんばんは。', '좋은 저녁입니다.', 'Buenas noches.'],
  ['世界。', 'World.', '世界。', '세계.', 'Mundo.'],
  ['欢迎光临。', 'Welcome.', 'ようこそ。', '환영합니다.', 'Bienvenidos.'],
  ['很高兴认识你。', 'Nice to meet you.', 'はじめまして。', '만나서 반갑습니다.', 'Mucho gusto.'],
  [
    '今天天气很好。',
    'It’s a fine day.',
    '今日はいい天気です。',
    '오늘 날씨가 좋네요.',
    'Hoy hace buen tiempo.',
  ],
  ['这是一个测试。', 'This is a test.', 'これはテストです。', '이것은 테스트입니다.', 'Esto es una prueba.'],
  ['新品上市。', 'New in today.', '新商品が登場しました。', '신제품이 나왔습니다.', 'Ya llegó lo nuevo.'],
  [
    '全场包邮。',
    'Shipping is free.',
    '全品送料無料です。',
    '전 상품 무료 배송입니다.',
    'El envío es gratis.',
  ],
  [
    '点击下方链接。',
    'Tap the link below.',
    '下のリンクをタップ。',
    '아래 링크를 누르세요.',
    'Toca el enlace.',
  ],
  ['谢谢。', 'Thank you.', 'ありがとうございます。', '감사합니다.', 'Gracias.'],
  [
    '感谢观看。',
    'Thanks for watching.',
    'ご視聴ありがとうございました。',
    '시청해 주셔서 감사합니다.',
    'Gracias por vernos.',
  ],
  ['再见。', 'Goodbye.', 'さようなら。', '안녕히 계세요.', 'Adiós.'],
]

/** The app's examples say the same in both languages, sentence for sentence. */
const EXAMPLES = SPEECH_PRESETS.flatMap(({ example }) => {
  // English is cut at the blank after a mark, which drops the blank; Chinese has none and is cut
  // right behind the mark.
  const english = example.en.split(/(?<=[.!?]) /)
  // Paired by position, so both texts need the same number of sentences.
  return example.zh.split(/(?<=[。！？])/).map((zh, index) => ({ zh, en: english[index]! }))
})

/**
 * Phrases come last because a later row replaces an earlier one with the same sentence in the
 * index.
 */
export const KNOWN_SENTENCES: Translations[] = [
  ...EXAMPLES,
  ...PHRASES.map((row) => Object.fromEntries(row.map((phrase, index) => [LANGUAGES[index], phrase]))),
]
