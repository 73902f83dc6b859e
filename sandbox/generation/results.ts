import type { Finish } from '../Feature.ts'
import { FIXTURE_SECONDS } from '../fixtures.ts'
import { drawPicture } from '../media/picture.ts'

export const drawPrompt: Finish = ({ files }, task, user) => {
  const picture = files.add(user, `${task.id}.png`, 'png', drawPicture(task.plan.text ?? '', 1024, 1024))
  Object.assign(task, { resultFileId: picture.id, coverFileId: picture.id, format: 'png' })
}

export const packagedClip: Finish = (sandbox, task, user) => {
  const { files } = sandbox
  task.resultFileId = files.share(user, `${task.id}.mp4`, 'mp4', sandbox.fixture('dunes.mp4').data!).id
  task.coverFileId = files.share(user, `${task.id}.jpg`, 'jpg', sandbox.fixture('dunes.jpg').data!).id
  Object.assign(task, { seconds: FIXTURE_SECONDS, format: 'mp4' })
}
