import type { Finish } from '../Feature.ts'
import { loopedVideo } from '../media/loopedVideo.ts'

export type AvatarOrder = { soundFileId: number; seconds: number; aspectRatio: string }

/** Nothing here can make a picture talk: the video is a packaged presenter with the user's sound, as long as that is. */
export const talkingClip: Finish = (sandbox, task, user) => {
  const { bytes, files } = sandbox
  const { soundFileId, seconds, aspectRatio } = task.plan.params as AvatarOrder
  const clip = aspectRatio === '16:9' ? 'interview' : 'host'
  const data = files.find(user, soundFileId)?.data
  const sound = data ? bytes.slice(data, 0, bytes.size(data)) : undefined
  task.resultFileId = loopedVideo(sandbox, user, `${task.id}.mp4`, { clip, seconds, sound }).id
  task.coverFileId = files.share(user, `${task.id}.jpg`, 'jpg', sandbox.fixture(`${clip}.jpg`).data!).id
  Object.assign(task, { seconds, format: 'mp4' })
}
