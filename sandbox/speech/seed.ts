/*
 * Gives a seeded account three finished speech works, with a voice and a language that follow the
 * seed's own.
 */
import { SPEECH } from '../../src/session/taskTypes.ts'
import type { Names, Seed } from '../Seed.ts'
import { shortened } from '../shortened.ts'

const SCRIPTS: Names[] = [
  [
    '城市的夜晚并不安静，只是换了一种声音。路灯亮起来的时候，故事才刚刚开始。',
    'The city never sleeps. It only changes its voice, and when the lights come on, the story begins.',
  ],
  [
    '限时三天，全场八折。喜欢的朋友，点击下方链接。',
    'Three days only, twenty percent off. Tap the link below.',
  ],
  ['欢迎收听今天的早间新闻。首先来看天气。', 'Good morning. Here is the news, starting with the weather.'],
]

export function seedSpeech(seed: Seed) {
  SCRIPTS.map(seed.named).forEach((text, index) => {
    // The cost goes by plain length here, a credit for every five characters begun, and not by
    // speechPrice.
    const plan = {
      taskType: SPEECH,
      name: shortened(text, 24),
      text,
      cost: Math.ceil(text.length / 5),
      params:
        seed.language === 'en' ? { timbre: '1006', language: 'en' } : { timbre: '1001', language: 'zh' },
    }
    // The last argument is 4, 13 and 22 in turn.
    seed.work(plan, 'done', 4 + 9 * index)
  })
}
