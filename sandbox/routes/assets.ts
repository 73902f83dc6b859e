import { Hono } from 'hono'
import { describeAsset } from '../describe.ts'
import { idOf, ok, pageOf, queryOf, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'

export function assetRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.get('/asset/list', (context) => {
    const user = userOf(context)
    const query = queryOf(context)
    const keyword = query.optionalText('keyword').trim().toLowerCase()
    const kind = query.optionalText('kind')
    const groupId = query.optionalWhole('projectId')
    const assets = sandbox.library
      .assetsOf(user)
      .filter(
        (asset) =>
          asset.name.toLowerCase().includes(keyword) &&
          (!kind || asset.kind === kind) &&
          (groupId === undefined || asset.groupId === groupId),
      )
      .sort((a, b) => b.createTime - a.createTime || b.id - a.id)
    return ok(
      context,
      pageOf(query, assets, (asset) => describeAsset(sandbox, user, asset)),
    )
  })

  routes.get('/asset/:id', (context) => {
    const user = userOf(context)
    return ok(context, describeAsset(sandbox, user, sandbox.library.asset(user, idOf(context))))
  })

  return routes
}
