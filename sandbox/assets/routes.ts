import { Hono } from 'hono'
import { describeAsset } from '../describe.ts'
import type { User } from '../records.ts'
import { bodyOf, idOf, languageOf, ok, pageOf, queryOf, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'

export function assetRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  /** The assets of a group, of all groups without one. */
  const assetsIn = (user: User, groupId: number | undefined) =>
    sandbox.library.assetsOf(user).filter((asset) => groupId === undefined || asset.groupId === groupId)

  routes.get('/asset/list', (context) => {
    const user = userOf(context)
    const query = queryOf(context)
    const keyword = query.optionalText('keyword').trim().toLowerCase()
    const kind = query.optionalText('kind')
    const assets = assetsIn(user, query.optionalWhole('projectId'))
      .filter((asset) => asset.name.toLowerCase().includes(keyword) && (!kind || asset.kind === kind))
      .toSorted((a, b) => b.createTime - a.createTime || b.id - a.id)
    return ok(
      context,
      pageOf(query, assets, (asset) => describeAsset(sandbox, user, asset, languageOf(context))),
    )
  })

  routes.get('/asset/kind-counts', (context) => {
    const assets = assetsIn(userOf(context), queryOf(context).optionalWhole('projectId'))
    const count = (kind: string) => assets.filter((asset) => asset.kind === kind).length
    return ok(context, { video: count('video'), audio: count('audio'), image: count('image') })
  })

  routes.get('/asset/:id', (context) => {
    const user = userOf(context)
    return ok(
      context,
      describeAsset(sandbox, user, sandbox.library.asset(user, idOf(context)), languageOf(context)),
    )
  })

  routes.patch('/asset/:id', async (context) => {
    const asset = sandbox.library.asset(userOf(context), idOf(context))
    asset.name = (await bodyOf(context)).text('name').trim()
    return ok(context)
  })

  routes.post('/asset/batch-move', async (context) => {
    const user = userOf(context)
    const body = await bodyOf(context)
    const assets = body.ids('assetIds').map((id) => sandbox.library.asset(user, id))
    const { id } = sandbox.library.group(user, body.id('targetProjectId'))
    for (const asset of assets) asset.groupId = id
    // Their works go with them.
    for (const task of sandbox.tasks.of(user)) if (assets.includes(task.plan.asset!)) task.groupId = id
    return ok(context)
  })

  routes.post('/asset/batch-delete', async (context) => {
    const user = userOf(context)
    const assets = (await bodyOf(context)).ids('assetIds').map((id) => sandbox.library.asset(user, id))
    for (const asset of assets) {
      sandbox.library.assets.delete(asset.id)
      // Works made from the asset stay, and with them its file.
      const shown = sandbox.tasks.of(user).some((task) => task.sourceFileId === asset.fileId)
      if (!shown) sandbox.files.remove(sandbox.files.get(user, asset.fileId))
    }
    return ok(context)
  })

  return routes
}
