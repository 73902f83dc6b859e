import { languageDisplayName } from '@/i18n/languages'
import { languageOf } from '@/i18n/locale'
import { creditsUnit, localizedMessage, lookupText, type Locale } from '@/i18n/texts'
import { idText, type AgentAttachment, type AgentItem } from '@/services/agent/agentRecords'
import { quotedCredits } from '@/services/agent/proposals'
import { grouped } from '@/session/format'
import { jsonObjectOrEmpty } from '@/session/jsonValues'

/** The arguments that a card shows, in this order. */
const AGENT_ARG_LABELS: Record<string, [zh: string, en: string]> = {
  assetId: ['素材', 'Asset'],
  sourceTaskId: ['任务结果', 'Task result'],
  projectId: ['分组', 'Group'],
  sourceLang: ['源语言', 'Source language'],
  destLang: ['目标语言', 'Target language'],
  durationSec: ['时长', 'Duration'],
  voiceId: ['音色', 'Voice'],
  speakerCount: ['说话人数', 'Speakers'],
  text: ['文本', 'Text'],
  prompt: ['描述', 'Prompt'],
  genModel: ['生成模型', 'Model'],
  genMode: ['生成方式', 'Mode'],
  referenceMode: ['参考模式', 'Reference mode'],
  refImageAssetId: ['参考图', 'Reference image'],
  referenceAssetIds: ['全能参考素材', 'Omni references'],
  sourceVideoAssetId: ['原视频', 'Source video'],
  referenceImageAssetIds: ['替换/参考图片', 'Replacement / reference images'],
  endFrameAssetId: ['尾帧图', 'End frame'],
  resolution: ['分辨率', 'Resolution'],
  aspectRatio: ['画幅', 'Aspect ratio'],
  negativePrompt: ['负面词', 'Negative prompt'],
  syncStrategy: ['同步方式', 'Sync style'],
  burnSubtitle: ['字幕烧进成片', 'Burned-in subtitles'],
  name: ['名称', 'Name'],
}

const STATE_KEYS: Record<string, string> = {
  pending: 'agentAwaiting',
  confirming: 'loading',
  success: 'success',
  failed: 'failed',
  expired: 'agentExpired',
  unknown: 'agentUnknownShort',
  history: 'agentHistory',
}

const STATE_TONES: Record<string, string> = {
  success: 'status-success',
  failed: 'status-error',
  expired: '',
  history: '',
}

const CAPABILITY_KEYS: Record<string, string> = {
  'video.translate': 'translate',
  'video.erase': 'erase',
  'video.face_swap': 'face',
  'audio.tts': 'tts',
  'video.generate': 'generate',
  'image.generate': 'imageGenerate',
  'voice.clone': 'clone',
  'voice.design': 'voice',
}

export const stateLabel = (state: string, locale: Locale) =>
  lookupText(STATE_KEYS[state] ?? 'processing', locale)

export const stateTone = (state: string) => STATE_TONES[state] ?? 'status-pending'

export function planTitle({ kind, data }: AgentItem, locale: Locale) {
  if (kind === 'plan_group') return idText(data.title) || lookupText('agentPlan', locale)
  return lookupText(CAPABILITY_KEYS[idText(data.capability)] ?? 'agentPlan', locale)
}

/** What a proposal costs: the amount where one is known, and the words that follow it. */
export function planCost(item: AgentItem, locale: Locale) {
  const t = (key: string) => lookupText(key, locale)
  const credits = quotedCredits(item)
  const partial = item.data.quoteComplete === false
  if (credits === undefined)
    return { amount: '', words: t(partial ? 'agentPartialBilling' : 'agentActualBilling') }
  const words = creditsUnit(credits, locale) + (partial ? ` + ${t('agentPartialBilling')}` : '')
  return { amount: grouped(credits), words }
}

/** The price of one step. */
export function stepCost(credits: unknown, locale: Locale) {
  if (typeof credits !== 'number') return lookupText('agentActualBilling', locale)
  return `${grouped(credits)} ${creditsUnit(credits, locale)}`
}

export function argRows({ data }: AgentItem, attachments: AgentAttachment[], locale: Locale) {
  const args = jsonObjectOrEmpty(data.args)
  return Object.entries(AGENT_ARG_LABELS)
    .filter(([key]) => args[key] != null)
    .map(([key, label]) => ({
      key,
      label: label[languageOf(locale).place],
      value: argValueText(key, args[key], attachments, locale),
    }))
}

function argValueText(key: string, value: unknown, attachments: AgentAttachment[], locale: Locale): string {
  if (Array.isArray(value))
    return value.map((entry) => argValueText(key, entry, attachments, locale)).join(', ')
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  if (/assetIds?$/i.test(key))
    return attachments.find(({ assetId }) => String(assetId) === text)?.name || `#${text}`
  if (key === 'destLang' || key === 'sourceLang') return languageDisplayName(text, locale) || text
  if (key === 'durationSec') return localizedMessage('agent.planGroup.stepSeconds', locale, { n: text })
  return text
}
