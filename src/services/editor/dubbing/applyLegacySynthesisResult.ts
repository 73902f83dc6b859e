import { isId } from '@/session/valueChecks'
import {
  calculateRenderSpeedWithRange,
  calculateRequiredRenderSpeedWithRange,
} from '../audio/renderSpeedCalc'
import type { EditorProject } from '../project'
import { speaksItsText } from '../rowText'
import { LEGACY_SPEED_RANGE } from '../speedRanges'
import type { LegacyTarget, SynthesisRequest, SynthesisResult } from './synthesis'

/** Puts the new audio over its rows. The block keeps its volume, its fades and how it was placed. */
export function applyLegacySynthesisResult(
  project: EditorProject,
  { text, timbre }: SynthesisRequest,
  { key, rows, start, end, previousAsset }: LegacyTarget,
  { s3Id = 0, audioDurationMs = 0, placementResolution }: SynthesisResult,
) {
  if (!(isId(s3Id) && audioDurationMs > 0)) throw new Error('EDITOR_SYNTHESIS_INCOMPLETE')
  const requiredSpeed = calculateRequiredRenderSpeedWithRange([start, end], audioDurationMs)
  if (!placementResolution && requiredSpeed > LEGACY_SPEED_RANGE.max)
    throw new Error('EDITOR_AUDIO_SPEED_LIMIT')
  const renderSpeed = calculateRenderSpeedWithRange([start, end], audioDurationMs, LEGACY_SPEED_RANGE)

  project.tracks[key] = {
    children: [],
    volume: 1,
    // A timeline of mixed modes could never be dubbed again.
    actualPlacementMode: Object.values(project.tracks)[0]?.actualPlacementMode,
    ...project.tracks[key],
    bg: start,
    eg: end,
    destTrackS3Id: s3Id,
    segments: undefined,
    startPlayingTime: start,
    playingDuration: audioDurationMs / renderSpeed,
    ttsDuration: audioDurationMs,
    sourceStart: 0,
    sourceEnd: audioDurationMs,
    renderSpeed,
    ttsSpeed: 1,
    ttsText: text,
    placementUserEdited: false,
  }

  const relinked = (fileIds: number[] = []) => [
    ...new Set([...fileIds.filter((id) => String(id) !== String(previousAsset)), s3Id]),
  ]
  for (const index of rows) {
    const row = project.rows[index]
    if (!row) throw new Error('EDITOR_AUDIO_RELATION_MISSING')
    row.ttsText = row.targetText
    row.timbre = timbre
    row.relatedDestTrackS3Ids = relinked(row.relatedDestTrackS3Ids ?? undefined)
    if (row.relatedTrackS3Ids) row.relatedTrackS3Ids = relinked(row.relatedTrackS3Ids)
  }
  project.staleAudio = !project.rows.every(speaksItsText)
}
