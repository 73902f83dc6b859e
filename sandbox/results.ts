import { drawPicture } from './media/picture.ts'
import { speak } from './media/speech.ts'
import type { Task, User } from './records.ts'
import type { Sandbox } from './Sandbox.ts'

const SPEECH = [2, 23]
const IMAGE = 21

/**
 * Gives a task its result. Speech is a sound as long as the text, a picture is drawn from the prompt; every video tool
 * gives back the user's own video, since nothing here can change one.
 */
export function finishTask({ files }: Sandbox, task: Task, user: User) {
  const text = task.plan.text ?? task.plan.name
  if (SPEECH.includes(task.plan.taskType)) {
    const { bytes, seconds } = speak(text)
    task.resultFileId = files.add(user, `${task.id}.wav`, 'wav', bytes).id
    Object.assign(task, { seconds, format: 'wav' })
    return
  }
  if (task.plan.taskType === IMAGE) {
    const picture = files.add(user, `${task.id}.png`, 'png', drawPicture(text, 1024, 1024))
    Object.assign(task, { resultFileId: picture.id, coverFileId: picture.id, format: 'png' })
    return
  }
  const source = task.sourceFileId && files.find(user, task.sourceFileId)
  if (source && source.data) task.resultFileId = files.share(user, source.name, source.format, source.data).id
}
