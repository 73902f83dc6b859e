/*
 * Turns an order for images or a video into a task plan with a price, or refuses it by the field
 * at fault. The model is found first, because the limits for the other fields come from it; then
 * come the fields themselves, the referenced assets and last the price. Reference videos must be
 * checked before pricing, as their length is part of the price. The order's fields go into the
 * plan whole, and the results and the history read them from there.
 */
import type { AssetKind } from '../../src/session/records.ts'
import { IMAGE_GENERATION, VIDEO_GENERATION } from '../../src/session/taskTypes.ts'
import type { Input } from '../Input.ts'
import type { TaskPlan, User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { shortened } from '../shortened.ts'
import { IMAGE_MODELS, IMAGE_RATIOS, VIDEO_MODELS, type ListedModel } from './catalogue.ts'
import { generatedVideoPrice, imagePrice } from './prices.ts'

const NEEDS_PAYING: Reason = [
  17001,
  '高分辨率需要订阅套餐或购买积分包',
  'High resolution requires a subscription or a credit package.',
]

/** What an image task asks for, checked and priced. */
export function imagePlan(sandbox: Sandbox, user: User, task: Input): TaskPlan {
  const prompt = task.text('prompt', { max: 1500 })
  const model = modelOf(task, IMAGE_MODELS)
  // A model that names no maximum, such as 'sketch', allows one image.
  const count = task.whole('imageCount', { min: 1, max: model.maxImages ?? 1 })
  if (!IMAGE_RATIOS.includes(task.text('aspectRatio'))) return task.refuse('aspectRatio')
  // The asset is looked up only to check that it is an image; the plan keeps just its id. The
  // policy is checked only when there is a reference image for it to apply to.
  if (task.has('refImageAssetId')) {
    assetsOf(sandbox, user, task, 'refImageAssetId', ['image'])
    task.text('referencePolicy', { pattern: /^(reference|identity|edit)$/ })
  }
  // The rate table decides which resolutions are on offer: 'sketch' has no rate for '2k', so its
  // price is undefined and the resolution is refused.
  const cost = imagePrice(model.code, task.text('resolution'), count) ?? task.refuse('resolution')
  return generationPlan(IMAGE_GENERATION, prompt, cost, task.fields)
}

/** What a video task asks for, checked and priced. */
export function videoPlan(sandbox: Sandbox, user: User, task: Input): TaskPlan {
  const model = modelOf(task, VIDEO_MODELS)
  const prompt = task.text('prompt', { max: model.promptMaxChars ?? 8000 })
  // 1 means a video made from references, 0 one made from text alone.
  const fromReferences = task.whole('genMode', { max: 1 }) === 1
  if (!model.modes?.includes(fromReferences ? 'i2v' : 't2v')) return task.refuse('genMode')
  const resolution = task.text('resolution')
  const duration = task.whole('duration')
  const option = model.resolutionOptions?.find((offered) => offered.resolution === resolution)
  // The refusal names the field that is wrong. For hailuo_2_3, 10 seconds at 1080P is refused for
  // its duration, while '480P' is refused for its resolution.
  if (!option?.durations.includes(duration)) return task.refuse(option ? 'duration' : 'resolution')
  // Models write both '1080p' and '1080P', so case is ignored here, unlike in the search for the
  // option above.
  if (/^(1080p|4k)$/i.test(resolution) && !hasPaid(sandbox, user)) throw new Refusal(NEEDS_PAYING)

  // Such a model takes its shape from the first frame, so only 'adaptive' is accepted then.
  // hailuo_2_3_fast with a first frame refuses '16:9'.
  const followsFrame = model.aspectRatioFollowsFirstFrame && fromReferences && task.has('refImageAssetId')
  const ratios = followsFrame ? ['adaptive'] : model.aspectRatios
  if (!ratios?.includes(task.text('aspectRatio'))) return task.refuse('aspectRatio')

  const referenceSeconds = fromReferences ? checkReferences(sandbox, user, task, model) : 0
  const cost = generatedVideoPrice({ genModel: model.code, resolution, duration, referenceSeconds })
  return generationPlan(VIDEO_GENERATION, prompt, cost ?? task.refuse('resolution'), task.fields)
}

/**
 * Also used for seeded works. The name is a shortened prompt while `text` keeps all of it, and the
 * run time is drawn at random from 5 up to 10 seconds.
 */
export function generationPlan(
  taskType: number,
  prompt: string,
  cost: number,
  params: TaskPlan['params'],
): TaskPlan {
  const runMs = 5000 + Math.random() * 5000
  return { taskType, name: shortened(prompt, 60), text: prompt, cost, params, runMs }
}

/** Gives the seconds of reference video. */
function checkReferences(sandbox: Sandbox, user: User, task: Input, model: ListedModel) {
  // The presence of this one field decides between mixed references and a first frame with
  // optional extra pictures. The model must offer the chosen way.
  const mixed = task.has('referenceAssetIds')
  if (!model.referenceModes?.includes(mixed ? 'omni' : 'first_last')) return task.refuse('genModel')
  if (!mixed) {
    assetsOf(sandbox, user, task, 'refImageAssetId', ['image'])
    for (const field of ['endFrameAssetId', 'elementImageAssetIds']) {
      if (task.has(field)) assetsOf(sandbox, user, task, field, ['image'])
    }
    return 0
  }
  const assets = assetsOf(sandbox, user, task, 'referenceAssetIds', ['image', 'video', 'audio'])
  // Sound alone is not enough. `every` is also true for an empty list, so that is refused as well.
  if (assets.every(({ kind }) => kind === 'audio')) return task.refuse('referenceAssetIds')
  const videos = assets.filter(({ kind }) => kind === 'video')
  const seconds = videos.reduce((sum, { timeSpan }) => sum + Number(timeSpan), 0)
  // The limit is for all videos together: 6 and 6 seconds pass as 12, while 6 and 10 are refused.
  return seconds > 15 ? task.refuse('referenceAssetIds') : seconds
}

/**
 * The field's name decides how it is read: one that ends in 'Ids' holds a list, any other a single
 * id. One asset of a wrong kind refuses the whole field.
 */
function assetsOf(sandbox: Sandbox, user: User, task: Input, field: string, kinds: AssetKind[]) {
  const ids = field.endsWith('Ids') ? task.ids(field, 12) : [task.id(field)]
  const assets = ids.map((id) => sandbox.library.asset(user, id))
  return assets.every(({ kind }) => kinds.includes(kind)) ? assets : task.refuse(field)
}

function modelOf(task: Input, models: ListedModel[]) {
  return models.find(({ code }) => code === task.fields.genModel) ?? task.refuse('genModel')
}

function hasPaid({ credits }: Sandbox, user: User) {
  const { plan, packs } = credits.balance(user)
  return plan > 0 || packs > 0
}
