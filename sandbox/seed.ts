import { FIXTURE_SECONDS, type FixtureName } from './fixtures.ts'
import { speak } from './media/speech.ts'
import { isPricedVideoTask, swapPrice, videoPrice } from './prices.ts'
import type { Asset, StoredFile, TaskPlan, User } from './records.ts'
import type { ServiceLanguage } from './refusals.ts'
import type { Sandbox } from './Sandbox.ts'

type Names = [zh: string, en: string]
type Outcome = 'done' | 'running' | 'failed' | 'awaiting' | 'expired' | 'cancelled'

const HOUR = 3600_000
/** How long ago a seeded account was opened. */
export const SEED_AGE = 60 * 24 * HOUR
const SPEECH = 2
const WITH_ROLES = 17
const PERSON_SWAP = 26
/** Video and image generation start from a prompt. */
const PROMPTED = [20, 21]

const CLIPS: [FixtureName, Names, group: number][] = [
  ['interview.mp4', ['创始人访谈_第三期_成片', 'Founder interview, episode 3'], 2],
  ['street.mp4', ['城市夜景空镜', 'City lights, b-roll'], 0],
  ['product.mp4', ['精华液_竖版广告', 'Serum ad, vertical'], 1],
  ['host.mp4', ['节目开场_竖版', 'Show opening, vertical'], 2],
  ['dunes.mp4', ['沙丘旅行片段', 'Dunes, travel clip'], 0],
]

const PICTURES: [FixtureName, Names, group: number][] = [
  ['portrait.jpg', ['主持人头像', 'Host portrait'], 2],
  ['product.jpg', ['新品主图', 'Product shot'], 1],
  ['citrus.jpg', ['柑橘静物', 'Citrus still life'], 1],
  ['ceramics.jpg', ['陶器与绿植', 'Ceramics and leaves'], 0],
]

const RECORDINGS: [Names, text: string][] = [
  [['片头口播', 'Opening line'], '大家好，欢迎来到本期节目。今天我们聊聊，一家小工作室是怎么做起来的。'],
  [['产品旁白_定稿', 'Product voice-over, final'], '每天两滴，清爽一整天。成分温和，早晚都可以用。'],
  [['采访同期声', 'Interview sound'], '最难的是第一年。那时候只有两个人，一张桌子，还有很多想法。'],
]

const SCRIPTS: Names[] = [
  [
    '城市的夜晚并不安静，只是换了一种声音。路灯亮起来的时候，故事才刚刚开始。',
    'The city never sleeps. It only changes its voice, and when the lights come on, the story begins.',
  ],
  [
    '限时三天，全场八折。喜欢的朋友，点击下方链接。',
    'Three days only, twenty percent off. Tap the link below.',
  ],
  ['欢迎收听今天的早间新闻。首先来看天气。', 'Good morning. Here is the news, starting with the weather.'],
]

const PROMPTS: Names[] = [
  ['雨后的森林，晨光穿过树叶', 'A forest after rain, morning light through the leaves'],
  ['海边的灯塔，黄昏', 'A lighthouse by the sea at dusk'],
]

/** Works from new to old: task type, how it ended, and which clip, script or prompt it was made from. */
const WORKS: [taskType: number, outcome: Outcome, source: number][] = [
  [1, 'running', 0],
  [17, 'awaiting', 3],
  [12, 'done', 2],
  [1, 'done', 0],
  [2, 'done', 0],
  [15, 'failed', 3],
  [13, 'done', 4],
  [21, 'done', 0],
  [10, 'done', 3],
  [26, 'done', 0],
  [12, 'done', 1],
  [20, 'done', 1],
  [17, 'expired', 0],
  [2, 'done', 1],
  [1, 'done', 4],
  [15, 'done', 3],
  [12, 'failed', 0],
  [25, 'done', 3],
  [1, 'done', 1],
  [21, 'done', 1],
  [17, 'cancelled', 3],
  [13, 'done', 2],
  [2, 'done', 2],
  [12, 'done', 4],
  [1, 'done', 2],
  [10, 'done', 0],
]

const STATUSES: Record<Outcome, [status: number, castStatus?: number]> = {
  running: [0],
  done: [1],
  failed: [2],
  awaiting: [0, 0],
  expired: [3, 2],
  cancelled: [4, 3],
}

/** Gives a new account media of every kind, works in every state, and an address to reset its password by. */
export function seedLibrary(sandbox: Sandbox, user: User, language: ServiceLanguage) {
  user.email = `${user.phone.replace('+', '')}@example.com`
  const named = ([zh, en]: Names) => (language === 'en' ? en : zh)
  const clips = addAssets(sandbox, user, named)
  const now = Date.now()
  WORKS.toReversed().forEach(([taskType, outcome, source], index) => {
    const steps = WORKS.length - 1 - index
    const createTime = now - 60_000 - steps ** 1.3 * 9 * HOUR
    const plan = planOf(
      taskType,
      clips[source],
      named((PROMPTED.includes(taskType) ? PROMPTS : SCRIPTS)[source] ?? ['', '']),
    )
    sandbox.tasks.record(user, plan, createTime, ...STATUSES[outcome])
  })
}

/** Adds pictures, recordings and clips, and gives the clips. */
function addAssets(sandbox: Sandbox, user: User, named: (names: Names) => string) {
  const { files, library } = sandbox
  const groups = [
    library.defaultGroup(user),
    library.addGroup(
      user,
      named(['春季新品', 'Spring launch']),
      named(['广告和主图', 'Ads and product shots']),
    ),
    library.addGroup(user, named(['访谈栏目', 'Interviews']), ''),
  ] as const
  library.addRole(groups[2], named(['主持人', 'Host']), 1)
  library.addRole(groups[2], named(['嘉宾', 'Guest']), 2)

  let age = 59 * 24 * HOUR
  const add = (file: StoredFile, seconds: number, group = 0) => {
    age -= 53 * HOUR
    return library.addAsset(user, file, file.name, seconds, groups[group]!.id, Date.now() - age)
  }
  const share = (fixtureName: FixtureName, name: string) => {
    const { format, data } = sandbox.fixture(fixtureName)
    return files.share(user, `${name}.${format}`, format, data!)
  }

  for (const [fixtureName, names, group] of PICTURES) add(share(fixtureName, named(names)), 0, group)
  for (const [names, text] of RECORDINGS) {
    const { bytes, seconds } = speak(text)
    add(files.add(user, `${named(names)}.wav`, 'wav', bytes), seconds)
  }
  return CLIPS.map(([clip, names, group]) => add(share(clip, named(names)), FIXTURE_SECONDS, group))
}

function planOf(taskType: number, asset: Asset | undefined, text: string): TaskPlan {
  if (taskType === SPEECH || PROMPTED.includes(taskType)) {
    return {
      taskType,
      name: taskType === SPEECH ? text.slice(0, 24) : text,
      text,
      cost: Math.ceil(text.length / 5),
      params: { timbre: '1001' },
    }
  }
  const cost = isPricedVideoTask(taskType)
    ? videoPrice({ taskType, seconds: FIXTURE_SECONDS, subtitleRemoval: false, lipSync: false }).cost
    : swapPrice(FIXTURE_SECONDS)
  const workMode = taskType === PERSON_SWAP ? 'PERSON_SWAP' : undefined
  return {
    taskType,
    name: asset?.name ?? '',
    cost,
    asset,
    params: {},
    workMode,
    waitsForRoles: taskType === WITH_ROLES,
  }
}
