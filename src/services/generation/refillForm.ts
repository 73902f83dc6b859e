import type { AccountLibrary } from '@/session/AccountLibrary'
import type { AssetRecord } from '@/session/records'
import { noneIfRefused } from '@/session/SentOrders'
import { isId } from '@/session/valueChecks'
import type { GenerationStore } from './GenerationStore'
import { maxCount } from './modelRules'
import type { PastTask } from './records'
import { showPictures } from './references'

/** The assets that a task was made with, each once. */
function assetIdsOf(task: PastTask) {
  const ids = [task.refImageAssetId, task.endFrameAssetId, ...referenceIdsOf(task)]
  return [...new Set(ids)].filter(isId)
}

/** Shows in the form what an unconfirmed submission asked for, but for its references. */
export function refillFromPending(form: GenerationStore) {
  const { items = [] } = form.pending ?? {}
  const task = items[0]?.task
  if (typeof task?.prompt === 'string') refill(form, task, items.length)
}

/** Brings the references of a submission back too, as long as it locks the form, which needs them once it is settled. */
export async function refillReferences(form: GenerationStore) {
  const task = form.items[0]?.task
  if (!task || String(assetIdsOf(form.payload())) === String(assetIdsOf(task))) return
  const current = form.follow()
  const found = await fetchReferences(form.library, task).catch(() => undefined)
  if (found && current() && (form.busy || form.pending)) void takeReferences(form, task, found)
}

/**
 * Puts an earlier generation back into the form, unless the user changes the form meanwhile. Tells whether some of its
 * references are missing, since an image can be paid without.
 */
export async function reuse(form: GenerationStore, task: PastTask) {
  if (form.busy || form.choices.waiting || form.media.locked || form.pending) throw new Error('BUSY')
  if (!form.models.some(({ code }) => code === task.genModel)) throw new Error('INVALID_MODEL_SETTINGS')
  const before = JSON.stringify(form.payload())
  const found = await form.choices.fetch('record', () => fetchReferences(form.library, task))
  if (!found || JSON.stringify(form.payload()) !== before) return
  refill(form, task, 1)
  await takeReferences(form, task, found)
  return found.length < assetIdsOf(task).length
}

/** Those that were deleted since are left out. */
async function fetchReferences(library: AccountLibrary, task: PastTask) {
  const found = assetIdsOf(task).map((id) => library.asset(id).catch(noneIfRefused))
  return (await Promise.all(found)).flatMap((asset) => asset || [])
}

function takeReferences(form: GenerationStore, task: PastTask, assets: AssetRecord[]) {
  const assetOf = (wanted?: number | null) => assets.find(({ id }) => id === wanted)
  form.firstFrame = assetOf(task.refImageAssetId)
  form.lastFrame = assetOf(task.endFrameAssetId)
  form.references = referenceIdsOf(task).flatMap((id) => assetOf(id) ?? [])
  return showPictures(form, assets)
}

/** Fills in all but the references, as far as it is still on offer. */
function refill(form: GenerationStore, task: PastTask, videos: number) {
  const isImage = form.kind === 'image'
  form.mode = isImage ? 1 : (task.genMode ?? (assetIdsOf(task).length ? 1 : 0))
  form.selectModel(task.genModel)
  form.prompt = task.prompt
  if (form.resolutions.includes(task.resolution)) form.chooseResolution(task.resolution)
  if (task.duration && form.durations.includes(task.duration)) form.duration = task.duration
  // "adaptive" is no ratio to choose: kept, it would make every other mode invalid.
  if (task.aspectRatio && form.ratios.includes(task.aspectRatio)) form.aspectRatio = task.aspectRatio
  form.count = isImage ? Math.min(Math.max(1, task.imageCount ?? 1), maxCount(form)) : videos
  form.referencePolicy = task.referencePolicy ?? 'reference'
  form.referenceMode = task.referenceAssetIds?.length ? 'omni' : 'first_last'
}

function referenceIdsOf(task: PastTask) {
  return task.referenceAssetIds ?? task.elementImageAssetIds ?? []
}
