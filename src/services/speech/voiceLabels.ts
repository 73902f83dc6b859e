import { languageDisplayName } from '@/i18n/languages'
import { languageOf, localizedText } from '@/i18n/locale'
import { localizedMessage } from '@/i18n/texts'
import type { VoiceRecord } from '@/session/records'
import { AGE_RANGE_CODES, EMOTION_CODES, IDENTITY_TAG_KEYS, VOICE_SCENES } from './voiceVocabulary'

export interface LabelContext {
  locale: string
  t: (key: string, params?: Record<string, unknown>) => string
  /** The key has a text. */
  te: (key: string) => boolean
}

type Maybe<T> = T | null | undefined
type TagCategory = 'perceivedAge' | 'pitch' | 'texture'

const GENDERS: Record<number, string | undefined> = { 1: 'male', 2: 'female' }
const TONES = 10

export function labelContext(locale: string): LabelContext {
  return {
    locale,
    t: (key, params) => localizedMessage(key, locale, params),
    te: (key) => localizedMessage(key, locale) !== key,
  }
}

export function voiceDisplayName(voice: Maybe<Pick<VoiceRecord, 'name' | 'nameEn'>>, locale: string) {
  return localizedText(voice?.name, voice?.nameEn, locale)
}

export function timbreDisplayName(
  record: Maybe<{ timbreName?: string | null; timbreNameEn?: string | null }>,
  locale: string,
) {
  return localizedText(record?.timbreName, record?.timbreNameEn, locale)
}

/** The class of a voice's own colours, the same on every screen. */
export function voiceTone({ id, name }: Partial<Pick<VoiceRecord, 'id' | 'name'>>) {
  let hash = 0
  for (const unit of (id ?? name ?? '').split('')) hash = (Math.imul(31, hash) + unit.charCodeAt(0)) >>> 0
  return `voice-tone-${hash % TONES}`
}

export const sceneByCode = (code: unknown) => VOICE_SCENES.find((scene) => scene.code === code)

/** The first of a voice's scenes that is asked for, else its first. */
export function sceneLabel(context: LabelContext, voice: VoiceRecord, activeScenes: unknown[]) {
  const scenes = (voice.sceneList ?? []).flatMap((code) => sceneByCode(code) ?? [])
  const scene = scenes.find(({ code }) => activeScenes.includes(code)) ?? scenes[0]
  return scene ? context.t(scene.i18nKey) : ''
}

export function genderLabel(context: LabelContext, gender: Maybe<number>) {
  return textOf(context, 'voiceLibrary.lib.gender.', GENDERS[gender ?? 0])
}

export function identityTagLabel(context: LabelContext, category: TagCategory, tag: Maybe<string>) {
  return tag ? textOf(context, '', IDENTITY_TAG_KEYS[`${category}:${tag}`]) || tag : ''
}

export function ageRangeLabel(context: LabelContext, voice: Maybe<VoiceRecord>) {
  const label = textOf(context, 'voiceLibrary.tagCode.ageRange.', AGE_RANGE_CODES[voice?.ageRange ?? 0])
  return label || inChineseOnly(context, voice?.ageRangeStr)
}

export function emotionLabel(context: LabelContext, voice: Maybe<VoiceRecord>) {
  const label = textOf(context, 'voiceLibrary.tagCode.emotion.', EMOTION_CODES[voice?.emotion ?? 0])
  return label || inChineseOnly(context, voice?.emotionStr)
}

export function voiceLanguageLabel(context: LabelContext, code: Maybe<string>) {
  const language = (code ?? '').split('-')[0]!.toLowerCase()
  return (
    textOf(context, 'voiceLibrary.lib.lang.', language) ||
    languageDisplayName(language, context.locale) ||
    language.toUpperCase()
  )
}

export function voiceTags(context: LabelContext, voice: Maybe<VoiceRecord>) {
  if (!voice) return []
  const traits = voice.identityVersion
    ? [
        perceivedAgeLabel(context, voice),
        identityTagLabel(context, 'pitch', voice.pitchTag),
        ...textureLabels(context, voice),
      ]
    : [ageRangeLabel(context, voice), emotionLabel(context, voice)]
  return [...new Set([genderLabel(context, voice.gender), ...traits].filter(Boolean))]
}

/** What a showcase card says of a voice, in at most two lines. */
export function characteristicLines(context: LabelContext, voice: VoiceRecord) {
  const head = [voiceLanguageLabel(context, voice.lang) || voice.langName, genderLabel(context, voice.gender)]
  const lines = voice.identityVersion
    ? [[...head, perceivedAgeLabel(context, voice)], textureLabels(context, voice)]
    : [[...head, ageRangeLabel(context, voice), emotionLabel(context, voice)]]
  return lines.map((parts) => parts.filter(Boolean).join(' · ')).filter(Boolean)
}

export function voiceDescription(context: LabelContext, voice: Maybe<VoiceRecord>) {
  const remark = voice?.remark ?? ''
  if (!voice || languageOf(context.locale).chinese) return remark
  if (voice.remarkEn?.trim()) return voice.remarkEn
  return (voice.type === 0 && identitySentence(context, voice)) || remark
}

function identitySentence(context: LabelContext, voice: VoiceRecord) {
  const { locale, t } = context
  const textures = textureLabels(context, voice).map((label) => label.toLocaleLowerCase(locale))
  const parts = {
    lang: voiceLanguageLabel(context, voice.lang),
    gender: textOf(context, 'voiceLibrary.identityRemark.', GENDERS[voice.gender ?? 0]),
    age: identityTagLabel(context, 'perceivedAge', voice.perceivedAgeTag).toLocaleLowerCase(locale),
    pitch: identityTagLabel(context, 'pitch', voice.pitchTag),
    texture: new Intl.ListFormat(locale, { style: 'long', type: 'conjunction' }).format(textures),
  }
  const whole = voice.identityVersion && Object.values(parts).every(Boolean)
  return whole ? t('voiceLibrary.identityRemark.sentence', parts) : ''
}

function perceivedAgeLabel(context: LabelContext, voice: VoiceRecord) {
  return identityTagLabel(context, 'perceivedAge', voice.perceivedAgeTag) || ageRangeLabel(context, voice)
}

function textureLabels(context: LabelContext, voice: VoiceRecord) {
  return (voice.textureTags ?? []).map((tag) => identityTagLabel(context, 'texture', tag)).filter(Boolean)
}

function textOf({ t, te }: LabelContext, family: string, name: string | undefined) {
  return name && te(family + name) ? t(family + name) : ''
}

const inChineseOnly = ({ locale }: LabelContext, text: Maybe<string>) =>
  (languageOf(locale).chinese && text) || ''
