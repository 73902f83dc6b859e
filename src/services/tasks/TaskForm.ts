import { Choices } from '@/session/Choices'
import { Model } from '@/session/Model'
import type { VoiceRecord } from '@/session/records'
import { taskQuoteBody, type TaskFields } from '@/session/taskQuoteBody'
import {
  ERASE,
  FACE_SWAP,
  LIP_SYNC,
  ROLE_TRANSLATION,
  SUBTITLE_TRANSLATION,
  TRANSLATION,
} from '@/session/taskTypes'
import { isOcrLanguage, OCR_LANGUAGE_INDEX, ocrLanguageCode } from './ocrLanguages'

/** A part of the frame in fractions of the displayed picture, from its top left corner. */
export interface NormalizedRegion {
  x: number
  y: number
  width: number
  height: number
  type?: number
}

/** One new voice for everybody, each speaker's own voice, or new subtitles only. */
type TranslationMode = 'dub-single' | 'dub-multi' | 'subtitle'
/** Where the source subtitles are taken from: the speech, or the text on the screen. */
type SubtitleSource = 'audio' | 'screen'

const DRAWN_REGION = 2
const SINGLE_VIDEO_TYPE: Record<string, number> = { erase: ERASE, face: FACE_SWAP, lip: LIP_SYNC }
const KEEP_SUBTITLES = -2

const OCR_HINTS: Record<string, string> = { ja: 'ocrJapaneseLimitation', nl: 'ocrDutchLimitation' }

/** The options of the basic video tools, and the task and the price request that they amount to. */
export class TaskForm extends Model {
  /** 1 finds everything by itself, 2 erases the drawn region only. */
  eraseMode = 1
  /** What to erase, or where the subtitles stand. */
  regions: NormalizedRegion[] = []
  translationMode: TranslationMode = 'dub-single'
  voice: VoiceRecord | undefined = undefined
  subtitleSource: SubtitleSource = 'audio'
  /** Speakers are assigned to the roles of a group first. */
  cast = false
  /** The asset group that holds the roles. */
  projectId: number | undefined = undefined
  originalLang = 'zh'
  destLang = 'en'
  removeSubtitle = false
  burnSubtitle = true
  lipSync = false
  /** What was chosen for the form and is not in it yet. */
  readonly choices = new Choices()

  get taskType() {
    if (this.translationMode === 'subtitle') return SUBTITLE_TRANSLATION
    return this.translationMode === 'dub-multi' && this.cast ? ROLE_TRANSLATION : TRANSLATION
  }

  get validOcrSourceLanguage() {
    return this.subtitleSource !== 'screen' || isOcrLanguage(this.originalLang)
  }

  /** The message key of what reading this language from the screen misses; empty when nothing is. */
  get ocrLanguageHint() {
    const code = this.subtitleSource === 'screen' && ocrLanguageCode(this.originalLang)
    if (!code || !OCR_LANGUAGE_INDEX.get(code)?.limitation) return ''
    return `modal.unifiedTranslation.${OCR_HINTS[code] ?? 'ocrPartialLanguageLimitation'}`
  }

  /** Fails with the message key of the first thing that is missing. */
  validate(tool: string) {
    const problem = tool === 'translate' ? this.#translationProblem() : this.#eraseProblem(tool)
    if (problem) throw new Error(problem)
  }

  /** The task as the service takes it. */
  payload(tool: string): TaskFields {
    return tool === 'erase' ? this.#eraseTask() : this.#translationTask()
  }

  /** The body that asks for the price of one video. */
  quote(tool: string, seconds: number) {
    if (tool === 'translate') return taskQuoteBody(this.payload(tool), seconds)
    const videoModelType = SINGLE_VIDEO_TYPE[tool] ?? this.taskType
    return { videoModelType, timeSpan: String(seconds), targetLanguage: '' }
  }

  /** Languages and switches stay as the user likes them. */
  clear() {
    this.choices.clear()
    this.regions = []
    this.voice = undefined
    this.cast = false
    this.projectId = undefined
    this.translationMode = 'dub-single'
    this.subtitleSource = 'audio'
  }

  #eraseProblem(tool: string) {
    const missing = tool === 'erase' && this.eraseMode === DRAWN_REGION && !this.regions.length
    return missing ? 'modal.erase.drawFrameError' : ''
  }

  #translationProblem() {
    const { cast, destLang, originalLang, projectId, regions, subtitleSource, translationMode, voice } = this
    const multi = translationMode === 'dub-multi'
    const screen = subtitleSource === 'screen'
    const rules: [broken: boolean, key: string][] = [
      [originalLang === destLang, 'modal.unifiedTranslation.sameLanguageError'],
      [translationMode === 'dub-single' && !voice, 'modal.videoTranslation.form.pleaseSelectTimbre'],
      [multi && cast && !projectId, 'modal.roleCast.errors.selectProject'],
      [screen && multi, 'modal.unifiedTranslation.ocrInstantCloneUnsupported'],
      [!this.validOcrSourceLanguage, 'modal.unifiedTranslation.ocrSourceRequired'],
      [screen && !regions.length, 'modal.erase.drawFrameError'],
    ]
    return rules.find(([broken]) => broken)?.[1]
  }

  #eraseTask(): TaskFields {
    const { eraseMode, regions } = this
    return {
      taskType: ERASE,
      provider: 'ji_ke',
      subtitleRemoval: eraseMode,
      erasureType: 1,
      ...(eraseMode === DRAWN_REGION && { normalizedRegions: regions, regions: JSON.stringify(regions) }),
    }
  }

  #translationTask(): TaskFields {
    const { destLang, originalLang, regions, subtitleSource, taskType } = this
    const multi = this.translationMode === 'dub-multi'
    const task = {
      taskType,
      originalLang,
      destLang,
      translateOriginLang: originalLang,
      subtitleRemoval: this.removeSubtitle ? 1 : KEEP_SUBTITLES,
      subtitleExtractionMode: multi ? 'audio' : subtitleSource,
      ...(subtitleSource === 'screen' && regions.length && { regions: JSON.stringify(regions) }),
    }
    if (taskType === SUBTITLE_TRANSLATION) return task
    const dubbing = { ...task, needLipSync: Number(this.lipSync), burnSubtitle: Number(this.burnSubtitle) }
    if (taskType === ROLE_TRANSLATION) return { ...dubbing, speakerMode: 2, projectId: this.projectId }
    return multi
      ? { ...dubbing, voiceMode: 1, timbre: 'VOICE_CLONE', speakerRouting: true }
      : { ...dubbing, voiceMode: 0, timbre: this.voice?.id }
  }
}
