import type { TextRef } from '../../src/services/editor/manifest.ts'
import type { AudioBlocks, SubtitleRow } from '../../src/services/editor/project.ts'
import { solvedFit } from './planTexts.ts'
import type { Manifest, Plan, Run } from './records.ts'
import { rewriteUnits } from './rewriteUnits.ts'

const unitIdsOf = (refs: TextRef[]) => [...new Set(refs.map((ref) => ref.entityId))]

/** The plan rebuilt from saved rows and blocks. The editor reads its texts and times from the plan, not from the rows. */
export function savedPlan(
  old: Manifest,
  savedRows: SubtitleRow[],
  tracks: AudioBlocks,
  nextId: () => number,
): Plan {
  const sources = new Map(old.sourceUnits.map((unit) => [unit.sourceUnitId, unit]))
  const translations = new Map(old.translationUnits.map((unit) => [unit.translationUnitId, unit]))
  const original = rewriteUnits(savedRows, 'original', () => `source-${nextId()}`)
  const target = rewriteUnits(savedRows, 'target', () => `translation-${nextId()}`)

  const rows = savedRows.map(({ originalParts, targetParts, ...row }, index) => ({
    ...row,
    cueId: row.cueId ?? `cue-${nextId()}`,
    sourceUnitIds: unitIdsOf(original.refs[index]!),
    translationUnitIds: unitIdsOf(target.refs[index]!),
  }))
  for (const { bg, eg, sourceUnitIds, translationUnitIds } of rows) {
    for (const id of sourceUnitIds) {
      const unit = sources.get(id) ?? { sourceUnitId: id, sourceBgMs: bg, sourceEgMs: eg }
      sources.set(id, { ...unit, sourceText: original.texts.get(id)! })
    }
    for (const id of translationUnitIds) {
      const translatedText = target.texts.get(id)!
      const unit = translations.get(id) ?? {
        translationUnitId: id,
        translatedText,
        sourceUnitIds,
        revision: 1,
      }
      const revision = (unit.revision ?? 1) + Number(unit.translatedText !== translatedText)
      translations.set(id, { ...unit, translatedText, revision })
    }
  }

  const absorbed = new Set(
    savedRows.flatMap((row) => row.targetParts ?? []).flatMap(({ id }) => (target.texts.has(id) ? [] : id)),
  )
  const audioRuns = placedRuns(old.audioRuns, tracks).filter(
    (run) => !run.orderedTranslationUnitIds.every((id) => absorbed.has(id)),
  )
  const manifest: Manifest = {
    ...old,
    fitRecord: solvedFit(audioRuns),
    sourceUnits: [...sources.values()],
    translationUnits: [...translations.values()],
    subtitleCues: rows.map(({ cueId, timingUserEdited }, index) => ({
      cueId,
      sourceRefs: original.refs[index]!,
      translationRefs: target.refs[index]!,
      timingUserEdited: timingUserEdited === true,
    })),
    audioRuns,
  }
  return { manifest, rows, tracks }
}

/** The runs whose blocks are still there, where those stand. */
function placedRuns(runs: Run[], tracks: AudioBlocks): Run[] {
  const blocks = new Map(Object.values(tracks).map((block) => [block.audioRunId, block]))
  return runs.flatMap((run) => {
    const block = blocks.get(run.runId)
    if (!block) return []
    return {
      ...run,
      timelineStartMs: block.startPlayingTime ?? run.timelineStartMs,
      uniformSpeed: block.renderSpeed ?? run.uniformSpeed,
      manualPlacement: block.placementUserEdited === true,
    }
  })
}
