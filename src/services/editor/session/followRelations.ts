import { computed } from 'vue'
import { projectRelations } from '../audio/projectRelations'
import type { RelationGraph } from '../audio/subtitleAudioRelations'
import type { EditorProject, SubtitleRow } from '../project'

type Linked = Pick<EditorProject, 'rows' | 'tracks'>

/** The graph of the present project. Typing changes no link, so it keeps the graph that it has. */
export function followRelations(project: () => Linked | null) {
  return computed<Linked & { graph: RelationGraph }>((before) => {
    const { rows, tracks } = project() ?? { rows: [], tracks: {} }
    const linkedAlike =
      before?.tracks === tracks &&
      before.rows.length === rows.length &&
      before.rows.every(
        (row, index) => row === rows[index] || withoutTexts(row) === withoutTexts(rows[index]!),
      )
    return { rows, tracks, graph: linkedAlike ? before.graph : projectRelations({ rows, tracks }) }
  })
}

function withoutTexts({ originalText, targetText, originalParts, targetParts, ...rest }: SubtitleRow) {
  return JSON.stringify(rest)
}
