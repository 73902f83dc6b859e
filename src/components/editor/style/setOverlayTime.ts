import type { EditorSession } from '@/services/editor/EditorSession'
import type { TimeRange } from '@/services/editor/project'
import { typedMs } from '../seconds'

/** Sets the start (side 0) or the end (side 1) of an overlay to typed seconds. */
export function setOverlayTime(editor: EditorSession, id: string, side: 0 | 1, seconds: string) {
  editor.change(({ overlays, duration }) => {
    const overlay = overlays.find((other) => other.id === id)
    if (!overlay) return
    const range: TimeRange = [...overlay.timeRange]
    range[side] = typedMs(seconds, duration)
    const [start, end] = range
    if (!seconds.trim() || !(start >= 0 && end > start && end <= duration))
      throw new Error('EDITOR_RANGE_INVALID')
    overlay.timeRange = range
  })
}
