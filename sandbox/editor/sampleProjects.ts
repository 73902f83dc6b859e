import { Hono } from 'hono'
import { ROLE_TRANSLATION, SUBTITLE_TRANSLATION, TRANSLATION } from '../../src/session/taskTypes.ts'
import { FIXTURE_SECONDS, type ClipName } from '../fixtures.ts'
import { Input } from '../Input.ts'
import { loopedVideo } from '../media/loopedVideo.ts'
import type { TaskPlan, User } from '../records.ts'
import type { ServiceEnv } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import type { Names, Seed } from '../Seed.ts'
import { videoPrice } from '../videoTools/prices.ts'
import { Projects } from './Projects.ts'
import type { ProjectShape } from './records.ts'
import { LINE_MS } from './script.ts'

export interface SampleProject extends ProjectShape {
  taskType?: number
  clip?: ClipName
  /** Without it, as long as its rows need; without those, a clip's length. */
  seconds?: number
  originalLang?: string
  destLang?: string
}

const SEEDS: [place: number, Names, SampleProject][] = [
  [1.5, ['工作室的故事', 'Our studio’s story'], { clip: 'interview', seconds: 30 }],
  [4.5, ['两位创始人对谈', 'Two founders talk'], { taskType: ROLE_TRANSLATION, clip: 'host', seconds: 18 }],
  [
    6.5,
    ['夜游城市_日语字幕', 'City at night, Japanese subtitles'],
    { taskType: SUBTITLE_TRANSLATION, clip: 'street', seconds: 18, originalLang: 'en', destLang: 'ja' },
  ],
  [
    11.5,
    ['新品介绍_片尾定格', 'Launch film, frozen ending'],
    { clip: 'product', seconds: 12, tail: 'FREEZE_LAST_FRAME' },
  ],
  [
    13.5,
    ['沙丘之旅_片尾延长', 'Dune trip, held ending'],
    { clip: 'dunes', seconds: 12, tail: 'HOLD_STABLE_RANGE' },
  ],
  [
    22.5,
    ['去年的访谈_旧版配音', 'Last year’s interview, older dubbing'],
    { clip: 'interview', seconds: 18, legacy: true },
  ],
]

export function seedProjects(seed: Seed) {
  const { sandbox, user } = seed
  for (const [place, names, sample] of SEEDS) {
    const plan = planOf(sandbox, user, `${seed.named(names)}.mp4`, sample)
    const seconds = Number(plan.asset?.timeSpan)
    const { cost } = videoPrice({ taskType: TRANSLATION, seconds })
    const task = seed.work({ ...plan, cost }, 'done', place)
    plan.asset!.createTime = task.createTime
    sandbox.part(Projects).shapes.set(task.id, sample)
  }
}

/** A finished translation that cost nothing; gives its task's id. */
export function addProject(sandbox: Sandbox, user: User, sample: SampleProject = {}) {
  const name = sample.rows ? `${sample.rows} 条字幕.mp4` : 'story.mp4'
  const task = sandbox.tasks.record(user, planOf(sandbox, user, name, sample), Date.now(), 1)
  sandbox.part(Projects).shapes.set(task.id, sample)
  return task.id
}

function planOf(sandbox: Sandbox, user: User, name: string, sample: SampleProject): TaskPlan {
  const { taskType = TRANSLATION, clip = 'interview', rows, originalLang, destLang } = sample
  const seconds = sample.seconds ?? (rows ? Math.ceil((rows * LINE_MS) / 1000) : FIXTURE_SECONDS)
  const asset = sandbox.library.addAsset(
    user,
    loopedVideo(sandbox, user, name, { clip, seconds }),
    name,
    seconds,
  )
  return { taskType, name, cost: 0, asset, params: { originalLang, destLang } }
}

export function projectControls(sandbox: Sandbox) {
  return new Hono<ServiceEnv>().post('/projects', async (context) => {
    const input = new Input(await context.req.json())
    const { user } = sandbox.welcome(input.text('phone'))
    return context.json({ taskId: addProject(sandbox, user, input.fields) })
  })
}
