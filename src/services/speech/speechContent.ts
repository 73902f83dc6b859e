import { clampValue } from '@/session/clampValue'
import { parseJsonObject } from '@/session/jsonValues'
import type { SpeechInput } from '@/session/pendingSpeech'
import type { VoiceRecord } from '@/session/records'
import { SPEECH, TRANSLATED_SPEECH } from '@/session/taskTypes'
import { toneSpansIfSupported, type ToneEmotion, type ToneMarker, type ToneSpan } from './sentences'
import { knownEmotion, markersAtSpans, toneMarkersFromSpans } from './toneMarkers'

export const MAX_SCRIPT_LENGTH = 10_000
/** The scale of speed and volume. */
export const LEVEL = { min: 25, normal: 50, max: 100 }
const TEXT_NORMALIZATIONS = ['auto', 'on', 'off'] as const

/** Everything of a speech job that the user decides. */
export interface SpeechContent {
  /** The script is written as it is spoken, or translated from a source text. */
  mode: 'direct' | 'translate'
  /** The script that is spoken. */
  text: string
  language: string
  originalText: string
  originalLanguage: string
  voice: VoiceRecord | null
  rate: number
  volume: number
  /** The emotion up to the first marker. */
  emotion: ToneEmotion
  markers: ToneMarker[]
  /** How numbers, dates and abbreviations are read. */
  textNormalization: (typeof TEXT_NORMALIZATIONS)[number]
}

/** What the detail of a speech task tells of its job. */
export interface SpeechTask {
  taskType: number
  timbre: string
  /** The script. */
  destRtasrInfo?: string | null
  /** The source text. */
  originalRtasrInfo?: string | null
  originalLang?: string | null
  destLang?: string | null
  /** The settings, as an object or as its JSON text. */
  compositeProgressInfo?: unknown
}

export function copyContent(content: SpeechContent): SpeechContent {
  const { mode, text, language, originalText, originalLanguage, voice } = content
  const { rate, volume, emotion, markers, textNormalization } = content
  const settings = { rate, volume, emotion, markers: [...markers], textNormalization }
  return { mode, text, language, originalText, originalLanguage, voice, ...settings }
}

/** The stretches of the script by emotion; nothing while one emotion holds or the voice knows none. */
export function spokenSpans({ voice, text, emotion, markers }: SpeechContent) {
  return toneSpansIfSupported(voice?.supportsEmotionOverride, text, emotion, markers)
}

/** The settings as the JSON text that the service keeps with a task. */
export function settingsText(content: SpeechContent) {
  const { rate, volume, voice, textNormalization } = content
  const emotionSpans = spokenSpans(content)
  const emotion = !emotionSpans && voice?.supportsEmotionOverride === true ? content.emotion : 'neutral'
  return JSON.stringify({ rate, volume, emotion, emotionSpans, textNormalization })
}

export function submissionInput(content: SpeechContent): SpeechInput {
  const translated = content.mode === 'translate'
  return {
    text: content.text,
    taskType: translated ? TRANSLATED_SPEECH : SPEECH,
    originText: translated ? content.originalText : undefined,
    originLanguage: content.originalLanguage,
    settings: settingsText(content),
    timbre: content.voice?.id ?? '',
    language: content.language,
    rate: content.rate,
  }
}

/** The content that a job was made of, but for its voice. What is missing or unreadable takes its default. */
export function contentOfJob(job: Omit<SpeechInput, 'timbre' | 'rate'>): Omit<SpeechContent, 'voice'> {
  const settings = parseJsonObject(job.settings)
  const tones = toneMarkersFromSpans(spansIn(settings.emotionSpans))
  return {
    mode: job.taskType === TRANSLATED_SPEECH ? 'translate' : 'direct',
    text: job.text,
    language: job.language,
    originalText: job.originText ?? '',
    originalLanguage: job.originLanguage || 'zh',
    rate: level(settings.rate),
    volume: level(settings.volume),
    emotion: tones?.base ?? knownEmotion(settings.emotion),
    markers: tones?.markers ?? [],
    textNormalization: TEXT_NORMALIZATIONS.find((known) => known === settings.textNormalization) ?? 'auto',
  }
}

/** The content that a task was made of; `language` stands in where it names none. */
export function contentOfTask(task: SpeechTask, language: string) {
  const { compositeProgressInfo: info } = task
  return contentOfJob({
    taskType: task.taskType,
    text: task.destRtasrInfo ?? '',
    language: task.destLang || language,
    originText: task.originalRtasrInfo ?? '',
    originLanguage: task.originalLang ?? '',
    settings: typeof info === 'string' ? info : JSON.stringify(info ?? {}),
  })
}

/** Content that gives the very same job again. Of its voice only the id is known. */
export function exactContent(job: SpeechInput): SpeechContent {
  const { timbre: id, language: lang, rate } = job
  const voice = { id, name: '', lang, langName: '', supportsEmotionOverride: true }
  const markers = markersAtSpans(spansIn(parseJsonObject(job.settings).emotionSpans))
  return { ...contentOfJob(job), rate, voice, markers }
}

/** A speed as its multiple of the normal one. */
export const speedText = (rate: number) => `${(rate / LEVEL.normal).toFixed(2)}×`

function spansIn(value: unknown): ToneSpan[] {
  return Array.isArray(value) && value.every((span) => typeof span?.text === 'string') ? value : []
}

function level(value: unknown) {
  if (typeof value !== 'number' || !Number.isFinite(value)) return LEVEL.normal
  return clampValue(Math.round(value), LEVEL.min, LEVEL.max)
}
