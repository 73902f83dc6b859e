import { Hono } from 'hono'
import { describeTask, productOf } from '../describe.ts'
import type { Input } from '../Input.ts'
import { isPricedVideoTask, TRANSLATIONS, videoPrice } from '../prices.ts'
import type { Task, TaskPlan, User } from '../records.ts'
import { Refusal } from '../refusals.ts'
import { bodyOf, idOf, languageOf, ok, pageOf, queryOf, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { AWAITING_ROLES } from '../Tasks.ts'

const FACE_SWAP = 15
const WITH_ROLES = 17

export function taskRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  /** What a video tool is asked to do, with the price that a quote of the same options gives. */
  function videoPlan(user: User, task: Input): TaskPlan {
    const taskType = task.whole('taskType')
    if (!isPricedVideoTask(taskType)) return task.refuse('taskType')
    const asset = sandbox.library.asset(user, task.id('assetId'))
    if (asset.kind !== 'video') return task.refuse('assetId')
    if (
      TRANSLATIONS.includes(taskType) &&
      task.text('originalLang', { max: 32 }) === task.text('destLang', { max: 32 })
    ) {
      throw new Refusal('sameLanguage')
    }
    if (task.has('projectId')) sandbox.library.group(user, task.id('projectId'))
    if (taskType === FACE_SWAP) {
      const portrait = sandbox.files.get(user, task.id('imageS3Id'))
      if (!portrait.data || portrait.kind !== 'image') return task.refuse('imageS3Id')
    }
    if (task.has('audioAssetId') && sandbox.library.asset(user, task.id('audioAssetId')).kind !== 'audio') {
      return task.refuse('audioAssetId')
    }
    const { cost } = videoPrice({
      taskType,
      seconds: Number(asset.timeSpan),
      subtitleRemoval: Number(task.fields.subtitleRemoval) === 1,
      lipSync: Number(task.fields.needLipSync) === 1,
    })
    const waitsForRoles = taskType === WITH_ROLES
    return { taskType, name: asset.name, cost, asset, params: task.fields, waitsForRoles }
  }

  routes.post('/task/submissions', async (context) => {
    const user = userOf(context)
    const order = await bodyOf(context)
    return ok(
      context,
      sandbox.tasks.submit(user, order, () => videoPlan(user, order.record('task'))),
    )
  })

  routes.get('/task/submissions/:requestId', (context) =>
    ok(context, sandbox.tasks.byRequest(userOf(context), context.req.param('requestId')) ?? null),
  )

  routes.get('/task/erase/free-quota', (context) => {
    const remaining = sandbox.tasks.erasesLeft(userOf(context))
    return ok(context, { needPay: remaining === 0, enabled: true, remaining })
  })

  routes.get('/task/list', (context) => {
    const user = userOf(context)
    const query = queryOf(context)
    const tasks = sandbox.tasks.of(user).filter(taskFilter(query))
    return ok(
      context,
      pageOf(query, tasks, (task) => describeTask(sandbox, user, task, languageOf(context))),
    )
  })

  routes.get('/task/:id', (context) => {
    const user = userOf(context)
    return ok(
      context,
      describeTask(sandbox, user, sandbox.tasks.get(user, idOf(context)), languageOf(context)),
    )
  })

  routes.get('/task/:id/download-plan', (context) => {
    const task = sandbox.tasks.get(userOf(context), idOf(context))
    if (!task.resultFileId) throw new Refusal('resultNotReady')
    return ok(context, {
      mode: 'fast',
      destFileS3Id: task.resultFileId,
      fileName: `${task.plan.name.replace(/\.\w{2,4}$/, '')}.${task.format}`,
      fastDownloadAvailable: true,
      requiresRender: false,
      requiresClientFreshnessCheck: false,
    })
  })

  routes.post('/task/:id/retry', (context) =>
    ok(context, sandbox.tasks.retry(userOf(context), idOf(context))),
  )

  routes.post('/task/:id/cast-cancel', (context) => {
    sandbox.tasks.cancelRoles(userOf(context), idOf(context))
    return ok(context)
  })

  routes.post('/task/:id/cast-rescan', (context) => {
    sandbox.tasks.detectRoles(userOf(context), idOf(context))
    return ok(context)
  })

  routes.delete('/task/:id', (context) => {
    sandbox.tasks.remove(userOf(context), idOf(context))
    return ok(context)
  })

  return routes
}

/** Every filter of the works list; an absent one lets everything pass. */
function taskFilter(query: Input) {
  const keyword = query.optionalText('keyword').trim().toLowerCase()
  const status = query.optionalWhole('status')
  const unfinished = query.optionalText('castScope') === 'UNFINISHED'
  const product = query.optionalText('product')
  const types = `${query.optionalText('taskTypes')},${query.optionalText('taskType')}`
    .split(',')
    .filter(Boolean)
  const [start, end] = [query.optionalWhole('createTimeStart'), query.optionalWhole('createTimeEnd')]
  const [groupId, assetId] = [query.optionalWhole('projectId'), query.optionalWhole('assetId')]

  return (task: Task) => {
    const { plan, createTime } = task
    const awaiting = task.castStatus === AWAITING_ROLES
    return (
      (!keyword || `${plan.name} ${plan.text ?? ''}`.toLowerCase().includes(keyword)) &&
      (status === undefined || (task.status === status && (!awaiting || unfinished))) &&
      (!product || productOf(task) === product) &&
      (!types.length || types.includes(String(plan.taskType))) &&
      (start === undefined || createTime >= start) &&
      (end === undefined || createTime <= end) &&
      (groupId === undefined || task.groupId === groupId) &&
      (assetId === undefined || plan.asset?.id === assetId)
    )
  }
}
