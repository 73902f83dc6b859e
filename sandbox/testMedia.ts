import type { AssetKind } from '../src/session/records.ts'
import { HOUR } from './clock.ts'
import { kindOfFormat } from './Files.ts'
import { FIXTURE_SECONDS, type FixtureName } from './fixtures.ts'
import { speak } from './media/speech.ts'
import type { User } from './records.ts'
import type { Sandbox } from './Sandbox.ts'

const ENDINGS = ['mp4', 'mp4', 'jpg', 'wav']
const VIDEO_TASKS = [1, 12, 13, 10]
const CHOICES: Record<AssetKind, FixtureName[]> = {
  video: ['interview.mp4', 'street.mp4', 'product.mp4', 'host.mp4', 'dunes.mp4'],
  image: ['portrait.jpg', 'product.jpg', 'citrus.jpg', 'ceramics.jpg'],
  audio: [],
}

export interface NewAsset {
  /** Its ending tells the kind: mp4, jpg or wav. */
  name?: string
  seconds?: number
  groupId?: number
}

/** One asset with a real file behind it. */
export function addTestAsset(
  sandbox: Sandbox,
  user: User,
  { name = 'clip.mp4', seconds = FIXTURE_SECONDS, groupId }: NewAsset,
) {
  const { files, library } = sandbox
  const kind = kindOfFormat(name.split('.').at(-1) ?? '') ?? 'video'
  const choices = CHOICES[kind]
  const chosen = choices[library.assetsOf(user).length % choices.length]
  const source = chosen
    ? sandbox.fixture(chosen)
    : files.common('recording.wav', () => speak('这是一段用来测试的录音，大约六秒钟长。').bytes)
  const file = files.share(user, name, source.format, source.data!)
  return library.addAsset(user, file, name, kind === 'image' ? 0 : seconds, groupId)
}

/** Long lists to scroll: assets of every kind, and works of which every tenth failed. */
export function fillLibrary(sandbox: Sandbox, user: User, counts: { assets?: number; works?: number }) {
  const { assets = 0, works = 0 } = counts
  for (let index = 1; index <= assets; index++) {
    addTestAsset(sandbox, user, { name: `素材 ${index}.${ENDINGS[index % ENDINGS.length]}` })
  }
  const existing = sandbox.library.assetsOf(user).filter((asset) => asset.kind === 'video')
  const videos = existing.length ? existing : [addTestAsset(sandbox, user, {})]
  for (let index = 0; index < works; index++) {
    const asset = videos[index % videos.length]!
    const taskType = VIDEO_TASKS[index % VIDEO_TASKS.length]!
    const plan = { taskType, name: asset.name, asset, cost: 0, params: {} }
    sandbox.tasks.record(user, plan, Date.now() - index * HOUR, index % 10 === 9 ? 2 : 1)
  }
}
