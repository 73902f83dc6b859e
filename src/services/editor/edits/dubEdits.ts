import type { VoiceRecord } from '@/session/records'
import { smartOptimizedAlign } from '../audio/audioAlignment'
import {
  dubbedTogether,
  projectRelations,
  relationAudios,
  relationSubtitles,
} from '../audio/projectRelations'
import { buildAudioTargetRangeMap } from '../audio/targetRanges'
import { blockSpeed, naturalLength } from '../audioBlocks'
import type { EditorProject, SubtitleRow } from '../project'
import { isSingleVoiceTask, isSubtitleOnlyTask } from '../projectValues'
import { voiceOfRow } from '../rowText'

const SPEEDS = { min: 0.1, max: 5 }
const VOLUMES = { min: 0, max: 2 }
/** What adding up fractions may put past the video's end. */
const END_TOLERANCE_MS = 1

export type VoiceChoice = Pick<VoiceRecord, 'id'> &
  Partial<Pick<VoiceRecord, 'supportedLanguages' | 'lang' | 'name' | 'nameEn'>>

const allowed = (value: number | null | undefined, { min, max }: typeof SPEEDS) =>
  value == null || (value >= min && value <= max)

/** Sets the speed, the volume or both of some voice blocks. */
export function tuneBlocks(
  { tracks }: EditorProject,
  keys: string[],
  speed?: number | null,
  volume?: number | null,
) {
  if (!allowed(speed, SPEEDS) || !allowed(volume, VOLUMES)) throw new Error('EDITOR_RANGE_INVALID')
  const blocks = keys.flatMap((key) => tracks[key] ?? [])
  if (blocks.length === 0) throw new Error('EDITOR_AUDIO_RELATION_MISSING')
  for (const block of blocks) {
    if (volume != null) block.volume = volume
    if (speed == null || speed === blockSpeed(block)) continue
    block.renderSpeed = speed
    block.playingDuration = naturalLength(block) / speed
    block.placementUserEdited = true
  }
}

/** Gives a voice to a row and to all that are dubbed with it: on a single-voice task, to every row. */
export function assignVoice(project: EditorProject, index: number, voice: VoiceChoice) {
  const { task } = project
  const languages = voice.supportedLanguages ?? [voice.lang ?? '']
  if (!languages.includes(String(task.destLang))) throw new Error('INVALID_VOICE_LANGUAGE')
  const timbre = voice.id
  const giveVoice = (row: SubtitleRow) => {
    if (voiceOfRow(project, row) !== timbre) {
      Object.assign(row, { ttsText: '', timbreName: voice.name, timbreNameEn: voice.nameEn })
    }
    row.timbre = timbre
  }
  if (isSingleVoiceTask(task)) {
    project.rows.forEach(giveVoice)
    task.timbre = timbre
    return
  }
  dubbedWith(project, index).forEach(giveVoice)
}

function dubbedWith(project: EditorProject, index: number) {
  const { manifest, rows } = project
  const row = rows[index]
  if (!row) return []
  if (!manifest)
    return dubbedTogether(project, projectRelations(project), index).indices.map((at) => rows[at]!)
  return rows.filter(
    (other) => other === row || other.audioRunIds?.some((id) => row.audioRunIds?.includes(id)),
  )
}

/** Places every voice block over the rows that it speaks. */
export function alignVoices(project: EditorProject) {
  if (isSubtitleOnlyTask(project.task)) return
  const audios = relationAudios(project)
  const targets = buildAudioTargetRangeMap(relationSubtitles(project), audios)
  for (const { audioId, timeRange, renderSpeed } of smartOptimizedAlign(audios, targets, project.duration)
    .updates) {
    const [start, end] = timeRange
    const inVideo = start >= 0 && end <= project.duration + END_TOLERANCE_MS
    if (!inVideo || !Number.isFinite(renderSpeed) || renderSpeed <= 0) {
      throw new Error('videoEditor.alignment.noAvailableDuration')
    }
    Object.assign(project.tracks[audioId]!, {
      startPlayingTime: start,
      playingDuration: end - start,
      renderSpeed,
      placementUserEdited: false,
    })
  }
}
