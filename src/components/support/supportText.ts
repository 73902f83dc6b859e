import { errorText } from '@/app/errorText'
import { languageOf } from '@/i18n/locale'
import type { Locale } from '@/i18n/texts'

const SUPPORT_TEXTS: Record<string, [zh: string, en: string]> = {
  faqTitle: ['常见问题', 'Common questions'],
  loading: ['加载中...', 'Loading...'],
  'welcome.greeting': ['你好，欢迎使用 Wembix。', 'Hi, welcome to Wembix.'],
  'welcome.scope': [
    '产品功能、使用问题、套餐订阅、企业优惠、发票和商务合作，都可以在这里咨询。',
    'Ask us anything about features, how-tos, plans, business pricing, invoices or partnerships.',
  ],
  'welcome.hint': [
    '常见问题点下方即可查看；其他问题留言即可，我们会尽快回复。',
    'Pick a common question below for a quick answer, or leave us a message and we will get back to you soon.',
  ],
  'notice.humanRequested': [
    '已通知人工客服，我们会尽快回复你',
    'We have notified a support agent and will reply soon',
  ],
  'notice.agentJoined': ['人工客服已接入', 'A support agent has joined'],
  newReply: ['{count} 条新回复', 'New reply'],
  newReplies: ['{count} 条新回复', '{count} new replies'],
  'status.idle': ['留言后我们会尽快回复', 'Leave a message and we will reply soon'],
  'status.waiting': ['已通知人工客服，请稍候', 'A support agent has been notified'],
  'status.closed': ['本次会话已结束', 'This chat has ended'],
  'compose.send': ['发送', 'Send'],
  'compose.sending': ['发送中', 'Sending'],
  'compose.image': ['添加图片', 'Add an image'],
  'compose.imageTooLarge': ['图片不能超过 5MB', 'Images must be 5MB or smaller'],
  'compose.imageType': [
    '仅支持 JPG、PNG、WEBP、GIF 图片',
    'Only JPG, PNG, WEBP and GIF images are supported',
  ],
  'closed.reopen': ['重新打开客服', 'Reopen support'],
  'human.request': ['转人工客服', 'Talk to a person'],
  'joinGroup.trigger': ['加入用户群', 'User group'],
  'joinGroup.title': ['Wembix 用户群', 'Wembix user group'],
  'joinGroup.desc': [
    '手机微信扫码入群，获取使用指导、问题反馈和功能更新。',
    'Scan with WeChat on your phone to join for tips, feedback and product updates.',
  ],
  'joinGroup.loading': ['二维码加载中...', 'Loading QR code...'],
  'joinGroup.unavailable': ['二维码暂时不可用', 'The QR code is unavailable right now'],
  'joinGroup.failed': [
    '二维码加载失败，请稍后重试或直接联系在线客服。',
    'The QR code failed to load. Try again later, or just message us here.',
  ],
  'wecom.trigger': ['微信咨询', 'WeChat'],
  'wecom.title': ['企业微信客服', 'WeCom support'],
  'wecom.descQr': [
    '手机微信扫码，或直接打开企业微信客服咨询',
    'Scan with WeChat on your phone, or open WeCom support directly',
  ],
  'preview.title': ['图片预览', 'Image preview'],
  unavailable: [
    '这个浏览器无法保存客服会话，请允许保存网站数据后重试。',
    'This browser can’t keep a support chat. Allow site data, then try again.',
  ],
}

export function supportText(key: string, locale: Locale, params: Record<string, number> = {}) {
  const text = SUPPORT_TEXTS[key]?.[languageOf(locale).place] ?? key
  return text.replace(/\{(\w+)\}/g, (_, name: string) => String(params[name]))
}

const FAILURE_KEYS: Record<string, string[]> = {
  SUPPORT_IMAGE_INVALID: ['compose.imageType', 'compose.imageTooLarge'],
  SUPPORT_GUEST_ID_UNAVAILABLE: ['unavailable'],
  SECURE_STORAGE_ERROR: ['unavailable'],
}

export function supportFailure(message: string, locale: Locale) {
  return (
    FAILURE_KEYS[message]?.map((key) => supportText(key, locale)).join(' · ') ?? errorText(message, locale)
  )
}
