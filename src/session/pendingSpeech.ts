import type { SubmissionRecovery } from '@/platform/types'
import { orderKey, taskOrder, type Service } from './SentOrders'
import { SPEECH, SPEECH_TASKS, TRANSLATED_SPEECH } from './taskTypes'
import { isCredits } from './valueChecks'

/** A speech submission, kept in protected storage until its task is known; also what is sent. */
export interface PendingSpeechSubmission {
  text: string
  timbre: string
  language: string
  rate: number
  taskType?: number
  originText?: string
  originLanguage?: string
  /** JSON text of the speech settings. */
  settings?: string
  requestId: string
  authorizedCredits: number
}

export type SpeechInput = Omit<PendingSpeechSubmission, 'requestId' | 'authorizedCredits'>

export interface SpeechQuote {
  canSubmit: boolean
  credits: number
  availableCredits: number
}

const MAX_TEXT = 10_000
const MAX_SETTINGS = 40_000
const MAX_LANGUAGE = 32
const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

export function speechTaskType({ taskType }: { taskType?: number }) {
  return taskType ?? SPEECH
}

/** A speech to be paid. Two are the same order when they sound the same. */
export function speechOrder(service: Service, input: SpeechInput, authorizedCredits: number) {
  const { text, timbre, language, rate, settings } = input
  const key = orderKey('speech', text, timbre, language, rate, settings)
  return taskOrder(service, key, '/task/text-dubbing/submissions', { ...input, authorizedCredits })
}

/** A started speech record whose task the service has not named yet. */
export function awaitsSpeechTask(recovery: SubmissionRecovery | undefined): recovery is SubmissionRecovery {
  return Boolean(recovery?.submitStarted && !recovery.taskId && SPEECH_TASKS.includes(recovery.taskType ?? 0))
}

export function isUsableSpeech({ text, timbre, language, rate }: SpeechInput) {
  const textFits = text.trim() !== '' && text.length <= MAX_TEXT
  return textFits && /^\d+$/.test(timbre) && language !== '' && isRate(rate)
}

/** Whether a record read from storage may be sent again for this recovery record. */
export function isValidPending(input: PendingSpeechSubmission, recovery: SubmissionRecovery) {
  const taskType = speechTaskType(input)
  return (
    awaitsSpeechTask(recovery) &&
    input.requestId === recovery.requestId &&
    UUID.test(input.requestId) &&
    taskType === recovery.taskType &&
    isText(input.text, MAX_TEXT) &&
    input.text.trim() !== '' &&
    isText(input.timbre, 19) &&
    /^[1-9]\d*$/.test(input.timbre) &&
    isLanguage(input.language) &&
    isRate(input.rate) &&
    isCredits(input.authorizedCredits) &&
    (input.originText === undefined || isText(input.originText, MAX_TEXT)) &&
    (input.settings === undefined || isText(input.settings, MAX_SETTINGS)) &&
    (taskType !== TRANSLATED_SPEECH || isLanguage(input.originLanguage))
  )
}

export function speechQuoteBody(input: SpeechInput) {
  const taskType = speechTaskType(input)
  return {
    videoTaskModelType: taskType,
    originText: input.originText,
    translateText: input.text,
    timbre: input.timbre,
    originLang: taskType === TRANSLATED_SPEECH ? input.originLanguage : input.language,
    destLang: input.language,
    compositeStatus: input.settings ?? JSON.stringify({ rate: input.rate, volume: 50 }),
  }
}

function isText(value: unknown, maxLength: number) {
  return typeof value === 'string' && value.length <= maxLength
}

function isLanguage(value: unknown) {
  return isText(value, MAX_LANGUAGE) && value !== ''
}

function isRate(rate: number) {
  return Number.isInteger(rate) && rate >= 25 && rate <= 100
}
