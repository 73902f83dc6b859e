import { groupBy } from './groupBy'
import type { AudioRun, ManifestV2, RunPlacement, TextRef } from './manifest'
import type { AudioBlock, AudioBlocks, SubtitleRow, TextPart } from './project'
import { partsText } from './textParts'

/** When a row is spoken, in whole ms of the timeline. */
export interface SpeechRange {
  bgMs: number
  egMs: number
  alignmentConfidence: number
}

const SPEED_TOLERANCE = 0.000001

function cueFinder(manifest: ManifestV2) {
  const cues = new Map(manifest.subtitleCues.map((cue) => [cue.cueId, cue]))
  return (row: SubtitleRow) => cues.get(row.cueId ?? row.segmentId ?? '')
}

/** The rows with the texts that the plan holds for them. */
export function hydrateManifestTextParts(manifest: ManifestV2, rows: SubtitleRow[]): SubtitleRow[] {
  const cueOf = cueFinder(manifest)
  const sources = new Map(manifest.sourceUnits.map((unit) => [unit.sourceUnitId, unit.sourceText]))
  const translations = new Map(
    manifest.translationUnits.map((unit) => [unit.translationUnitId, unit.translatedText]),
  )
  return rows.map((row) => {
    const cue = cueOf(row)
    if (!cue) return row
    const originalParts = cue.sourceRefs.map((ref) => partOf(ref, sources))
    const targetParts = cue.translationRefs.map((ref) => partOf(ref, translations))
    return {
      ...row,
      originalParts,
      targetParts,
      originalText: partsText(originalParts),
      targetText: partsText(targetParts),
    }
  })
}

function partOf({ entityId: id, charStart, charEnd }: TextRef, texts: Map<string, string>): TextPart {
  const text = texts.get(id)
  if (text === undefined) throw new Error('Manifest text reference is missing')
  const start = charStart ?? 0
  const end = charEnd ?? text.length
  return { id, start, end, text: text.slice(start, end) }
}

/** The rows at the times of their voices, unless the user set the times. */
export function alignUneditedManifestSubtitleRanges(
  manifest: ManifestV2,
  rows: SubtitleRow[],
): SubtitleRow[] {
  const cueOf = cueFinder(manifest)
  const bindings = manifest.audioRuns.flatMap((run) => run.bindings)
  const runsByBinding = groupBy(manifest.audioRuns, (run) => run.bindings.map((one) => one.bindingId))
  const bindingIdsOf = (row: SubtitleRow) => {
    if (row.audioBindingIds?.length) return row.audioBindingIds
    const unitIds = cueOf(row)?.translationRefs.map((ref) => ref.entityId) ?? []
    return bindings.filter((one) => unitIds.includes(one.translationUnitId)).map((one) => one.bindingId)
  }
  return rows.map((row) => {
    if (cueOf(row)?.timingUserEdited) return { ...row, timingUserEdited: true }
    const bindingIds = bindingIdsOf(row)
    const audioRuns = [...new Set(bindingIds.flatMap((id) => runsByBinding.get(id) ?? []))]
    const range = resolveManifestSpeechRange({ audioRuns }, bindingIds)
    return range ? { ...row, bg: range.bgMs, eg: range.egMs, timingUserEdited: false } : row
  })
}

/** None unless every binding is found. */
export function resolveManifestSpeechRange(
  manifest: Pick<ManifestV2, 'audioRuns'>,
  bindingIds: string[],
): SpeechRange | undefined {
  const wanted = new Set(bindingIds)
  const spoken: SpeechRange[] = []
  for (const { bindings, timelineStartMs, uniformSpeed, masterDurationMs } of manifest.audioRuns) {
    const found = bindings.filter((binding) => wanted.has(binding.bindingId))
    const whole =
      found.some((binding) => binding.audioStartMs <= 1) &&
      found.some((binding) => binding.audioEndMs >= masterDurationMs - 1)
    for (const binding of found) {
      spoken.push({
        bgMs: timelineStartMs + binding.audioStartMs / uniformSpeed,
        egMs: timelineStartMs + binding.audioEndMs / uniformSpeed,
        alignmentConfidence: whole ? 1 : binding.alignmentConfidence,
      })
    }
  }
  if (wanted.size === 0 || spoken.length !== wanted.size) return undefined
  return {
    bgMs: Math.round(Math.min(...spoken.map((one) => one.bgMs))),
    egMs: Math.round(Math.max(...spoken.map((one) => one.egMs))),
    alignmentConfidence: Math.min(...spoken.map((one) => one.alignmentConfidence)),
  }
}

/** One voice block for each run of the plan. */
export function projectManifestRunsToTrackInfos(manifest: ManifestV2): AudioBlocks {
  const placements = placementsByRun(manifest)
  const cuesByUnit = groupBy(manifest.subtitleCues, (cue) => cue.translationRefs.map((ref) => ref.entityId))
  const translations = new Map(manifest.translationUnits.map((unit) => [unit.translationUnitId, unit]))
  const sources = new Map(manifest.sourceUnits.map((unit) => [unit.sourceUnitId, unit]))

  const blockOf = (run: AudioRun): AudioBlock => {
    const unitIds = run.orderedTranslationUnitIds
    const units = unitIds.map((id) => translations.get(id) ?? refuse(run, 'has a missing TranslationUnit'))
    const anchors = units.flatMap((unit) => unit.sourceUnitIds).flatMap((id) => sources.get(id) ?? [])
    if (anchors.length === 0) refuse(run, 'has no source anchor')
    const bg = Math.min(...anchors.map((unit) => unit.sourceBgMs))
    const eg = Math.max(...anchors.map((unit) => unit.sourceEgMs))
    const playingDuration = occupiedMs(run, placements.get(run.runId))
    if (run.bindings.length === 0) refuse(run, 'has no binding')
    return {
      bg,
      eg,
      children: [],
      destTrackS3Id: run.assetS3Id,
      ttsSpeed: 1,
      renderSpeed: run.uniformSpeed,
      ttsDuration: run.masterDurationMs,
      ttsText: units
        .map((unit) => unit.translatedText.trim())
        .filter(Boolean)
        .join(' '),
      volume: 1,
      startPlayingTime: run.timelineStartMs,
      playingDuration,
      sourceStart: 0,
      sourceEnd: run.masterDurationMs,
      sourceBg: bg,
      sourceEg: eg,
      actualPlacementMode: manifest.placementPolicy === 'v2_sparse' ? 'v2_sparse' : 'phase1_5',
      placementPolicyVersion: manifest.placementPolicyVersion,
      placementUserEdited: Boolean(run.manualPlacement),
      audioRunId: run.runId,
      bindingIds: run.bindings.map((binding) => binding.bindingId),
      assetSha256: run.assetSha256,
      translationUnitIds: [...unitIds],
      relatedSegmentIds: [
        ...new Set(unitIds.flatMap((id) => cuesByUnit.get(id) ?? []).map((cue) => cue.cueId)),
      ],
    }
  }
  return Object.fromEntries(manifest.audioRuns.map((run) => [`run:${run.runId}`, blockOf(run)]))
}

function placementsByRun({ fitRecord }: ManifestV2) {
  const outcome = fitRecord?.lifecycle === 'FINALIZED' && fitRecord.placementOutcomeJson
  const placements: RunPlacement[] = (outcome && JSON.parse(outcome).placements) || []
  return new Map(placements.map((placement) => [placement.itemId.replace(/^audio-run:/, ''), placement]))
}

function occupiedMs(run: AudioRun, placement: RunPlacement | undefined) {
  if (!placement) return Math.max(1, Math.ceil(run.masterDurationMs / run.uniformSpeed))
  const agrees =
    placement.startMs === run.timelineStartMs &&
    Math.abs(placement.speed - run.uniformSpeed) <= SPEED_TOLERANCE &&
    Number.isSafeInteger(placement.occupiedMs) &&
    placement.occupiedMs > 0
  return agrees ? placement.occupiedMs : refuse(run, 'has divergent rendered timing')
}

function refuse(run: AudioRun, fault: string): never {
  throw new Error(`ManifestV2 AudioRun ${run.runId} ${fault}`)
}
