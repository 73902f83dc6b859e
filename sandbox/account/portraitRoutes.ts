import { Hono } from 'hono'
import { Input } from '../Input.ts'
import { Refusal } from '../refusals.ts'
import { ok, type ServiceEnv, userOf } from '../replies.ts'

const DESCRIPTION = '邀请您填写以下内容，这将帮助我们提供更好的服务'

const QUESTIONS = [
  ['industry', '您所处的行业是？', '电商 短剧 品牌营销 教育培训 广告创意 游戏娱乐 出行旅游 自由职业 其他'],
  ['career', '哪个描述更符合您？', '小企业主 剪辑师 编导 运营 销售 自媒体 爱好者 其他'],
] as const

/** The questionnaire after the first sign-in. It is asked once, so nothing here reads the answers again. */
export function portraitRoutes() {
  const routes = new Hono<ServiceEnv>()

  routes.get('/user/portrait/list', (context) => {
    userOf(context)
    const questions = QUESTIONS.map(([portraitItemKey, title, options]) => ({
      portraitItemKey,
      title,
      desc: DESCRIPTION,
      portraitItemList: options.split(' ').map((name, index) => ({ id: index + 1, name })),
    }))
    return ok(context, questions)
  })

  routes.post('/user/portrait/save', async (context) => {
    userOf(context)
    const answers: unknown = await context.req.json().catch(() => undefined)
    if (!Array.isArray(answers) || answers.length !== QUESTIONS.length)
      throw new Refusal('invalid', { field: 'body' })
    for (const answer of answers) new Input(answer).ids('portraitItemList', 1)
    return ok(context)
  })

  return routes
}
