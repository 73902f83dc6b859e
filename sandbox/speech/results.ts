import { SPEECH_TASKS } from '../../src/session/taskTypes.ts'
import type { Feature, Finish } from '../Feature.ts'
import { Voices } from '../voices/Voices.ts'
import { speakAs, type SpeechSettings } from './speakAs.ts'

/** What a speech task keeps of its submission, beside its text. */
export type SpeechOrder = {
  timbre?: string
  language?: string
  originText?: string
  originLanguage?: string
  settings?: SpeechSettings
}

/** Speech is a sound as long as its text. */
export const speakText: Finish = (sandbox, task, user) => {
  const { timbre = '', settings } = task.plan.params as SpeechOrder
  const voices = sandbox.part(Voices)
  voices.markUsed(user, timbre)
  const { bytes, seconds } = speakAs(voices.find(user, timbre), task.plan.text ?? '', settings)
  task.resultFileId = sandbox.files.add(user, `${task.id}.wav`, 'wav', bytes).id
  Object.assign(task, { seconds, format: 'wav' })
}

/** All that is needed to take a speech task up again. */
export const describeSpeech: Feature['describe'] = (_, { plan, resultFileId, seconds }) => {
  if (!SPEECH_TASKS.includes(plan.taskType)) return undefined
  const { timbre, language, originText, originLanguage, settings } = plan.params as SpeechOrder
  const result = {
    audioDurationMs: resultFileId && Math.round(1000 * seconds),
    originDestAudioS3Id: resultFileId,
  }
  return {
    timbre,
    originalRtasrInfo: originText || null,
    originalLang: originLanguage || language,
    destLang: language,
    compositeProgressInfo: JSON.stringify({ ...settings, ...result }),
  }
}
