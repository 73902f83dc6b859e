import { FIXTURE_SECONDS } from './fixtures.ts'
import { drawPicture } from './media/picture.ts'
import { speak } from './media/speech.ts'
import type { Task, User } from './records.ts'
import type { Sandbox } from './Sandbox.ts'
import { findVoice, voicePitch } from './voices.ts'

const SPEECH = [2, 23]
const IMAGE = 21
const GENERATED_VIDEOS = [20, 24]
const NORMAL_RATE = 50

/**
 * Gives a task its result. Speech is a sound as long as the text, a picture is drawn from the prompt, a generated video
 * is always the same clip; every video tool gives back the user's own video, since nothing here can change one.
 */
export function finishTask(sandbox: Sandbox, task: Task, user: User) {
  const { files } = sandbox
  const text = task.plan.text ?? task.plan.name
  if (SPEECH.includes(task.plan.taskType)) {
    const voice = findVoice(String(task.plan.params.timbre))
    const speed = Number(task.plan.params.rate ?? NORMAL_RATE) / NORMAL_RATE
    const { bytes, seconds } = speak(text, { pitch: voice && voicePitch(voice), speed })
    task.resultFileId = files.add(user, `${task.id}.wav`, 'wav', bytes).id
    Object.assign(task, { seconds, format: 'wav' })
    return
  }
  if (task.plan.taskType === IMAGE) {
    const picture = files.add(user, `${task.id}.png`, 'png', drawPicture(text, 1024, 1024))
    Object.assign(task, { resultFileId: picture.id, coverFileId: picture.id, format: 'png' })
    return
  }
  if (GENERATED_VIDEOS.includes(task.plan.taskType)) {
    const clip = sandbox.fixture('dunes.mp4')
    const cover = sandbox.fixture('dunes.jpg')
    task.resultFileId = files.share(user, `${task.id}.mp4`, 'mp4', clip.data!).id
    task.coverFileId = files.share(user, `${task.id}.jpg`, 'jpg', cover.data!).id
    Object.assign(task, { seconds: FIXTURE_SECONDS, format: 'mp4' })
    return
  }
  const source = task.sourceFileId && files.find(user, task.sourceFileId)
  if (source && source.data) task.resultFileId = files.share(user, source.name, source.format, source.data).id
}
