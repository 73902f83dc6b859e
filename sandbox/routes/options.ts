import { Hono } from 'hono'
import { languageOf, ok, queryOf, type ServiceEnv } from '../replies.ts'

const SOURCE_LANGUAGES = 2
const TARGET_LANGUAGES = 3

const DETECTED = ['auto', '自动检测', 'Detect automatically'] as const

/** The languages that videos can be translated from and into: code, Chinese and English name. */
export const LANGUAGES = [
  ['zh', '中文', 'Chinese'],
  ['en', '英语', 'English'],
  ['ja', '日语', 'Japanese'],
  ['ko', '韩语', 'Korean'],
  ['es', '西班牙语', 'Spanish'],
  ['pt', '葡萄牙语', 'Portuguese'],
  ['th', '泰语', 'Thai'],
  ['vi', '越南语', 'Vietnamese'],
  ['id', '印尼语', 'Indonesian'],
  ['ar', '阿拉伯语', 'Arabic'],
  ['fr', '法语', 'French'],
  ['de', '德语', 'German'],
  ['ru', '俄语', 'Russian'],
] as const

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
