/*
 * Serves the model lists, takes orders, and shows or saves what came of them. An order becomes a
 * plan through imagePlan or videoPlan; once its task has finished, the images are found in
 * GeneratedImages and a video through the task's result id. Selecting and saving rely on that, and
 * are refused with 'resultNotReady' before. The history merges the order's own fields with the
 * task's present state.
 */
import { Hono } from 'hono'
import type { GenerationRecord, GenerationTask } from '../../src/services/generation/records.ts'
import { IMAGE_GENERATION, VIDEO_GENERATION } from '../../src/session/taskTypes.ts'
import { describeTask } from '../describe.ts'
import type { Task } from '../records.ts'
import { Refusal } from '../refusals.ts'
import {
  bodyOf,
  idOf,
  languageOf,
  ok,
  originOf,
  pageOf,
  queryOf,
  userOf,
  type ServiceContext,
  type ServiceEnv,
} from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { shortened } from '../shortened.ts'
import { submissionRoute } from '../submissionRoute.ts'
import {
  describeModel,
  IMAGE_MODELS,
  IMAGE_RATES,
  IMAGE_RATIOS,
  INPUT_VIDEO_RATES,
  VIDEO_MODELS,
  VIDEO_RATES,
} from './catalogue.ts'
import { imagePlan, videoPlan } from './plans.ts'
import { GeneratedImages } from './results.ts'

/**
 * The reply lists the tiers in this order, and a model with any other tier would not appear in it.
 */
const TIERS = ['fast', 'standard', 'premium']
/**
 * The keys are part of the paths, as in '/image/generation/submissions', and both kinds get their
 * routes from one loop.
 */
const KINDS = {
  image: { taskType: IMAGE_GENERATION, plan: imagePlan },
  video: { taskType: VIDEO_GENERATION, plan: videoPlan },
}

/** What a guest may read too. */
export function catalogueRoutes() {
  const routes = new Hono<ServiceEnv>()

  routes.get('/image/generation/models', (context) =>
    ok(context, {
      models: IMAGE_MODELS.map((model) => describeModel(model, languageOf(context))),
      aspectRatios: IMAGE_RATIOS,
      rates: IMAGE_RATES,
      defaultAspectRatio: IMAGE_RATIOS[0],
      defaultModel: IMAGE_MODELS[0]!.code,
    }),
  )

  routes.get('/video/generation/models', (context) => {
    const models = VIDEO_MODELS.map((model) => describeModel(model, languageOf(context)))
    // Models keep their catalogue order inside a tier, and a tier without models is still sent,
    // with an empty list.
    const tiers = TIERS.map((tier) => ({ tier, models: models.filter((model) => model.tier === tier) }))
    return ok(context, { tiers, rates: VIDEO_RATES, inputVideoRates: INPUT_VIDEO_RATES })
  })

  // A flat list, without tiers or rates, of the models whose modes include 'edit'.
  routes.get('/video/generation/edit-models', (context) => {
    const models = VIDEO_MODELS.filter(({ modes }) => modes?.includes('edit'))
    return ok(
      context,
      models.map((model) => describeModel(model, languageOf(context))),
    )
  })

  return routes
}

export function generationRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  for (const [kind, { taskType, plan }] of Object.entries(KINDS)) {
    routes.post(
      `/${kind}/generation/submissions`,
      submissionRoute(sandbox, (user, order) => plan(sandbox, user, order.record('task'))),
    )

    routes.get(`/${kind}/generation/history`, (context) => {
      // The type is compared because image and video tasks each have a history of their own.
      const tasks = sandbox.tasks.of(userOf(context)).filter((task) => task.plan.taskType === taskType)
      return ok(
        context,
        pageOf(queryOf(context), tasks, (task) => describeGeneration(sandbox, context, task)),
      )
    })
  }

  // Finds one image of the user's task. An unfinished task or one of another type has no entry,
  // and an index out of range finds no file; all of these are refused in the same way. The entry
  // itself is returned too, so that a caller can change the selection in it.
  function imageOf(context: ServiceContext, index: number) {
    const task = sandbox.tasks.get(userOf(context), idOf(context))
    const images = sandbox.part(GeneratedImages).byTask.get(task.id)
    const file = images?.files[index]
    if (!file) throw new Refusal('resultNotReady')
    return { task, images, file }
  }

  /** The library holds a file of its own, which outlives the work and can be deleted without it. */
  async function keep(context: ServiceContext, task: Task, fileId: number, suffix = '') {
    const { bytes, files, library } = sandbox
    const user = userOf(context)
    const { data = 0, format } = files.get(user, fileId)
    // A generated picture may not have been drawn yet, so its bytes are awaited before the library
    // gets a file made from them.
    await bytes.made(data)
    const name = `${shortened(task.plan.name, 24)}${suffix}.${format}`
    // The library's file has an id of its own, so an earlier copy is recognised by its data.
    // Saving the same result twice gives the same asset id, and no second asset.
    const kept = library.assetsOf(user).find((asset) => files.find(user, asset.fileId)?.data === data)
    return ok(
      context,
      (kept ?? library.addAsset(user, files.share(user, name, format, data), name, task.seconds)).id,
    )
  }

  routes.post('/image/generation/:id/select', async (context) => {
    const index = (await bodyOf(context)).whole('index')
    // This has to come before the index is stored, since it refuses one that has no image.
    const { task, images, file } = imageOf(context, index)
    images.selectedIndex = index
    // The chosen image becomes the task's result and cover, in place of the first one.
    Object.assign(task, { resultFileId: file.id, coverFileId: file.id })
    return ok(context)
  })

  routes.post('/image/generation/:id/artifacts/:index/to-asset', (context) => {
    // A text that is no number becomes NaN, which finds no file and is refused by imageOf.
    const index = Number(context.req.param('index'))
    const { task, images, file } = imageOf(context, index)
    // Names are numbered from 1, and only if the task made several images: index 0 of two adds '
    // 1'.
    return keep(context, task, file.id, images.files.length > 1 ? ` ${index + 1}` : '')
  })

  routes.post('/video/generation/:id/to-asset', (context) => {
    const task = sandbox.tasks.get(userOf(context), idOf(context))
    // An image task has a result id as well, so the type must be checked too.
    if (task.plan.taskType !== VIDEO_GENERATION || !task.resultFileId) throw new Refusal('resultNotReady')
    return keep(context, task, task.resultFileId)
  })

  return routes
}

/**
 * Builds one history entry, also for a task that is still running or has failed. The files are
 * then missing: a video has no cover address, and an image task an empty list of artifacts.
 */
function describeGeneration(sandbox: Sandbox, context: ServiceContext, task: Task): GenerationRecord {
  const { files } = sandbox
  const user = userOf(context)
  const { status, createTime, failureInfo, errorMessage } = describeTask(
    sandbox,
    user,
    task,
    languageOf(context),
  )
  const address = (fileId: number) => files.address(files.get(user, fileId), originOf(context))
  const record = {
    ...(task.plan.params as unknown as GenerationTask),
    taskId: task.id,
    prompt: task.plan.text ?? '',
    status,
    createTime: createTime ?? '',
    failureInfo,
    failReason: errorMessage,
  }
  if (task.plan.taskType === VIDEO_GENERATION) {
    return {
      ...record,
      destFileS3Id: task.resultFileId,
      coverUrl: task.coverFileId ? address(task.coverFileId) : null,
    }
  }
  const images = sandbox.part(GeneratedImages).byTask.get(task.id)
  // `index` is the number that the select and to-asset routes expect back.
  const artifacts = images?.files.map(({ id, name }, index) => ({ index, url: address(id), fileName: name }))
  return { ...record, selectedIndex: images?.selectedIndex, artifacts: artifacts ?? [] }
}
