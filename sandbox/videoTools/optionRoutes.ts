import { Hono } from 'hono'
import { LANGUAGES } from '../languages.ts'
import { languageOf, ok, queryOf, type ServiceEnv } from '../replies.ts'

const SOURCE_LANGUAGES = 2
const TARGET_LANGUAGES = 3

const DETECTED = ['auto', '自动检测', 'Detect automatically'] as const

export function optionRoutes() {
  const routes = new Hono<ServiceEnv>()

  routes.get('/common/option/video', (context) => {
    const type = queryOf(context).whole('type')
    const rows = { [SOURCE_LANGUAGES]: [DETECTED, ...LANGUAGES], [TARGET_LANGUAGES]: LANGUAGES }[type] ?? []
    const name = languageOf(context) === 'en' ? 2 : 1
    return ok(
      context,
      rows.map((row) => ({ value: row[0], name: row[name] })),
    )
  })

  return routes
}
