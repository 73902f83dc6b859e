import type { SubtitleRow } from './project'

/** The rows' indices in groups: neighbours that were cut from one source sentence stand together. */
export function groupSharedSources(rows: SubtitleRow[]) {
  const groups: number[][] = []
  for (const [index, row] of rows.entries()) {
    const previous = rows[index - 1]
    if (previous && continues(previous, row)) groups.at(-1)!.push(index)
    else groups.push([index])
  }
  return groups
}

function continues(previous: SubtitleRow, row: SubtitleRow) {
  if (row.bg !== previous.eg || !sameOrAbsent(row.role, previous.role)) return false
  const key = sourceOf(row)
  return key !== undefined && key === sourceOf(previous) && sameOrAbsent(row.timbre, previous.timbre)
}

export const sameOrAbsent = <Value>(first: Value, second: Value) => (first ?? null) === (second ?? null)

function sourceOf({ originalParts }: SubtitleRow) {
  if (!originalParts?.some((part) => part.text)) return undefined
  return JSON.stringify(originalParts.map(({ id, start, end, text }) => [id, start, end, text]))
}
