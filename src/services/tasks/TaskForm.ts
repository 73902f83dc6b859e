import { Choices } from '@/session/Choices'
import { Model } from '@/session/Model'
import type { AssetRecord, VoiceRecord } from '@/session/records'
import { taskQuoteBody, type TaskFields } from '@/session/taskQuoteBody'
import {
  ERASE,
  FACE_SWAP,
  HEAD_SWAP,
  LIP_SYNC,
  PERSON_SWAP,
  ROLE_TRANSLATION,
  SUBTITLE_TRANSLATION,
  TRANSLATION,
} from '@/session/taskTypes'
import type { ProjectGroup } from './CollectionsStore'
import { isOcrLanguage, OCR_LANGUAGE_INDEX, ocrLanguageCode } from './ocrLanguages'

/** A part of the frame in fractions of the displayed picture, from its top left corner. */
export interface NormalizedRegion {
  x: number
  y: number
  width: number
  height: number
  type?: number
}

/** What is taken from a file or a list, and may take a while to arrive. */
export type Place = 'voice' | 'portrait' | 'lipAudio'
/** The tools that share the form. */
export type VideoTool = 'erase' | 'translate' | 'face' | 'lip'
/** What a swap replaces: the face alone, the head, or the whole person. */
export type FaceMode = 'face' | 'head' | 'person'

/** The picture of whoever a swap puts into the videos. */
export interface Portrait {
  fileId: number
  /** 0 while the picture was uploaded from the phone and is no asset yet. */
  assetId: number
  path: string
  /** In bytes. */
  size: number
}

const DRAWN_REGION = 2
const SWAP_TYPES: Record<FaceMode, number> = { face: FACE_SWAP, head: HEAD_SWAP, person: PERSON_SWAP }
const KEEP_SUBTITLES = -2

const OCR_HINTS: Record<string, string> = { ja: 'ocrJapaneseLimitation', nl: 'ocrDutchLimitation' }

/** All that is chosen for a video tool beside its videos, and the task and the price request that it amounts to. */
export class TaskForm extends Model {
  tool: VideoTool = 'erase'
  /** 1 finds everything by itself, 2 erases the drawn region only. */
  eraseMode = 1
  /** By tool, the regions on the videos: what is to be erased is no place of subtitles to read. */
  drawn: Partial<Record<VideoTool, NormalizedRegion[]>> = {}
  /** One new voice for everybody, each speaker's own voice, or new subtitles only. */
  translationMode: 'dub-single' | 'dub-multi' | 'subtitle' = 'dub-single'
  voice: VoiceRecord | undefined = undefined
  /** Where the source subtitles are taken from: the speech, or the text on the screen. */
  subtitleSource: 'audio' | 'screen' = 'audio'
  /** Speakers are assigned to the roles of a group first. */
  cast = false
  /** The asset group that holds the roles. */
  projectId: number | undefined = undefined
  originalLang = 'zh'
  destLang = 'en'
  removeSubtitle = false
  burnSubtitle = true
  lipSync = false
  faceMode: FaceMode = 'face'
  portrait: Portrait | undefined = undefined
  /** The user may use the portrait that was chosen last. */
  portraitAgreed = false
  /** The sound that the lips follow in place of the video's own. */
  lipAudio: AssetRecord | undefined = undefined
  /** What was chosen for the form and is not in it yet. */
  readonly choices = new Choices()

  constructor(private readonly groups: () => ProjectGroup[]) {
    super()
  }

  /** What to erase, or where the subtitles stand. */
  get regions() {
    return this.drawn[this.tool] ?? []
  }

  set regions(regions: NormalizedRegion[]) {
    this.drawn[this.tool] = regions
  }

  get taskType() {
    if (this.tool === 'erase') return ERASE
    if (this.tool === 'lip') return LIP_SYNC
    if (this.tool === 'face') return SWAP_TYPES[this.faceMode]
    if (this.translationMode === 'subtitle') return SUBTITLE_TRANSLATION
    return this.translationMode === 'dub-multi' && this.cast ? ROLE_TRANSLATION : TRANSLATION
  }

  /** A head or person swap, which has a price and a submission of its own. */
  get isGenerated() {
    return this.tool === 'face' && this.faceMode !== 'face'
  }

  /** One chosen voice dubs everybody. */
  get takesVoice() {
    return this.tool === 'translate' && this.translationMode === 'dub-single'
  }

  /** The text keys of what a translation adds or leaves out, which may still be set for an earlier video, out of sight. */
  get optionKeys() {
    if (this.tool !== 'translate') return []
    const dubs = this.translationMode !== 'subtitle'
    return [
      this.removeSubtitle && 'erase',
      dubs && this.lipSync && 'lip',
      dubs && !this.burnSubtitle && 'subtitleNotBurned',
    ].filter((key) => key !== false)
  }

  /** The group that holds the roles, while there is one. */
  get group() {
    return this.groups().find(({ id }) => id === this.projectId)
  }

  /** A voice is cloned from the sound, so the lines have to come from there too. */
  get readsScreen() {
    return this.subtitleSource === 'screen' && this.translationMode !== 'dub-multi'
  }

  get validOcrSourceLanguage() {
    return !this.readsScreen || isOcrLanguage(this.originalLang)
  }

  /** The message key of what reading this language from the screen misses; empty when nothing is. */
  get ocrLanguageHint() {
    const code = this.readsScreen && ocrLanguageCode(this.originalLang)
    if (!code || !OCR_LANGUAGE_INDEX.get(code)?.limitation) return ''
    return `modal.unifiedTranslation.${OCR_HINTS[code] ?? 'ocrPartialLanguageLimitation'}`
  }

  /** Makes room for what was just chosen. A consent holds for one portrait. */
  empty(place: Place) {
    this.choices.drop(place)
    this[place] = undefined
    if (place === 'portrait') this.portraitAgreed = false
  }

  /** What was drawn on or agreed to for the last videos does not hold for others. */
  forgetVideos() {
    this.drawn = {}
    this.portraitAgreed = false
  }

  /** Fails with the message key of the first thing that is missing. */
  validate() {
    const { cast, destLang, eraseMode, group, originalLang, readsScreen, regions, translationMode } = this
    const rules: Partial<Record<VideoTool, [broken: boolean, key: string][]>> = {
      erase: [[eraseMode === DRAWN_REGION && !regions.length, 'modal.erase.drawFrameError']],
      translate: [
        [originalLang === destLang, 'modal.unifiedTranslation.sameLanguageError'],
        [translationMode === 'dub-single' && !this.voice, 'modal.videoTranslation.form.pleaseSelectTimbre'],
        [translationMode === 'dub-multi' && cast && !group, 'modal.roleCast.errors.selectProject'],
        [!this.validOcrSourceLanguage, 'modal.unifiedTranslation.ocrSourceRequired'],
        [readsScreen && !regions.length, 'modal.erase.drawFrameError'],
      ],
    }
    const problem = rules[this.tool]?.find(([broken]) => broken)
    if (problem) throw new Error(problem[1])
  }

  /** The task as the service takes it. */
  payload(): TaskFields {
    const { eraseMode, regions, taskType } = this
    if (this.tool === 'translate') return this.#translation()
    if (this.tool === 'face') return { taskType, imageS3Id: this.portrait?.fileId }
    if (this.tool === 'lip') return { taskType, audioAssetId: this.lipAudio?.id }
    const drawn = eraseMode === DRAWN_REGION && {
      normalizedRegions: regions,
      regions: JSON.stringify(regions),
    }
    return { taskType, provider: 'ji_ke', subtitleRemoval: eraseMode, erasureType: 1, ...drawn }
  }

  /** The body that asks for the price of one video. */
  quote(seconds: number) {
    if (this.tool === 'translate') return taskQuoteBody(this.payload(), seconds)
    return { videoModelType: this.taskType, timeSpan: String(seconds), targetLanguage: '' }
  }

  /** The languages stay for whoever signs in next. */
  clear() {
    this.choices.clear()
    this.forgetVideos()
    this.eraseMode = 1
    this.removeSubtitle = this.lipSync = false
    this.burnSubtitle = true
    this.voice = this.portrait = this.lipAudio = undefined
    this.cast = false
    this.projectId = undefined
    this.translationMode = 'dub-single'
    this.subtitleSource = 'audio'
    this.faceMode = 'face'
  }

  #translation(): TaskFields {
    const { destLang, originalLang, readsScreen, regions, taskType } = this
    const multi = this.translationMode === 'dub-multi'
    const task = {
      taskType,
      originalLang,
      destLang,
      translateOriginLang: originalLang,
      subtitleRemoval: this.removeSubtitle ? 1 : KEEP_SUBTITLES,
      subtitleExtractionMode: readsScreen ? 'screen' : 'audio',
      ...(readsScreen && regions.length && { regions: JSON.stringify(regions) }),
    }
    if (taskType === SUBTITLE_TRANSLATION) return task
    const dubbing = { ...task, needLipSync: Number(this.lipSync), burnSubtitle: Number(this.burnSubtitle) }
    if (taskType === ROLE_TRANSLATION) return { ...dubbing, speakerMode: 2, projectId: this.group?.id }
    return multi
      ? { ...dubbing, voiceMode: 1, timbre: 'VOICE_CLONE', speakerRouting: true }
      : { ...dubbing, voiceMode: 0, timbre: this.voice?.id }
  }
}
