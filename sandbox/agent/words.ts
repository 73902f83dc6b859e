/** All that the scripted agent can say. */
export const WORDS = {
  thinking: [
    '先看看需求和附带的素材，再决定用哪个工具。',
    'First the request and its assets, then the tool that fits.',
  ],
  help: [
    '我可以帮你把想法做成作品：\n\n### 我能做的\n- **一键成片**：从一张产品图到带旁白的竖版视频\n- **视频翻译**、字幕擦除和换脸\n- 生成**图片**、**视频**和**配音**\n\n添加素材，再告诉我想要的效果。我会先给出方案和费用，你确认后才开始。',
    'I can turn an idea into a finished piece.\n\n### What I can do\n- **One-click video**: from a product photo to a narrated vertical video\n- **Translate** a video, erase its subtitles or swap a face\n- Generate **images**, **videos** and **speech**\n\nAdd your assets and tell me what you have in mind. You see the plan and its price first, and nothing starts until you confirm.',
  ],
  proposal: ['方案如下，确认后我就开始。', 'Here is what I propose. Confirm it and I’ll start.'],
  plan: [
    '我拆成了两个镜头和一段旁白，最后合成一条竖版视频。',
    'I split it into two shots and a voice-over, then join them into one vertical video.',
  ],
  needsVideo: ['请先添加要处理的**视频**，再发一次。', 'Add the **video** to work on, then ask again.'],
  needsFace: [
    '请添加一个**视频**和一张**人脸照片**，再发一次。',
    'Add a **video** and a **face photo**, then ask again.',
  ],
  library: ['这些是你素材库里最新的内容。', 'These are the latest assets in your library.'],
  emptyLibrary: ['你的素材库还是空的。', 'Your library is still empty.'],
  redo: ['可以，这一步和它后面的步骤会重做。', 'Sure. This step and those after it will run again.'],
  nothingToRedo: [
    '目前只能重做「一键成片」里执行过的步骤。',
    'Only the steps of a one-click video that has run can be redone.',
  ],
  planTitle: ['一键成片', 'One-click video'],
  shot1: ['开场镜头', 'Opening shot'],
  shot2: ['细节镜头', 'Close-up shot'],
  voice: ['旁白配音', 'Voice-over'],
  film: ['拼接镜头', 'Join the shots'],
  dub: ['配上旁白', 'Add the voice-over'],
  pitch: ['每天两滴，清爽一整天。现在就来试试吧。', 'Two drops a day keep you fresh. Try it today.'],
} satisfies Record<string, [zh: string, en: string]>
