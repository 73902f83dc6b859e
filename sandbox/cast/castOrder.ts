import type { CastQuote, CastSegment } from '../../src/services/editor/cast/records.ts'
import { Input } from '../Input.ts'
import type { Role, User } from '../records.ts'
import { Refusal, type Reason } from '../refusals.ts'
import type { Sandbox } from '../Sandbox.ts'
import { AWAITING_ROLES } from '../Tasks.ts'
import { canSpeak, Voices } from '../voices/Voices.ts'
import { Casts, CLONE_CREDITS, type Episode } from './Casts.ts'
import { SPEAKER_PITCH } from './dialogue.ts'

const SCANNED_AGAIN: Reason = [
  18001,
  '识别结果已更新，请重新打开后再标注',
  'The scan has changed. Open the work again.',
]
const NO_ROLE: Reason = [18002, '第 {number} 句还没有归属角色', 'Sentence {number} has no role.']
const WRONG_VOICE: Reason = [
  18003,
  '「{name}」的音色不可用或不支持目标语言，请换一个',
  'The voice of “{name}” is unavailable or can’t speak the target language. Choose another.',
]
const WRONG_SAMPLES: Reason = [
  18004,
  '「{name}」的克隆样本需要 5 到 30 秒',
  'The clone samples of “{name}” must last 5 to 30 seconds.',
]
const SURE = 0.9

type Line = CastSegment & { roleKey: string }

interface OrderedRole {
  name: string
  gender: number | null
  /** None for a role that the project doesn't have yet. */
  saved?: Role
  /** None for a voice that is to be cloned. */
  timbreId?: string
  lines: Line[]
}

/** The roles that the user asks for, checked against the episode, with their price. */
export function castOrder(sandbox: Sandbox, user: User, episode: Episode, body: Input) {
  if (episode.task.castStatus !== AWAITING_ROLES) throw new Refusal('rolesNotOpen')
  const lines = linesOf(episode, body)
  const roles = listOf(body, 'roles').map((role) => orderedRole(sandbox, user, episode, role, lines))
  const cast = new Set(roles.flatMap((role) => role.lines))
  const silent = lines.find((line) => !cast.has(line))
  if (silent) throw new Refusal(NO_ROLE, { number: silent.index + 1 })

  const newCloneCount = roles.filter(({ timbreId }) => !timbreId).length
  const baseCharge = episode.task.plan.cost
  const cloneVoiceCharge = newCloneCount * CLONE_CREDITS
  const totalCharge = baseCharge + cloneVoiceCharge
  const quote: CastQuote = {
    baseCharge,
    newCloneCount,
    cloneVoiceUnitPrice: CLONE_CREDITS,
    cloneVoiceCharge,
    totalCharge,
  }
  return { roles, quote }
}

/** Saves the roles and their new clones in the project, and gives the task its lines with their voices. */
export function keepCast(sandbox: Sandbox, user: User, { task, group }: Episode, roles: OrderedRole[]) {
  const voices = sandbox.part(Voices)
  const { voiceprints } = sandbox.part(Casts)
  const lines = roles.flatMap(({ name, gender, saved, timbreId, lines: own }) => {
    const speaker = own[0]!.speaker
    const clone = () => voices.add(user, { name, gender, pitch: SPEAKER_PITCH[speaker], groupId: group.id })
    const voice = timbreId ? voices.get(user, timbreId) : clone()
    const role = saved ?? sandbox.library.addRole(group, name, gender)
    Object.assign(role, { timbreId: voice.id, timbreName: voice.name, timbreNameEn: voice.nameEn })
    // The role that the speaker had before no longer sounds like them.
    for (const { id } of sandbox.library.rolesOf(group)) {
      if (voiceprints.get(id)?.speaker === speaker) voiceprints.delete(id)
    }
    voiceprints.set(role.id, { speaker, confidence: SURE })
    return own.map(({ bg, eg, text }) => ({ bg, eg, text, timbreId: voice.id }))
  })
  task.castLines = lines.toSorted((a, b) => a.bg - b.bg)
}

function linesOf({ segments, revision }: Episode, body: Input): Line[] {
  const fingerprint = {
    segmentCount: segments.length,
    firstBg: segments[0]?.bg,
    lastEg: segments.at(-1)?.eg,
    revision,
  }
  const given = body.record('fingerprint').fields
  if (Object.entries(fingerprint).some(([field, value]) => given[field] !== value))
    throw new Refusal(SCANNED_AGAIN)
  const sent = new Map(listOf(body, 'segments').map((segment) => [segment.whole('index'), segment]))
  return segments.map((segment) => {
    const line = sent.get(segment.index)
    return {
      ...segment,
      roleKey: line?.optionalText('roleKey') ?? '',
      text: line?.optionalText('text', { min: 0, max: 5000 }) ?? '',
    }
  })
}

function orderedRole(sandbox: Sandbox, user: User, episode: Episode, role: Input, all: Line[]): OrderedRole {
  const name = role.text('name').trim()
  const key = role.text('key')
  const lines = all.filter(({ roleKey }) => roleKey === key)
  if (!lines.length) return role.refuse('roles')
  const saved = role.has('id') ? sandbox.library.role(user, role.id('id')) : undefined
  if (saved && saved.groupId !== episode.group.id) return role.refuse('id')
  const ordered = { name, gender: role.optionalWhole('gender', { min: 1, max: 2 }) ?? null, saved, lines }

  if (role.text('voiceMode', { pattern: /^(SYSTEM|EXISTING|CLONE_THIS)$/ }) !== 'CLONE_THIS') {
    const voice = sandbox.part(Voices).find(user, role.fields.timbreId)
    if (!canSpeak(voice, episode.destLang)) throw new Refusal(WRONG_VOICE, { name })
    return { ...ordered, timbreId: voice.id }
  }
  const indices = role.fields.cloneSampleIndices
  const samples = lines.filter(({ index }) => Array.isArray(indices) && indices.includes(index))
  const ms = samples.reduce((sum, { bg, eg }) => sum + eg - bg, 0)
  if (ms < 5000 || ms > 30_000) throw new Refusal(WRONG_SAMPLES, { name })
  return ordered
}

function listOf(body: Input, name: string) {
  const list = body.fields[name]
  return Array.isArray(list) ? list.map((item) => new Input(item)) : body.refuse(name)
}
