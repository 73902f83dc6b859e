import { SUBTITLE_TRANSLATION, TRANSLATION, TRANSLATIONS } from './taskTypes'

/** The fields of a video task that its price depends on; everything else is sent with the task unread. */
export interface TaskFields {
  taskType: number | string
  originalLang?: string
  destLang?: string
  voiceMode?: number
  speakerMode?: unknown
  subtitleRemoval?: number
  needLipSync?: number
  [field: string]: unknown
}

/** The body that asks for a task's price. */
export function taskQuoteBody(fields: TaskFields, seconds: number | string) {
  const taskType = Number(fields.taskType)
  return {
    videoModelType: taskType,
    timeSpan: String(seconds),
    targetLanguage: fields.destLang ?? '',
    voiceMode: taskType === TRANSLATION ? (fields.voiceMode ?? 1) : undefined,
    speakerMode: fields.speakerMode,
    selectSubtitleRemove: TRANSLATIONS.includes(taskType) && fields.subtitleRemoval === 1,
    selectLipSync: taskType !== SUBTITLE_TRANSLATION && fields.needLipSync === 1,
  }
}
