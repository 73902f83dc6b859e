import type { Finish } from '../Feature.ts'
import { speak } from '../media/speech.ts'
import { findVoice, voicePitch } from '../voices/systemVoices.ts'

const NORMAL_RATE = 50

/** Speech is a sound as long as its text. */
export const speakText: Finish = ({ files }, task, user) => {
  const voice = findVoice(String(task.plan.params.timbre))
  const speed = Number(task.plan.params.rate ?? NORMAL_RATE) / NORMAL_RATE
  const { bytes, seconds } = speak(task.plan.text ?? '', { pitch: voice && voicePitch(voice), speed })
  task.resultFileId = files.add(user, `${task.id}.wav`, 'wav', bytes).id
  Object.assign(task, { seconds, format: 'wav' })
}
