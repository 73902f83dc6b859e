import { Hono } from 'hono'
import { DAILY_CREDITS } from '../Credits.ts'
import { STORAGE_BYTES } from '../Files.ts'
import { languageOf, ok, type ServiceEnv, userOf } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { Voices } from '../voices/Voices.ts'
import { Subscriptions } from './Subscriptions.ts'

export function userRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  routes.get('/user/getUserInfo', (context) => {
    const { id, name, phone, email, password, wechatId } = userOf(context)
    return ok(context, {
      id,
      name,
      phone: phone || null,
      email: email || null,
      wechatBound: Boolean(wechatId),
      hasPassword: password !== '',
    })
  })

  routes.get('/user/right/current/right', (context) => {
    const { plan, packs } = sandbox.credits.balance(userOf(context))
    const slots = sandbox.part(Voices).slots(userOf(context))
    return ok(context, {
      ...sandbox.part(Subscriptions).describe(userOf(context), languageOf(context)),
      remainingQuota: plan,
      packageRemainingQuota: packs,
      maxTimbreCloneQuota: slots.plan,
      packageTimbreCloneQuota: slots.packs,
      timbreCloneUsed: slots.used,
    })
  })

  routes.get('/user/checkin/status', (context) => {
    const checkedToday = sandbox.credits.checkedIn(userOf(context))
    return ok(context, { checkedToday, dailyCredits: DAILY_CREDITS })
  })

  routes.post('/user/checkin/do', (context) => {
    sandbox.credits.checkIn(userOf(context))
    return ok(context, { credits: DAILY_CREDITS })
  })

  routes.get('/user/right/storage-quota', (context) =>
    ok(context, { usedBytes: sandbox.files.used(userOf(context)), totalBytes: STORAGE_BYTES }),
  )

  return routes
}
