import { Hono, type MiddlewareHandler } from 'hono'
import type { Fault } from './Faults.ts'
import { Input } from './Input.ts'
import { Refusal } from './refusals.ts'
import type { ServiceEnv } from './replies.ts'

export interface Controls {
  inbox: (to?: string) => unknown[]
  log: () => unknown[]
  state: (phone: string) => object
  fault: (fault: Fault) => void
  clearFaults: () => void
  deliver: () => Promise<void>
  expire: (phone: string) => void
  fill: (phone: string, counts: { assets?: number; works?: number; rows?: number }) => void
  clock: (speed: number) => void
  lag: (ms: number) => void
  reset: () => void
}

// A "+" in a query reads as a blank, and phone numbers begin with one.
const addressOf = (text = '') => text.replace(/^ /, '+').trim().toLowerCase()

/** Another page in the same browser must neither work the controls nor read the inbox. */
export const ownOriginOnly: MiddlewareHandler = async (context, next) => {
  const origin = context.req.header('origin')
  if (origin && origin !== new URL(context.req.url).origin) return context.text('Not from this origin', 403)
  await next()
}

/** What people and tests do to the service itself. */
export function controlRoutes(service: Controls) {
  const routes = new Hono<ServiceEnv>()
  const done = { ok: true }

  routes.get('/inbox', (context) => context.json(service.inbox(addressOf(context.req.query('to')))))
  routes.get('/log', (context) => context.json(service.log()))
  routes.get('/state', (context) => context.json(service.state(addressOf(context.req.query('phone')))))

  routes.post('/faults', async (context) => {
    const input = new Input(await context.req.json())
    input.text('effect')
    service.fault({ method: '*', path: '*', ...input.fields } as Fault)
    return context.json(done)
  })
  routes.delete('/faults', (context) => {
    service.clearFaults()
    return context.json(done)
  })
  routes.post('/deliver', async (context) => {
    await service.deliver()
    return context.json(done)
  })
  routes.post('/expire', async (context) => {
    service.expire(new Input(await context.req.json()).text('phone'))
    return context.json(done)
  })
  routes.post('/fill', async (context) => {
    const input = new Input(await context.req.json())
    const [assets, works, rows] = [
      input.optionalWhole('assets', { max: 5000 }),
      input.optionalWhole('works', { max: 5000 }),
      input.optionalWhole('rows', { max: 20_000 }),
    ]
    service.fill(input.text('phone'), { assets, works, rows })
    return context.json(done)
  })
  routes.post('/clock', async (context) => {
    service.clock(new Input(await context.req.json()).number('speed', { max: 1e9 }))
    return context.json(done)
  })
  routes.post('/lag', async (context) => {
    service.lag(new Input(await context.req.json()).number('ms'))
    return context.json(done)
  })
  routes.post('/reset', (context) => {
    service.reset()
    return context.json(done)
  })
  routes.onError((error, context) =>
    context.text(error instanceof Refusal ? error.messageIn('en') : error.message, 400),
  )

  return routes
}
