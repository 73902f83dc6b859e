import { Hono } from 'hono'
import { describeTask, productOf } from '../describe.ts'
import type { Input } from '../Input.ts'
import type { Task } from '../records.ts'
import { Refusal } from '../refusals.ts'
import { idOf, languageOf, ok, pageOf, queryOf, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { AWAITING_ROLES } from '../Tasks.ts'

export function taskRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.get('/task/submissions/:requestId', (context) =>
    ok(context, sandbox.tasks.byRequest(userOf(context), context.req.param('requestId')) ?? null),
  )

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
