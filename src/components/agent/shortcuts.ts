import type { Locale } from '@/i18n/texts'

/** Ways to begin a conversation. */
export const AGENT_SHORTCUTS: Record<Locale, [label: string, prompt: string][]> = {
  'zh-CN': [
    ['一键成片', '用我上传的产品图生成两个 6 秒镜头，配上有感染力的带货旁白，合成一条竖版视频。'],
    [
      '视频生成',
      '用这张产品图生成一段 6 秒视频：镜头缓慢推近，主体轻微旋转，光影更有层次，背景干净，效果自然。',
    ],
    ['视频翻译', '把这个视频翻译成英语，用说话人自己的克隆声音配音。'],
    ['图片生成', '生成一张太空探索海报：深邃的星空，漂浮的宇航员和飞船，电影感科幻风格，场面宏大。'],
    ['字幕擦除', '擦除视频底部的字幕，保持画面干净。'],
    ['视频换脸', '把视频里的脸换成我上传的人脸照片，只换脸，保留原来的发型。'],
  ],
  'en-US': [
    [
      'One-click video',
      'Make two 6-second shots from my product photo, add an energetic sales voice-over, and join them into one vertical video.',
    ],
    [
      'Video generation',
      'Generate a 6-second clip from this product image: a slow push-in, the subject turning slightly, richer lighting, a clean background, a natural look.',
    ],
    ['Video translate', 'Translate this video into English, dubbed with a clone of the speaker’s own voice.'],
    [
      'Image generation',
      'Create a space exploration poster: a deep star field, a floating astronaut and spaceship, cinematic science fiction, epic in scale.',
    ],
    ['Erase subtitles', 'Erase the subtitles at the bottom of this video and keep the picture clean.'],
    [
      'Face swap',
      'Swap the face in this video with the face photo I uploaded. Change only the face and keep the hairstyle.',
    ],
  ],
}
