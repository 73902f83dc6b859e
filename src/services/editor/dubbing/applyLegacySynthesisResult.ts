import { isId } from '@/session/valueChecks'
import { calculateRenderSpeedWithRange } from '../audio/renderSpeedCalc'
import type { EditorProject } from '../project'
import { LEGACY_SPEED_RANGE } from '../speedRanges'
import type { SynthesisResult } from './dubbingOrder'
import type { SynthesisRequest } from './synthesis'

/** Puts the new audio over its rows. The block keeps its volume, its fades and how it was placed. */
export function applyLegacySynthesisResult(
  project: EditorProject,
  { text, timbre, _legacy }: SynthesisRequest,
  { s3Id = 0, audioDurationMs = 0 }: SynthesisResult,
) {
  const { key, replaced, rows, start, end } = _legacy!
  if (!(isId(s3Id) && audioDurationMs > 0)) throw new Error('EDITOR_SYNTHESIS_INCOMPLETE')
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

  for (const other of replaced) delete project.tracks[other]
  for (const index of rows) {
    const row = project.rows[index]!
    row.ttsText = row.targetText
    row.timbre = timbre
    row.relatedDestTrackS3Ids = [s3Id]
    if (row.relatedTrackS3Ids?.length) row.relatedTrackS3Ids = [s3Id]
  }
}
