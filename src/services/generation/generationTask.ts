import { uuid4 } from '@/platform/uuid4'
import type { PaidItem, QueuedOrder } from '@/services/tasks/PaidQueue'
import { isCredits } from '@/session/valueChecks'
import type { GenerationStore } from './GenerationStore'
import { promptLimit } from './modelRules'
import type { GenerationKind, GenerationTask } from './records'
import { checkReferenceCounts } from './referenceRules'

/** One task of a press: all its images, or one of its videos. */
export interface GenerationOrder extends QueuedOrder {
  path: string
  task: GenerationTask
}

const submissionPath = (kind: GenerationKind) => `/${kind}/generation/submissions`

/** What a press asks for. Images are one task; videos are a task each, with one draw id and an even share of the price. */
export function generationOrders(form: GenerationStore): GenerationOrder[] {
  const { count, estimatedCredits = NaN, kind } = form
  const task = form.payload()
  const drawId = uuid4()
  const videos = Array.from({ length: count }, (_, drawIndex) => ({ ...task, drawId, drawIndex }))
  const tasks = kind === 'image' ? [task] : videos
  const credits = estimatedCredits / tasks.length
  return tasks.map((each) => ({ path: submissionPath(kind), task: each, credits }))
}

/** Whether an item that was read from the device can be sent. */
export function isUsableItem(item: PaidItem<GenerationOrder>) {
  const { requestId, credits, path, task } = Object(item) as typeof item
  const known = [submissionPath('image'), submissionPath('video')].includes(path)
  return known && typeof requestId === 'string' && isCredits(credits) && Boolean(task)
}

/** Fails with the first reason why the form can't be submitted. */
export function checkForm(form: GenerationStore) {
  const { kind, prompt, resolution } = form
  if (form.choices.waiting) throw new Error('BUSY')
  if (!prompt.trim() || prompt.length > promptLimit(form)) throw new Error('PROMPT_REQUIRED')
  const offered =
    form.resolutions.includes(resolution) && (kind === 'image' || form.durations.includes(form.duration))
  if (!offered) throw new Error('INVALID_MODEL_SETTINGS')
  if (form.resolutionLocked(resolution)) throw new Error('videoGeneration.paidOnlySettingTip')
  if (kind === 'video') checkVideo(form)
  if (form.estimatedCredits === undefined) throw new Error('QUOTE_UNAVAILABLE')
}

function checkVideo(form: GenerationStore) {
  const { mobileMode, references, firstFrame, lastFrame } = form
  const lacksReference = { text: false, ref: !references.length, frames: !firstFrame }[mobileMode]
  if (lacksReference) throw new Error('REFERENCE_REQUIRED')
  if (mobileMode === 'ref') checkReferenceCounts(references, form)
  if (!form.spec || !form.modelFitsMode(form.spec)) throw new Error('INVALID_MODEL_SETTINGS')
  if (mobileMode === 'ref') form.validateReferences(references, true)
  const frames = [firstFrame, lastFrame].filter((frame) => frame !== undefined)
  if (mobileMode === 'frames') form.validateReferences(frames, false)
  if (!form.aspectFollowsImage && !form.ratios.includes(form.aspectRatio))
    throw new Error('INVALID_MODEL_SETTINGS')
}

export function imageTask(form: GenerationStore): GenerationTask {
  const { firstFrame, referencePolicy } = form
  return {
    prompt: form.prompt.trim(),
    genModel: form.model,
    imageCount: form.count,
    resolution: form.resolution,
    aspectRatio: form.aspectRatio,
    ...(firstFrame && { refImageAssetId: firstFrame.id, referencePolicy }),
  }
}

export function videoTask(form: GenerationStore): GenerationTask {
  const { negativePrompt } = form
  const aspectRatio = form.aspectFollowsImage ? 'adaptive' : form.aspectRatio
  const takesNegative = form.spec?.supportedOptionalParams?.includes('negativePrompt')
  return {
    prompt: form.prompt.trim(),
    genModel: form.model,
    genMode: form.mode,
    duration: form.duration,
    resolution: form.resolution,
    ...(aspectRatio && { aspectRatio }),
    ...(negativePrompt && takesNegative && { negativePrompt }),
    ...referenceFields(form),
  }
}

/** Only what the mode shows: the other modes' references stay in the form for when they are shown again. */
function referenceFields({ mobileMode, references, firstFrame, lastFrame }: GenerationStore) {
  if (mobileMode === 'text') return {}
  if (mobileMode === 'ref') return { referenceAssetIds: references.map(({ id }) => id) }
  return {
    refImageAssetId: firstFrame?.id,
    ...(lastFrame && { endFrameAssetId: lastFrame.id }),
    elementImageAssetIds: [],
  }
}
