import { HOUR } from '../clock.ts'
import { FIXTURE_SECONDS, type FixtureName } from '../fixtures.ts'
import { speak } from '../media/speech.ts'
import type { StoredFile } from '../records.ts'
import type { Names, Seed } from '../Seed.ts'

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
  [
    ['采访同期声', 'Interview sound'],
    '最难的是第一年。那时候只有两个人，一张桌子，还有很多想法。白天见客户，晚上剪片子，常常一抬头天就亮了。现在回头看，那反而是最快乐的一段日子。',
  ],
]

/** Pictures, recordings and clips, in three groups. */
export function seedAssets(seed: Seed) {
  const { sandbox, user, named } = seed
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
  seed.clips = CLIPS.map(([clip, names, group]) => add(share(clip, named(names)), FIXTURE_SECONDS, group))
}
