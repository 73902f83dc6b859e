import { storedLocale, type Locale } from '@/i18n/texts'

/** What the phone itself has to say, outside the screens. */
const PHONE_TEXTS = {
  mediaDenied: {
    'zh-CN': '媒体访问被拒绝。可重试，或在系统设置中调整本应用的相册权限后，重新操作。',
    'en-US':
      "Media access was denied. Try again, or adjust this app's photo permissions in system settings, then repeat the operation.",
  },
  microphoneDenied: {
    'zh-CN': '麦克风访问被拒绝。可重试，或在系统设置中允许麦克风访问后，重新开始录音。',
    'en-US':
      'Microphone access was denied. Try again, or allow microphone access in system settings, then start recording again.',
  },
  fileMissing: {
    'zh-CN': '这个文件已不在手机里，请重新选择。',
    'en-US': 'This file is no longer on the phone. Choose it again.',
  },
  unreadable: {
    'zh-CN': '无法读取这个文件，请换一个，或先转换格式（视频用 MP4，音频用 MP3）。',
    'en-US':
      'This file can’t be read here. Choose another one, or convert it first: MP4 for video, MP3 for audio.',
  },
  noPicture: {
    'zh-CN': '这个文件里没有画面，请换一个。',
    'en-US': 'This file holds no picture. Choose another one.',
  },
  storageFull: {
    'zh-CN': '手机无法保存任务进度，请清理空间或允许保存网站数据后重试。',
    'en-US': 'Your phone can’t keep track of this task. Free some space or allow site data, then try again.',
  },
  firstKept: {
    'zh-CN': '最多可选 {count} 个，已保留前 {count} 个。',
    'en-US': 'You can choose up to {count}. The first {count} were kept.',
  },
  awaited: { 'zh-CN': '正在等待手机返回文件…', 'en-US': 'Waiting for the file from your phone…' },
  stillAwaited: {
    'zh-CN': '手机还没有返回上次选择的文件，请稍后再试，或刷新页面。',
    'en-US': 'Your phone hasn’t handed over the last file yet. Try again in a moment, or reload the page.',
  },
  downloading: { 'zh-CN': '正在下载', 'en-US': 'Downloading' },
  tapTitle: { 'zh-CN': '可以选择文件了', 'en-US': 'Ready to choose a file' },
  tapButton: { 'zh-CN': '选择文件', 'en-US': 'Choose' },
} satisfies Record<string, Record<Locale, string>>

export function phoneText(key: keyof typeof PHONE_TEXTS, count = 0) {
  return PHONE_TEXTS[key][storedLocale()].replaceAll('{count}', String(count))
}
