import type { AudioBlock, SubtitleRow } from '../../src/services/editor/project.ts'
import { everyField } from '../everyField.ts'
import { solvedFit } from './planTexts.ts'
import type { Manifest, Plan, Take } from './records.ts'
import { runOf, speedToFit } from './runs.ts'
import type { ScriptLine } from './script.ts'

export interface DubbedLine extends ScriptLine {
  translation: string
  take: Take
}

const speedOf = ({ bg, eg, take }: DubbedLine) => speedToFit(take.durationMs, eg - bg)

/** Speakers are numbered as their voices first appear. */
function rowsOf(lines: DubbedLine[]): SubtitleRow[] {
  const voices = [...new Set(lines.map((line) => line.timbreId))]
  return lines.map(({ bg, eg, text, translation, timbreId }) => ({
    bg,
    eg,
    originalText: text,
    targetText: translation,
    ttsText: translation,
    role: voices.indexOf(timbreId) + 1,
    timbre: timbreId,
  }))
}

/** Each line is a source unit, a translation unit, a cue and a run. */
export function firstPlan(taskId: number, lines: DubbedLine[]): Plan {
  const rows = rowsOf(lines)
  const manifest: Manifest = {
    schemaVersion: 4,
    taskId,
    projectRevision: 0,
    manifestSha256: '',
    placementPolicy: 'v2_sparse',
    placementPolicyVersion: '1',
    sourceUnits: [],
    translationUnits: [],
    subtitleCues: [],
    audioRuns: [],
  }
  for (const [index, line] of lines.entries()) {
    const [sourceUnitId, translationUnitId, cueId] = [
      `source-${index}`,
      `translation-${index}`,
      `cue-${index}`,
    ]
    const unit = {
      translationUnitId,
      translatedText: line.translation,
      sourceUnitIds: [sourceUnitId],
      revision: 1,
    }
    manifest.sourceUnits.push({
      sourceUnitId,
      sourceText: line.text,
      sourceBgMs: line.bg,
      sourceEgMs: line.eg,
    })
    manifest.translationUnits.push(unit)
    manifest.subtitleCues.push({
      cueId,
      sourceRefs: [{ entityId: sourceUnitId }],
      translationRefs: [{ entityId: translationUnitId }],
    })
    manifest.audioRuns.push(runOf(`run-${index}`, [unit], line.take, line.bg, speedOf(line)))
    Object.assign(rows[index]!, {
      cueId,
      sourceUnitIds: [sourceUnitId],
      translationUnitIds: [translationUnitId],
    })
  }
  manifest.fitRecord = solvedFit(manifest.audioRuns)
  return { manifest, rows, tracks: {} }
}

/** Rows and blocks without a plan: only the file ids tie them together. */
export function legacyDub(lines: DubbedLine[]) {
  const rows = rowsOf(lines).map((row, index) => ({
    ...row,
    relatedDestTrackS3Ids: [lines[index]!.take.fileId],
  }))
  const blocks = lines.map((line) => [`voice-${line.take.fileId}`, legacyBlock(line)])
  return {
    subtitleInfo: JSON.stringify(rows, everyField),
    destTrackInfo: JSON.stringify(Object.fromEntries(blocks), everyField),
  }
}

function legacyBlock(line: DubbedLine): AudioBlock {
  const { bg, eg, take } = line
  return {
    bg,
    eg,
    destTrackS3Id: take.fileId,
    ttsDuration: take.durationMs,
    ttsText: take.text,
    renderSpeed: speedOf(line),
    volume: 1,
    children: [],
  }
}
