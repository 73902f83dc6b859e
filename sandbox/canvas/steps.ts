import { VIDEO_MODELS } from '../generation/catalogue.ts'
import { generatedVideoPrice, imagePrice } from '../generation/prices.ts'
import { GeneratedImages } from '../generation/results.ts'
import type { Input } from '../Input.ts'
import { loopedVideo, Loops } from '../media/loopedVideo.ts'
import { speak } from '../media/speech.ts'
import type { Asset, Task, User } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'
import { swapPrice, videoPrice } from '../videoTools/prices.ts'
import type { Media } from './records.ts'

/** What the service knows of one capability. `seconds` is the length of what a step works on; 0 without a video or sound. */
interface Step {
  taskType: number
  price: (params: Input, seconds: number) => number
}

const videoTool = (taskType: number): Step => ({
  taskType,
  price: (_, seconds) => videoPrice({ taskType, seconds }).cost,
})
const byMinute = (taskType: number, rate: number): Step => ({
  taskType,
  price: (_, seconds) => Math.ceil((rate * seconds) / 60),
})

function imagesPrice(params: Input) {
  params.text('prompt', { max: 8000 })
  const count = params.whole('imageCount', { min: 1, max: 15 })
  return imagePrice(params.text('genModel'), params.text('resolution'), count) ?? params.refuse('resolution')
}

function clipPrice(params: Input, referenceSeconds: number) {
  const [genModel, resolution] = [params.text('genModel'), params.text('resolution')]
  const model = VIDEO_MODELS.find(({ code }) => code === genModel)
  params.text('prompt', { max: model?.promptMaxChars ?? 8000 })
  const duration = params.whole('duration', { min: 1, max: 30 })
  return (
    generatedVideoPrice({ genModel, resolution, duration, referenceSeconds }) ?? params.refuse('resolution')
  )
}

export const STEPS: Record<string, Step> = {
  'image.generate': { taskType: 21, price: imagesPrice },
  'video.generate': { taskType: 20, price: clipPrice },
  'video.translate': videoTool(1),
  'subtitle.translate': videoTool(13),
  'multispeaker.translate': videoTool(17),
  'video.lip_sync': videoTool(10),
  'video.erase': videoTool(12),
  'video.face_swap': videoTool(15),
  'video.head_swap': { taskType: 25, price: (_, seconds) => swapPrice(seconds) },
  'video.dub': byMinute(55, 20),
  'video.assemble': byMinute(22, 10),
  'audio.tts': {
    taskType: 2,
    price: (params) => Math.ceil(params.text('text', { max: 10_000 }).trim().length / 10),
  },
  'audio.separate': byMinute(16, 10),
}

/** What a step works on: its video, else its sound. */
export const mainInput = <T extends { kind: string }>(inputs: T[]) =>
  inputs.find(({ kind }) => kind === 'video') ?? inputs.find(({ kind }) => kind === 'audio')

export function mediaOfAsset({ covers }: Sandbox, user: User, asset: Asset): Media {
  const { kind, fileId, timeSpan } = asset
  return { kind, fileId, coverFileId: covers.of(user, asset), seconds: Number(timeSpan), asset }
}

/** Joins videos, or gives one a sound. Only generated clips can be made anew; any other video comes back as it was. */
export function mixedVideo(sandbox: Sandbox, task: Task, user: User) {
  const { bytes, files } = sandbox
  const source = files.find(user, task.sourceFileId ?? 0)
  if (!source?.data || task.resultFileId) return
  const loop = sandbox.part(Loops).byData.get(source.data)
  if (!loop) {
    task.resultFileId = files.share(user, source.name, source.format, source.data).id
    return
  }
  const { videoSeconds: seconds = loop.seconds, soundFileId = 0 } = task.plan.params as Partial<Mix>
  const data = files.find(user, soundFileId)?.data
  const sound = data ? bytes.slice(data, 0, bytes.size(data)) : loop.sound
  task.resultFileId = loopedVideo(sandbox, user, source.name, { clip: loop.clip, seconds, sound }).id
  task.seconds = seconds
}

type Mix = ReturnType<typeof mixOf>

/** What reaches a step, as its task needs it to join or dub. */
export function mixOf(inputs: Media[]) {
  const videos = inputs.filter(({ kind }) => kind === 'video')
  return {
    videoSeconds: videos.reduce((sum, { seconds }) => sum + seconds, 0),
    soundFileId: inputs.find(({ kind }) => kind === 'audio')?.fileId,
  }
}

export function separatedVoice({ files }: Sandbox, task: Task, user: User) {
  const { bytes, seconds } = speak('这是从原片里分离出来的人声。')
  task.resultFileId = files.add(user, `${task.id}.wav`, 'wav', bytes).id
  Object.assign(task, { seconds, format: 'wav', coverFileId: undefined })
}

/** The files of a finished task; an image step has as many as it was asked for. */
export function outputsOf(sandbox: Sandbox, task: Task, user: User): Media[] {
  const images = sandbox.part(GeneratedImages).byTask.get(task.id)?.files
  if (images) return images.map(({ id }) => ({ kind: 'image', fileId: id, coverFileId: id, seconds: 0 }))
  const result = sandbox.files.find(user, task.resultFileId ?? 0)
  return result
    ? [{ kind: result.kind, fileId: result.id, coverFileId: task.coverFileId, seconds: task.seconds }]
    : []
}
