import type { AudioRun, ManifestV2 } from '../manifest'
import type { EditorProject, SubtitleRow } from '../project'
import { taskWideVoice } from '../projectValues'
import { voiceOfRow } from '../rowText'
import type { SynthesisRequest } from './synthesis'

const newRunId = (unitId: string) => `new:${unitId}`

/** One request for each of the row's units that no run voices yet, then one for each of its runs. */
export function manifestRequests(project: EditorProject, manifest: ManifestV2, row: SubtitleRow) {
  const unitsOf = (ids: string[]) =>
    ids.flatMap((id) => manifest.translationUnits.find((unit) => unit.translationUnitId === id) ?? [])
  const request = (audioRunId: string, unitIds: string[], durationMs: number): SynthesisRequest => {
    const units = unitsOf(unitIds)
    const texts = units.map((unit) => unit.translatedText)
    return {
      text: texts.join(' ').trim(),
      timbre: taskWideVoice(project.task) || voiceOfRow(project, row),
      language: project.task.destLang ?? '',
      durationMs,
      manifestRunContext: {
        operationId: '',
        expectedProjectRevision: manifest.projectRevision,
        expectedManifestSha256: manifest.manifestSha256,
        audioRunId,
        translationTexts: Object.fromEntries(units.map((unit, at) => [unit.translationUnitId, texts[at]!])),
      },
    }
  }

  const unitIds = [...new Set(row.translationUnitIds)]
  const runs = manifest.audioRuns.filter(
    ({ runId, orderedTranslationUnitIds: spoken }) =>
      row.audioRunIds?.includes(runId) || spoken.some((id) => unitIds.includes(id)),
  )
  const voiced = new Set(runs.flatMap((run) => run.orderedTranslationUnitIds))
  const newUnits = unitsOf(unitIds.filter((id) => !voiced.has(id)))
  return {
    requests: [
      ...newUnits.map(({ translationUnitId: id, revision, translatedText }) => ({
        ...request(newRunId(id), [id], Math.max(1, row.eg - row.bg)),
        _approvedPendingUnit: JSON.stringify([id, revision, translatedText]),
      })),
      ...runs.map((run) => ({
        ...request(
          run.runId,
          run.orderedTranslationUnitIds,
          Math.round(run.masterDurationMs / run.uniformSpeed),
        ),
        _approvedRunHash: run.runStateHash,
        _previousAsset: run.assetS3Id,
      })),
    ],
    count: voiced.size + newUnits.length,
  }
}

/** The run that the request was for, when it has new audio since; none when the plan has other texts by now. */
export function answeredRun(
  { audioRuns, translationUnits }: ManifestV2,
  { manifestRunContext, _previousAsset }: SynthesisRequest,
) {
  const { audioRunId, translationTexts = {} } = manifestRunContext ?? {}
  const holdsText = ([id, text]: [string, string]) =>
    translationUnits.some((unit) => unit.translationUnitId === id && unit.translatedText === text)
  if (!Object.entries(translationTexts).every(holdsText)) return undefined
  const isAskedFor = ({ runId, orderedTranslationUnitIds }: AudioRun) =>
    runId === audioRunId || orderedTranslationUnitIds.some((id) => newRunId(id) === audioRunId)
  return audioRuns.find((run) => isAskedFor(run) && run.assetS3Id !== _previousAsset)
}
