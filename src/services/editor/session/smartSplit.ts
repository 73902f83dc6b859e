import type { EditorSession } from '../EditorSession'
import type { EditorProject, SubtitleRow } from '../project'
import { findRowAgain } from '../projectValues'
import { subtitleCharacterBudget, subtitleSegmentCuts } from '../subtitleSegmentation'
import { saveIfDirty } from './saving'

const SHORTEST_SECONDS = 3

/** Cuts a long translation into rows that fit the caption box, where the service's assistant suggests. */
export async function smartSplit(editor: EditorSession, chosen: number) {
  const valid = editor.follow()
  const before = editor.editableProject
  if (before?.rows[chosen]?.targetText.trim() === '')
    throw new Error('videoEditor.subtitleOps.splitEmptyText')
  if (!before || !(await saveIfDirty(editor)) || !valid()) return
  const project = editor.project!
  const index = findRowAgain(before, chosen, project)
  const row = project.rows[index]
  if (!row) return

  const reply = await editor.whileBusy(() =>
    editor.library.api<{ segments?: { text?: string }[] } | null>(
      '/llm/assist/script-segment',
      'POST',
      segmentRequest(project, row),
    ),
  )
  if (!valid()) return
  if (editor.project?.rows[index]?.targetText !== row.targetText)
    throw new Error('videoEditor.structureDraftChanged')
  const cuts = subtitleSegmentCuts(row.targetText, reply?.segments?.map(({ text }) => text ?? '') ?? [])
  // From the last cut on, so that the earlier offsets stay true.
  editor.asOneStep(() => cuts.toReversed().forEach((cut) => editor.split(index, cut)))
}

function segmentRequest({ task, config, width }: EditorProject, row: SubtitleRow) {
  const language = task.destLang ?? ''
  return {
    text: row.targetText,
    language,
    durationSeconds: Math.max(SHORTEST_SECONDS, Math.round((row.eg - row.bg) / 1000)),
    maxCharactersPerSegment: subtitleCharacterBudget(language, config.frame.w * width, config.style.fontSize),
  }
}
