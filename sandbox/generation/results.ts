/*
 * Makes the files of a finished generation task: pictures drawn from the prompt, or a packaged
 * clip looped to the ordered length. Each finisher reads the order's fields from the task's plan,
 * stores the files for the user and writes their ids back to the task. A task has room for one
 * result only, so the full set of images is kept in GeneratedImages, where the routes look them up
 * by task id.
 */
import type { GenerationTask } from '../../src/services/generation/records.ts'
import type { Finish } from '../Feature.ts'
import { FIXTURE_SECONDS, type ClipName } from '../fixtures.ts'
import { loopedVideo } from '../media/loopedVideo.ts'
import { drawPicture } from '../media/picture.ts'
import type { StoredFile, User } from '../records.ts'
import type { Sandbox } from '../Sandbox.ts'

/** What a result is made from; `variant` tells apart the results of one prompt. */
interface Wish {
  prompt: string
  aspectRatio?: string
  variant?: number
}

const LONG_SIDE = 960
const PICTURE_BYTES = 60_000
/**
 * Order matters in both lists: the first clip is used when the prompt fits none, and variants step
 * on from the clip that was found.
 */
const WIDE_CLIPS: ClipName[] = ['dunes', 'street', 'interview']
const UPRIGHT_CLIPS: ClipName[] = ['product', 'host']
/**
 * Each clip is tested only among those of the same shape. The word bounds around 'man' keep
 * 'woman' from choosing the host.
 */
const CLIP_WORDS: Record<ClipName, RegExp> = {
  dunes: /desert|dune|sand|沙/i,
  street: /street|city|night|街|城|夜/i,
  interview: /woman|girl|interview|女|访/i,
  product: /product|bottle|产品|瓶/i,
  host: /\bman\b|host|男|主持/i,
}

/** The images of the finished image tasks, and which of them the user kept. */
export class GeneratedImages {
  /**
   * `selectedIndex` stays unset until the user picks an image.
   */
  readonly byTask = new Map<number, { files: StoredFile[]; selectedIndex?: number }>()
}

/** A landscape in the colours that the prompt names; it is drawn when somebody first looks at it. */
function generatedImage({ bytes, files }: Sandbox, user: User, name: string, wish: Wish) {
  const ratio = ratioOf(wish.aspectRatio) ?? 1
  // The longer side is always 960: 16:9 gives 960 by 540, and 9:16 gives 540 by 960. Without a
  // usable ratio the picture is a square.
  const width = Math.round(LONG_SIDE * Math.min(1, ratio))
  const height = Math.round(width / ratio)
  // The variant is part of the text to draw from, so the images of one prompt don't all get the
  // same input.
  const data = bytes.later(
    async () => drawPicture(`${wish.prompt} ${wish.variant ?? 0}`, width, height),
    PICTURE_BYTES,
  )
  // The size is already known here, so it is noted before anything has been drawn.
  files.facts.set(data, { width, height })
  return files.share(user, name, 'png', data)
}

/** The packaged clip that fits the prompt best, looped to its length, and its cover. */
function generatedVideo(sandbox: Sandbox, user: User, name: string, wish: Wish & { seconds: number }) {
  const clips = (ratioOf(wish.aspectRatio) ?? 1) < 1 ? UPRIGHT_CLIPS : WIDE_CLIPS
  const named = clips.findIndex((each) => CLIP_WORDS[each].test(wish.prompt))
  // No match gives -1, which counts as the first clip. 'street at night' finds index 1 of the wide
  // clips; variant 2 makes that 3, which wraps round to 0, the dunes.
  const clip = clips[(Math.max(0, named) + (wish.variant ?? 0)) % clips.length]!
  const video = loopedVideo(sandbox, user, name, { clip, seconds: wish.seconds })
  const cover = sandbox.files.share(user, 'cover.jpg', 'jpg', sandbox.fixture(`${clip}.jpg`).data!)
  return { video, cover }
}

export const finishImages: Finish = (sandbox, task, user) => {
  const { imageCount = 1, aspectRatio } = task.plan.params as Partial<GenerationTask>
  const prompt = task.plan.text ?? ''
  const files = Array.from({ length: imageCount }, (_, variant) =>
    generatedImage(sandbox, user, `${task.id}-${variant + 1}.png`, { prompt, aspectRatio, variant }),
  )
  sandbox.part(GeneratedImages).byTask.set(task.id, { files })
  // The first image stands for the whole task, as result and as cover, until another is selected.
  Object.assign(task, { resultFileId: files[0]!.id, coverFileId: files[0]!.id, format: 'png' })
}

/**
 * `drawIndex` serves as the variant, so repeated draws of one prompt get different clips in turn.
 * Without a duration the video has the length of the packaged clips.
 */
export const finishVideo: Finish = (sandbox, task, user) => {
  const {
    duration: seconds = FIXTURE_SECONDS,
    aspectRatio,
    drawIndex,
  } = task.plan.params as Partial<GenerationTask>
  const wish = { prompt: task.plan.text ?? '', aspectRatio, variant: drawIndex, seconds }
  const { video, cover } = generatedVideo(sandbox, user, `${task.id}.mp4`, wish)
  Object.assign(task, { resultFileId: video.id, coverFileId: cover.id, seconds, format: 'mp4' })
}

/**
 * Gives width divided by height, and undefined for a text such as 'adaptive' or one with a zero
 * side, so callers choose their own fallback.
 */
function ratioOf(text = '') {
  const [width, height] = text.split(':').map(Number)
  return width && height ? width / height : undefined
}
