import { Hono } from 'hono'
import { productOf } from '../describe.ts'
import type { Input } from '../Input.ts'
import type { Group, Role, Task, User } from '../records.ts'
import type { ServiceLanguage } from '../refusals.ts'
import { bodyOf, idOf, languageOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Voices } from '../voices/Voices.ts'

/** A default group is called so until its user names it. */
const DEFAULT_NAME = { zh: '默认分组', en: 'Default group' }

export const groupName = ({ name }: Pick<Group, 'name'>, language: ServiceLanguage) =>
  name || DEFAULT_NAME[language]

/** The groups of the assets, their counts and their cast. */
export function projectRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.get('/project/list', (context) => {
    const user = userOf(context)
    const assets = sandbox.library.assetsOf(user)
    const groups = sandbox.library.groupsOf(user).map(({ id, name, description, isDefault }) => ({
      id,
      name: groupName({ name }, languageOf(context)),
      description,
      isDefault: isDefault ? 1 : 0,
      assetCount: assets.filter((asset) => asset.groupId === id).length,
    }))
    return ok(context, groups)
  })

  routes.post('/project/create', async (context) => {
    const user = userOf(context)
    const { name, description } = groupFields(await bodyOf(context))
    return ok(context, { id: sandbox.library.addGroup(user, name, description).id })
  })

  routes.get('/project/stats', (context) => ok(context, stats(userOf(context))))
  routes.get('/project/:id/stats', (context) => {
    const user = userOf(context)
    return ok(context, stats(user, sandbox.library.group(user, idOf(context))))
  })

  routes.get('/project/:id/roles', (context) => {
    const group = sandbox.library.group(userOf(context), idOf(context))
    return ok(context, sandbox.library.rolesOf(group).map(describeRole))
  })

  routes.post('/project/:id/roles', async (context) => {
    const group = sandbox.library.group(userOf(context), idOf(context))
    const body = await bodyOf(context)
    const gender = body.optionalWhole('gender', { min: 1, max: 2 }) ?? null
    return ok(context, describeRole(sandbox.library.addRole(group, body.text('name').trim(), gender)))
  })

  routes.put('/project/roles/:id', async (context) => {
    const role = sandbox.library.role(userOf(context), idOf(context))
    const body = await bodyOf(context)
    const voice = sandbox.part(Voices).find(userOf(context), body.fields.timbreId)
    const { id: timbreId = null, name: timbreName = '', nameEn: timbreNameEn } = voice ?? {}
    Object.assign(role, { name: body.text('name').trim(), timbreId, timbreName, timbreNameEn })
    return ok(context)
  })

  routes.delete('/project/roles/:id', (context) => {
    sandbox.library.roles.delete(sandbox.library.role(userOf(context), idOf(context)).id)
    return ok(context)
  })

  routes.put('/project/:id', async (context) => {
    Object.assign(sandbox.library.group(userOf(context), idOf(context)), groupFields(await bodyOf(context)))
    return ok(context)
  })

  routes.delete('/project/:id', (context) => {
    const user = userOf(context)
    const group = sandbox.library.group(user, idOf(context))
    const home = sandbox.library.removeGroup(user, group)
    for (const task of sandbox.tasks.of(user)) if (task.groupId === group.id) task.groupId = home.id
    return ok(context)
  })

  function stats(user: User, group?: Group) {
    const inGroup = ({ groupId }: { groupId?: number }) => !group || groupId === group.id
    const tasks = sandbox.tasks.of(user).filter(inGroup)
    return {
      assetCount: sandbox.library.assetsOf(user).filter(inGroup).length,
      taskTotal: tasks.length,
      failedCount: tasks.filter((task) => task.status === 2).length,
      taskByProduct: totals(tasks, productOf),
      taskByType: totals(tasks, (task) => String(task.plan.taskType)),
    }
  }

  return routes
}

function groupFields(body: Input) {
  return { name: body.text('name', { max: 64 }).trim(), description: body.optionalText('description') }
}

const describeRole = ({ id, name, timbreId, timbreName, timbreNameEn, gender }: Role) => ({
  id,
  name,
  timbreId,
  timbreName,
  timbreNameEn,
  gender,
})

function totals(tasks: Task[], keyOf: (task: Task) => string) {
  const found: Record<string, { total: number }> = {}
  for (const task of tasks) {
    const key = keyOf(task)
    if (key) (found[key] ??= { total: 0 }).total++
  }
  return found
}
