import type { ManifestV2, TextRef } from './manifest'
import type { AudioBlocks, SubtitleRow } from './project'

interface SavedProjection {
  manifest: ManifestV2
  taskId: number
  subtitles: SubtitleRow[]
  tracks: AudioBlocks
}

const SCHEMA_VERSIONS = [2, 3, 4]
const FIRST_SCHEMA_WITH_FIT = 3

/** Refuses saved rows and blocks that disagree with their plan. Nothing is repaired: a guess could cost credits. */
export function assertManifestCompatibilityProjection({
  manifest,
  taskId,
  subtitles,
  tracks,
}: SavedProjection) {
  check(
    SCHEMA_VERSIONS.includes(manifest.schemaVersion) &&
      manifest.taskId === taskId &&
      /^[\da-f]{64}$/.test(manifest.manifestSha256),
    'identity is invalid',
  )
  if (manifest.schemaVersion >= FIRST_SCHEMA_WITH_FIT) checkFit(manifest.fitRecord)
  checkRows(manifest, subtitles)
  checkBlocks(manifest, tracks)
}

function checkFit(fit: ManifestV2['fitRecord']) {
  check(fit, 'fit state is missing')
  const { lifecycle, decisionStatus, placementOutcomeJson, actionPayloadJson } = fit
  const solved = decisionStatus === 'SOLVED'
  switch (lifecycle) {
    case 'FINALIZED':
      return check(solved && placementOutcomeJson, 'finalized fit is incomplete')
    case 'DIRTY':
      return check(!decisionStatus && !placementOutcomeJson, 'dirty fit claims a decision')
    case 'ACTION_PENDING':
      return check(decisionStatus && !solved && actionPayloadJson, 'pending fit is incomplete')
    default:
      check(false, 'fit lifecycle is invalid')
  }
}

function checkRows(manifest: ManifestV2, rows: SubtitleRow[]) {
  const cues = new Map(manifest.subtitleCues.map((cue) => [cue.cueId, cue]))
  const named = new Set<string>()
  for (const row of rows) {
    const cue = row.cueId ? cues.get(row.cueId) : undefined
    check(cue && !named.has(cue.cueId), 'subtitle projection is incomplete')
    named.add(cue.cueId)
    check(
      sameSet(row.sourceUnitIds, unitIdsOf(cue.sourceRefs)) &&
        sameSet(row.translationUnitIds, unitIdsOf(cue.translationRefs)),
      'subtitle relation does not match its cue',
    )
  }
  check(named.size === manifest.subtitleCues.length, 'cue is missing from compatibility projection')
}

function checkBlocks(manifest: ManifestV2, tracks: AudioBlocks) {
  const runs = new Map(manifest.audioRuns.map((run) => [run.runId, run]))
  const named = new Set<string>()
  for (const block of Object.values(tracks)) {
    const run = block.audioRunId ? runs.get(block.audioRunId) : undefined
    check(run && block.bindingIds?.length, 'audio projection is missing stable IDs')
    check(
      run.assetS3Id === block.destTrackS3Id && run.assetSha256 === block.assetSha256,
      'audio asset identity does not match its run',
    )
    for (const id of block.bindingIds) {
      const belongs = run.bindings.some((binding) => binding.bindingId === id)
      check(belongs && !named.has(id), 'binding projection is missing or duplicated')
      named.add(id)
    }
  }
  const bindingIds = manifest.audioRuns.flatMap((run) => run.bindings.map((binding) => binding.bindingId))
  check(sameSet([...named], bindingIds), 'binding is missing from compatibility projection')
}

function check(holds: unknown, fault: string): asserts holds {
  if (!holds) throw new Error(`ManifestV2 ${fault}`)
}

const unitIdsOf = (refs: TextRef[]) => refs.map((ref) => ref.entityId)

function sameSet(first: string[] | null | undefined, second: string[]) {
  const ids = new Set(first)
  return ids.size === new Set(second).size && second.every((id) => ids.has(id))
}
