import { uuid4 } from '@/platform/uuid4'
import type { AudioRun, ManifestV2, TranslationUnit } from '../manifest'
import type { SubtitleRow } from '../project'
import type { SynthesisBatch, SynthesisRequest } from './synthesis'

type Voice = Pick<SynthesisRequest, 'timbre' | 'language'>

const RELATION_MISSING = 'EDITOR_AUDIO_RELATION_MISSING'

const newRunId = (unitId: string) => `new:${unitId}`
const stateOf = (unit: TranslationUnit) =>
  JSON.stringify([unit.translationUnitId, unit.revision, unit.translatedText])

/** What a run of these units says. */
export const textOf = (units: TranslationUnit[]) =>
  units
    .map((unit) => unit.translatedText)
    .join(' ')
    .trim()

const findUnit = (manifest: ManifestV2, id: string) =>
  manifest.translationUnits.find((unit) => unit.translationUnitId === id)

const isVoiced = (runs: AudioRun[], unitId: string) =>
  runs.some((run) => run.orderedTranslationUnitIds.includes(unitId))

/** One request for each of the row's units that no run voices yet, then one for each of its runs. */
export function manifestRequests(manifest: ManifestV2, row: SubtitleRow, voice: Voice): SynthesisBatch {
  const unitOf = (id: string) => {
    const unit = findUnit(manifest, id)
    if (!unit) throw new Error(RELATION_MISSING)
    return unit
  }
  const request = (audioRunId: string, units: TranslationUnit[], durationMs: number): SynthesisRequest => {
    const text = textOf(units)
    if (!text) throw new Error('videoEditor.noValidSubtitlesToCompose')
    const translationTexts = Object.fromEntries(
      units.map((unit) => [unit.translationUnitId, unit.translatedText]),
    )
    const manifestRunContext = {
      operationId: uuid4(),
      ...expectation(manifest),
      audioRunId,
      translationTexts,
    }
    return { text, ...voice, durationMs, manifestRunContext }
  }

  const unitIds = [...new Set(row.translationUnitIds)]
  const runs = manifest.audioRuns.filter(
    (run) =>
      row.audioRunIds?.includes(run.runId) ||
      run.orderedTranslationUnitIds.some((id) => unitIds.includes(id)),
  )
  const newUnits = unitIds.filter((id) => !isVoiced(runs, id)).map(unitOf)
  if (runs.length === 0 && newUnits.length === 0) throw new Error(RELATION_MISSING)
  return {
    requests: [
      ...newUnits.map((unit) => ({
        ...request(newRunId(unit.translationUnitId), [unit], Math.max(1, row.eg - row.bg)),
        _approvedPendingUnit: stateOf(unit),
      })),
      ...runs.map((run) => ({
        ...request(
          run.runId,
          run.orderedTranslationUnitIds.map(unitOf),
          Math.round(run.masterDurationMs / run.uniformSpeed),
        ),
        _approvedRunHash: run.runStateHash,
        _previousAsset: run.assetS3Id,
      })),
    ],
    count: new Set(runs.flatMap((run) => run.orderedTranslationUnitIds)).size + newUnits.length,
  }
}

function expectation({ projectRevision, manifestSha256 }: ManifestV2) {
  return { expectedProjectRevision: projectRevision, expectedManifestSha256: manifestSha256 }
}

/** The request against the present plan, which earlier requests have moved on; none when it is no longer what the user saw. */
export function renewManifestRequest(
  manifest: ManifestV2,
  request: SynthesisRequest,
): SynthesisRequest | undefined {
  const context = request.manifestRunContext
  if (!context || !holdsTexts(manifest, context.translationTexts)) return undefined
  const { audioRunId, translationTexts } = context
  const isSameNewUnit = ([id, ...others]: string[]) =>
    id !== undefined &&
    others.length === 0 &&
    audioRunId === newRunId(id) &&
    stateOf(findUnit(manifest, id)!) === request._approvedPendingUnit &&
    !isVoiced(manifest.audioRuns, id)
  const approved = request._approvedPendingUnit
    ? isSameNewUnit(Object.keys(translationTexts))
    : manifest.audioRuns.some(
        (run) => run.runId === audioRunId && run.runStateHash === request._approvedRunHash,
      )
  return approved ? { ...request, manifestRunContext: { ...context, ...expectation(manifest) } } : undefined
}

/** The run that the request was for, when it has new audio since; none when the plan has other texts by now. */
export function answeredRun(manifest: ManifestV2, { manifestRunContext, _previousAsset }: SynthesisRequest) {
  if (!manifestRunContext || !holdsTexts(manifest, manifestRunContext.translationTexts)) return undefined
  const { audioRunId } = manifestRunContext
  const isAskedFor = ({ runId, orderedTranslationUnitIds }: AudioRun) =>
    runId === audioRunId || orderedTranslationUnitIds.some((id) => newRunId(id) === audioRunId)
  return manifest.audioRuns.find((run) => isAskedFor(run) && run.assetS3Id !== _previousAsset)
}

export function holdsTexts(manifest: ManifestV2, texts: Record<string, string>) {
  return Object.entries(texts).every(([id, text]) => findUnit(manifest, id)?.translatedText === text)
}
