import type { EditorSession } from '@/services/editor/EditorSession'

const LONGEST_NEW_ROW_MS = 3000

/** Adds an empty row from the playhead up to the next row, and gives its id. */
export function addSubtitleAtPlayhead(editor: EditorSession) {
  const bg = Math.round(editor.currentMs)
  const cueId = `subtitle-event-app-${Date.now().toString(36)}`
  editor.change(({ rows, duration }) => {
    const next = rows.find((row) => row.bg > bg)
    const eg = Math.min(duration, next?.bg ?? duration, bg + LONGEST_NEW_ROW_MS)
    if (eg <= bg) throw new Error('videoEditor.subtitleOps.noRoomToInsert')
    rows.push({
      bg,
      eg,
      originalText: '',
      targetText: '',
      ttsText: '',
      timingUserEdited: true,
      manualCreated: true,
      cueId,
    })
    rows.sort((a, b) => a.bg - b.bg)
  })
  return cueId
}
