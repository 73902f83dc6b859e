import type { Finish } from '../Feature.ts'

/** Every video tool gives back the user's own video, since nothing here can change one. */
export const returnSource: Finish = ({ files }, task, user) => {
  const source = task.sourceFileId && files.find(user, task.sourceFileId)
  if (source && source.data) task.resultFileId = files.share(user, source.name, source.format, source.data).id
}
