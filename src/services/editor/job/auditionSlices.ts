import type { CompositionAudio } from '@/platform/compositionJob'
import type { AudioBinding } from '../manifest'
import type { AudioBlock, EditorProject, SubtitleRow, TimeRange } from '../project'

/** Of a block's item, only the stretches that voice one row. */
export function auditionSlices(
  project: EditorProject,
  rowIndex: number,
  block: AudioBlock,
  item: CompositionAudio,
): CompositionAudio[] {
  const row = project.rows[rowIndex]
  if (!row) throw new Error('EDITOR_AUDIO_RELATION_MISSING')
  const { sourceStartMs, sourceEndMs, startMs, speed } = item
  const inFile = (timelineMs: number) => sourceStartMs + (timelineMs - startMs) * speed
  const duringRow: TimeRange = [inFile(row.bg), inFile(row.eg)]

  const spokenRange = (binding: AudioBinding) => {
    const range: TimeRange = [binding.audioStartMs, binding.audioEndMs]
    const shared = project.rows.some((other) => other !== row && claims(other, binding))
    return shared ? overlap(range, duringRow) : range
  }
  const run = project.manifest?.audioRuns.find(({ runId }) => runId === block.audioRunId)
  const ranges = run
    ? run.bindings.filter((binding) => belongsTo(row, binding)).map(spokenRange)
    : [duringRow]

  return united(ranges.map((range) => overlap(range, [sourceStartMs, sourceEndMs]))).map(([from, to]) => ({
    ...item,
    sourceStartMs: from,
    sourceEndMs: to,
    startMs: startMs + (from - sourceStartMs) / speed,
    fadeInMs: from === sourceStartMs ? item.fadeInMs : 0,
    fadeOutMs: to === sourceEndMs ? item.fadeOutMs : 0,
  }))
}

function belongsTo(row: SubtitleRow, binding: AudioBinding) {
  return row.audioBindingIds?.length ? row.audioBindingIds.includes(binding.bindingId) : claims(row, binding)
}

function claims(row: SubtitleRow, { bindingId, translationUnitId }: AudioBinding) {
  return Boolean(
    row.audioBindingIds?.includes(bindingId) || row.translationUnitIds?.includes(translationUnitId),
  )
}

function overlap(first: TimeRange, second: TimeRange): TimeRange {
  return [Math.max(first[0], second[0]), Math.min(first[1], second[1])]
}

/** In order, without empty ranges, and those that touch as one. */
function united(ranges: TimeRange[]) {
  const result: TimeRange[] = []
  for (const [from, to] of ranges.filter(([start, end]) => end > start).toSorted((a, b) => a[0] - b[0])) {
    const last = result.at(-1)
    if (last && from <= last[1]) last[1] = Math.max(last[1], to)
    else result.push([from, to])
  }
  return result
}
