import type { TranslationUnit } from '../../src/services/editor/manifest.ts'
import { sha256 } from './audio.ts'
import type { Run, Take } from './records.ts'

export const spokenTextOf = (units: TranslationUnit[]) =>
  units
    .map((unit) => unit.translatedText)
    .join(' ')
    .trim()

export const occupiedMs = (run: Run) => Math.max(1, Math.ceil(run.masterDurationMs / run.uniformSpeed))

/** The speed at which audio fits a time; it is never slowed down. */
export const speedToFit = (durationMs: number, roomMs: number) =>
  Math.max(1, Math.ceil((100 * durationMs) / Math.max(1, roomMs)) / 100)

/** A run of a take; each unit gets the share of the audio that it has of the text. */
export function runOf(
  runId: string,
  units: TranslationUnit[],
  take: Take,
  startMs: number,
  speed: number,
): Run {
  const letters = units.reduce((sum, unit) => sum + unit.translatedText.length, 0) || 1
  let said = 0
  const timeSoFar = () => Math.round((take.durationMs * said) / letters)
  return {
    runId,
    assetS3Id: take.fileId,
    assetSha256: take.sha256,
    orderedTranslationUnitIds: units.map((unit) => unit.translationUnitId),
    bindings: units.map(({ translationUnitId, translatedText }) => {
      const audioStartMs = timeSoFar()
      said += translatedText.length
      const bindingId = `binding-${translationUnitId}`
      return { bindingId, translationUnitId, audioStartMs, audioEndMs: timeSoFar(), alignmentConfidence: 1 }
    }),
    timelineStartMs: startMs,
    uniformSpeed: speed,
    masterDurationMs: take.durationMs,
    manualPlacement: false,
    runStateHash: sha256(`${runId} ${take.fileId}`),
    voiceConfigSnapshot: JSON.stringify({ timbreId: take.timbre }),
    spokenText: take.text,
  }
}
