/** One short script in both languages, sentence for sentence the same. */
export interface SpeechExample {
  zh: string
  en: string
}

/** The examples that a script can start from; `label` is a message key. */
export const SPEECH_PRESETS = [
  {
    key: 'shortVideo',
    icon: 'screen',
    label: 'textToSpeechPage.scenarioShortVideo',
    example: {
      zh: '还在为早上来不及做早餐发愁吗？这只便携榨汁杯，三十秒就能打好一杯新鲜果汁，冲一冲就干净。点击下方链接，明天就带着它出门吧！',
      en: 'Still skipping breakfast because mornings are too busy? This portable blender makes a fresh smoothie in thirty seconds and rinses clean in a moment. Tap the link below and take it with you tomorrow!',
    },
  },
  {
    key: 'knowledge',
    icon: 'brief',
    label: 'textToSpeechPage.scenarioKnowledge',
    example: {
      zh: '这盏护眼台灯提供五档亮度和三种色温，阅读、办公都合适。灯臂可以自由折叠，底座还能为手机无线充电。每一盏都享有两年质保。',
      en: 'This desk lamp offers five brightness levels and three color tones for reading and work. The arm folds flat, and the base charges your phone without a cable. Every lamp comes with a two-year warranty.',
    },
  },
  {
    key: 'liveCommerce',
    icon: 'commerce',
    label: 'textToSpeechPage.scenarioLiveCommerce',
    example: {
      zh: '限时特卖现在开始，全场夏季新品低至五折！今晚十二点前下单，还能领取包邮券和一份惊喜小礼物。热门款式数量有限，喜欢就别再等啦！',
      en: 'Our flash sale starts now, with up to half off every new summer style! Order before midnight to get free shipping and a little surprise gift. The favorites are going fast, so don’t wait!',
    },
  },
  {
    key: 'newsBriefing',
    icon: 'news',
    label: 'textToSpeechPage.scenarioNewsBriefing',
    example: {
      zh: '我背着这只旅行包走过了六座城市，一次行李都没有托运。它装得下一周的衣服，下雨天也不怕淋湿。下一站该去哪里，在评论区告诉我吧！',
      en: 'I took this backpack through six cities and never checked a bag. It holds a week of clothes and keeps them dry in the rain. Tell me in the comments where I should go next!',
    },
  },
  {
    key: 'dramaNarration',
    icon: 'story',
    label: 'textToSpeechPage.scenarioDramaNarration',
    example: {
      zh: '三年前的那个雨夜，她一句话也没说就离开了这座城市。所有人都以为，她再也不会回来。直到今天，会议室的门开了，走进来的新老板竟然是她。',
      en: 'Three years ago, on a rainy night, she left the city without a word. Everyone thought she would never come back. Then today the boardroom door opened, and the new boss who walked in was her.',
    },
  },
  {
    key: 'onlineCourse',
    icon: 'course',
    label: 'textToSpeechPage.scenarioOnlineCourse',
    example: {
      zh: '今天，我们用三个步骤学会用手机拍出好照片。先找到柔和的光线，再把主体放在三分线上，最后稍微降低曝光。现在就拿起手机，跟我一起试试吧。',
      en: 'Today we’ll learn to take better phone photos in three steps. First find soft light, then place your subject a third of the way in, and finally lower the exposure a little. Pick up your phone and try it with me.',
    },
  },
]
