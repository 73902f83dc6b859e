/**
 * Holds the terms of service and the privacy policy, in Chinese and in English, as plain data. The
 * site's routes walk through the record once, when they are set up, and make one page of each
 * entry: the key becomes the address, the title the main heading, and each section a smaller
 * heading with its paragraphs. The texts carry no markup, because the page template escapes them
 * and a tag would show up as text. A section's type demands a heading but lets the paragraphs be
 * absent.
 */
interface LegalPage {
  /**
   * Shown twice on the page, as the document's title and as its main heading.
   */
  title: string
  /** A heading and its paragraphs. */
  sections: [string, ...string[]][]
}

/**
 * Keys are addresses without the leading slash, which the route adds. The prefix "en/" also
 * decides the language the page declares: "en/terms" is served at /en/terms as "en", while "terms"
 * is served as "zh-CN". Each Chinese key has its English partner behind that prefix, with eight
 * sections in the same order, so a change to one text belongs in the other too. The compiler
 * doesn't watch over the pairs: any string is a valid key, and a missing partner only means that
 * its address has no page. The effective date is written out in all four texts.
 */
export const LEGAL_PAGES: Record<string, LegalPage> = {
  terms: {
    title: 'Wembix 服务条款',
    sections: [
      ['生效日期', '本条款自 2026 年 1 月 1 日起生效。使用 Wembix，即表示你已阅读并同意以下内容。'],
      [
        '服务内容',
        'Wembix 提供视频翻译与配音、智能擦除、口型同步、换脸、文本转语音、图片和视频生成等工具。任务在云端处理，完成后你可以查看、保存和再次使用结果。',
      ],
      [
        '账号',
        '你可以用手机号登录。请妥善保管密码和验证码；发现账号被他人使用时，请立即修改密码。',
        '一个手机号对应一个账号，账号只供你本人使用。',
      ],
      [
        '积分与收费',
        '付费任务在提交前会显示所需积分，你确认后才会扣除。同一次提交只扣一次。任务失败时，积分会自动退回。',
      ],
      [
        '你的素材',
        '你上传的素材和生成的作品归你所有。为了完成你提交的任务，你允许我们存储和处理它们。',
        '上传前，请确认你有权使用素材中的画面、声音、文字和肖像。使用他人的肖像或声音，需要先得到本人同意。',
      ],
      ['禁止的用途', '不得用本服务制作欺诈、侮辱、侵权或违反法律的内容，也不得冒充他人误导公众。'],
      ['服务变更', '我们会持续改进功能。影响你权益的重要变更，会提前在应用内告知。'],
      ['联系我们', '对本条款有疑问时，可以在应用内联系客服。'],
    ],
  },
  'app/privacy': {
    title: 'Wembix 隐私政策',
    sections: [
      ['概要', '我们只收集提供服务所需的信息，不出售你的个人信息。本政策自 2026 年 1 月 1 日起生效。'],
      [
        '我们收集的信息',
        '登录时的手机号或邮箱；你上传的视频、音频和图片；任务记录、积分记录；以及保障安全所需的设备和网络信息。',
      ],
      [
        '手机权限',
        '选择素材时会读取你选中的照片和视频；录制声音时会使用麦克风；保存作品时会写入相册。拒绝授权不影响其他功能。',
      ],
      ['信息的用途', '用于登录验证、处理你提交的任务、保存你的素材和作品、提供客服，以及防止滥用。'],
      [
        '肖像与声音',
        '换脸、口型同步和声音克隆会处理人脸和声音。这些内容只用于你提交的任务，不会用来识别身份。',
      ],
      ['保存期限', '素材和作品会一直保存，直到你删除它们或注销账号。删除后无法恢复。'],
      ['你的权利', '你可以查看、更正、下载和删除自己的信息，也可以随时注销账号。'],
      ['联系我们', '对隐私有任何疑问，可以在应用内联系客服。'],
    ],
  },
  'en/terms': {
    title: 'Wembix Terms of Service',
    sections: [
      ['Effective date', 'These terms apply from 1 January 2026. By using Wembix you agree to them.'],
      [
        'What Wembix does',
        'Wembix offers tools for video translation and dubbing, smart erase, lip sync, face swap, text to speech, and image and video generation. Tasks run in the cloud; you can view, save and reuse their results.',
      ],
      [
        'Your account',
        'You sign in with your phone number. Keep your password and codes to yourself, and change the password at once if someone else used your account.',
        'One phone number has one account, and the account is yours alone.',
      ],
      [
        'Credits and charges',
        'The price of a paid task is shown before you submit it, and credits are taken only after you confirm. One submission is charged once. If a task fails, its credits are returned.',
      ],
      [
        'Your media',
        'What you upload and what you make belongs to you. You allow us to store and process it for the tasks you submit.',
        'Make sure that you may use the pictures, sounds, texts and likenesses in your media. Ask people before you use their face or voice.',
      ],
      [
        'What isn’t allowed',
        'Don’t use the service for fraud, abuse, infringement or anything unlawful, and don’t mislead others by posing as someone else.',
      ],
      [
        'Changes',
        'We keep improving the service. We tell you in the app before a change that affects your rights.',
      ],
      ['Contact', 'If you have a question about these terms, contact support in the app.'],
    ],
  },
  'en/app/privacy': {
    title: 'Wembix Privacy Policy',
    sections: [
      [
        'In short',
        'We collect only what the service needs and never sell your personal information. This policy applies from 1 January 2026.',
      ],
      [
        'What we collect',
        'The phone number or email address you sign in with; the videos, audio and images you upload; your tasks and credits; and the device and network details that keep your account safe.',
      ],
      [
        'Phone permissions',
        'Choosing media reads the photos and videos you pick, recording a voice uses the microphone, and saving a work writes to your album. Everything else works without these permissions.',
      ],
      [
        'How we use it',
        'To verify your sign-in, run your tasks, keep your media and works, answer your questions, and prevent abuse.',
      ],
      [
        'Faces and voices',
        'Face swap, lip sync and voice cloning process faces and voices. They are used only for the tasks you submit, never to identify anyone.',
      ],
      [
        'How long we keep it',
        'Media and works stay until you delete them or close your account. Deleted items can’t be restored.',
      ],
      [
        'Your choices',
        'You can view, correct, download and delete your information, and close your account at any time.',
      ],
      ['Contact', 'If you have a question about privacy, contact support in the app.'],
    ],
  },
}
