import type { CastCluster, CastDetail, SavedRole } from '../../src/services/editor/cast/records.ts'
import { groupName } from '../assets/groupRoutes.ts'
import { BYTES_PER_MS, speak } from '../media/speech.ts'
import type { Role } from '../records.ts'
import { languageOf, originOf, userOf, type ServiceContext } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { canSpeak, Voices } from '../voices/Voices.ts'
import { Casts, CLONE_CREDITS, CLONE_DAYS, type Episode } from './Casts.ts'
import { SPEAKER_PITCH } from './dialogue.ts'

const CLIP_TEXT = '大家好，这一段是我在片子里说的话。'

export function describeCast(sandbox: Sandbox, context: ServiceContext, episode: Episode): CastDetail {
  const { task, group, segments, destLang } = episode
  const video = sandbox.files.find(userOf(context), task.sourceFileId ?? 0)
  const roles = sandbox.library.rolesOf(group)
  const speakers = [...new Set(segments.map(({ speaker }) => speaker))]
  return {
    castStatus: task.castStatus!,
    castRevision: episode.revision,
    projectId: group.id,
    projectName: groupName(group, languageOf(context)),
    durationMs: episode.durationMs,
    videoUrl: video && sandbox.files.address(video, originOf(context)),
    destLang,
    cloneVoiceUnitPrice: CLONE_CREDITS,
    cloneVoiceRetentionDays: CLONE_DAYS,
    segments,
    clusters: speakers.map((speaker) => ({
      speaker,
      count: segments.filter((segment) => segment.speaker === speaker).length,
      ...suggestion(sandbox, roles, speaker),
      ...clipOf(sandbox, context, speaker),
    })),
    roles: roles.map((role) => describeRole(sandbox, context, role, destLang)),
  }
}

function suggestion(sandbox: Sandbox, roles: Role[], speaker: string): Partial<CastCluster> {
  const { voiceprints } = sandbox.part(Casts)
  const role = roles.find(({ id }) => voiceprints.get(id)?.speaker === speaker)
  return { suggestedRoleId: role?.id ?? null, confidence: role ? voiceprints.get(role.id)!.confidence : 0 }
}

function clipOf({ files }: Sandbox, context: ServiceContext, speaker: string): Partial<CastCluster> {
  const clip = files.common(`${speaker}.wav`, () => speak(CLIP_TEXT, { pitch: SPEAKER_PITCH[speaker] }).bytes)
  return {
    clipUrl: files.address(clip, originOf(context)),
    clipDurationMs: Math.floor(clip.size / BYTES_PER_MS),
  }
}

function describeRole(sandbox: Sandbox, context: ServiceContext, role: Role, destLang: string): SavedRole {
  const { id, name, gender } = role
  const voices = sandbox.part(Voices)
  const voice = voices.find(userOf(context), role.timbreId)
  if (!voice) return { id, name, gender, timbreId: null }
  return {
    id,
    name,
    gender,
    timbreId: voice.id,
    timbreName: voice.name,
    timbreNameEn: voice.nameEn,
    timbreSource: voice.type,
    auditionUrl: voices.describe(context, voice).auditionUrl,
    usableForDestLang: canSpeak(voice, destLang),
  }
}
