import type { FitRecord } from '../../src/services/editor/manifest.ts'
import type { AudioBlock, SubtitleRow } from '../../src/services/editor/project.ts'
import { everyField } from '../everyField.ts'
import { sha256 } from './audio.ts'
import type { Plan, PlanTexts, Run } from './records.ts'
import { occupiedMs } from './runs.ts'

export function readPlan({ editorManifestV2, subtitleInfo, destTrackInfo }: PlanTexts): Plan {
  return {
    manifest: JSON.parse(editorManifestV2),
    rows: JSON.parse(subtitleInfo),
    tracks: JSON.parse(destTrackInfo),
  }
}

/** A plan under a revision number, with its rows and blocks made to agree with it. */
export function writePlan({ manifest, rows, tracks }: Plan, projectRevision: number): PlanTexts {
  const content = { ...manifest, projectRevision, manifestSha256: '' }
  const mixes = new Map(Object.values(tracks).map((block) => [block.audioRunId, block]))
  const blocks = manifest.audioRuns.map((run) => [`run:${run.runId}`, blockOf(run, mixes.get(run.runId))])
  return {
    editorManifestV2: JSON.stringify(
      { ...content, manifestSha256: sha256(JSON.stringify(content)) },
      everyField,
    ),
    subtitleInfo: JSON.stringify(linkedRows(rows, manifest.audioRuns), everyField),
    destTrackInfo: JSON.stringify(Object.fromEntries(blocks), everyField),
  }
}

const NO_LINKS = { audioRunIds: undefined, audioBindingIds: undefined }

function linkedRows(rows: SubtitleRow[], runs: Run[]) {
  const links = new Map(
    runs.flatMap(({ runId, bindings }) =>
      bindings.map(({ translationUnitId, bindingId }) => [translationUnitId, { runId, bindingId }] as const),
    ),
  )
  return rows.map((row) => {
    const found = (row.translationUnitIds ?? []).flatMap((id) => links.get(id) ?? [])
    const audioRunIds = [...new Set(found.map((link) => link.runId))]
    const audioBindingIds = found.map((link) => link.bindingId)
    return { ...row, ...(found.length ? { audioRunIds, audioBindingIds } : NO_LINKS) }
  })
}

function blockOf(run: Run, mix: AudioBlock | undefined): AudioBlock {
  return {
    bg: run.timelineStartMs,
    eg: run.timelineStartMs + occupiedMs(run),
    destTrackS3Id: run.assetS3Id,
    assetSha256: run.assetSha256,
    audioRunId: run.runId,
    bindingIds: run.bindings.map((binding) => binding.bindingId),
    startPlayingTime: run.timelineStartMs,
    playingDuration: occupiedMs(run),
    ttsDuration: run.masterDurationMs,
    renderSpeed: run.uniformSpeed,
    volume: mix?.volume ?? 1,
    fadeInDuration: mix?.fadeInDuration,
    fadeOutDuration: mix?.fadeOutDuration,
  }
}

/** Every run has its place, which is where it stands. */
export function solvedFit(runs: Run[]): FitRecord {
  const placements = runs.map((run) => ({
    itemId: `audio-run:${run.runId}`,
    startMs: run.timelineStartMs,
    speed: run.uniformSpeed,
    occupiedMs: occupiedMs(run),
  }))
  return {
    lifecycle: 'FINALIZED',
    decisionStatus: 'SOLVED',
    placementOutcomeJson: JSON.stringify({ placements }),
  }
}

export function pendingFit(runId: string): FitRecord {
  return {
    lifecycle: 'ACTION_PENDING',
    decisionStatus: 'NO_ROOM',
    actionPayloadJson: JSON.stringify({ runId }),
  }
}
