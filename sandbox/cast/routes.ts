import { Hono } from 'hono'
import { Refusal } from '../refusals.ts'
import { bodyOf, idOf, ok, userOf, type ServiceContext, type ServiceEnv } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { castOrder, keepCast } from './castOrder.ts'
import { Casts } from './Casts.ts'
import { describeCast } from './describeCast.ts'

/** The step in which the speakers of an episode get their roles; its confirmation is what the dubbing is paid at. */
export function castRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()
  const episodeOf = (context: ServiceContext) => sandbox.part(Casts).episode(userOf(context), idOf(context))

  routes.get('/task/:id/cast', (context) => ok(context, describeCast(sandbox, context, episodeOf(context))))

  routes.post('/task/:id/cast-quote', async (context) => {
    const body = await bodyOf(context)
    return ok(context, castOrder(sandbox, userOf(context), episodeOf(context), body).quote)
  })

  routes.post('/task/:id/cast-confirm', async (context) => {
    const body = await bodyOf(context)
    const user = userOf(context)
    const episode = episodeOf(context)
    const { roles, quote } = castOrder(sandbox, user, episode, body)
    const cost = quote.totalCharge
    if (body.whole('expectedTotalCharge') !== cost) throw new Refusal('priceRaised', { cost })
    sandbox.tasks.confirmRoles(user, episode.task, cost)
    keepCast(sandbox, user, episode, roles)
    return ok(context, { dispatched: true })
  })

  routes.post('/task/:id/cast-cancel', (context) => {
    sandbox.tasks.cancelRoles(userOf(context), idOf(context))
    return ok(context)
  })

  routes.post('/task/:id/cast-rescan', (context) => {
    sandbox.tasks.detectRoles(userOf(context), idOf(context))
    return ok(context)
  })

  return routes
}
