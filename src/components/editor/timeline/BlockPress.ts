import type { EditorSession } from '@/services/editor/EditorSession'
import type { TimelineKind } from '@/services/editor/project'
import { clampValue } from '@/session/clampValue'
import { Model } from '@/session/Model'
import type { TimelineSelectEvent } from '../EditorView'
import type { TimelineItem } from './timelineTracks'

/** A finger that moves less than this many px taps. */
const DRAG_DISTANCE = 6

interface Point {
  clientX: number
  clientY: number
}

/** A block of the timeline under a finger, from the touch to the tap or the move that it becomes. */
export class BlockPress extends Model {
  /** How far the block was dragged, in ms. */
  offset = 0
  /** The whole selection moves along. */
  readonly #group: boolean
  readonly #bounds: readonly [number, number]
  readonly #from: Point
  #slid = false

  constructor(
    private readonly editor: EditorSession,
    private readonly kind: TimelineKind,
    private readonly item: TimelineItem,
    /** Pixels a second. */
    private readonly scale: number,
    { clientX, clientY }: Point,
  ) {
    super()
    this.#from = { clientX, clientY }
    this.#group = editor.multiSelection && editor.isSelected(kind, item.key)
    this.#bounds = editor.movementBounds({ kind, key: item.key })
  }

  /** How far a block is drawn from its place, in ms. */
  shiftOf(kind: TimelineKind, key: string) {
    const pressed = kind === this.kind && key === this.item.key
    return pressed || (this.#group && this.editor.isSelected(kind, key)) ? this.offset : 0
  }

  /** Follows the finger; false when it turns out to scroll the page. */
  follow({ clientX, clientY }: Point) {
    const across = clientX - this.#from.clientX
    const down = Math.abs(clientY - this.#from.clientY)
    if (down > DRAG_DISTANCE && down > Math.abs(across)) return false
    this.#slid ||= Math.abs(across) >= DRAG_DISTANCE
    if (this.editor.editable) this.offset = clampValue((across / this.scale) * 1000, ...this.#bounds)
    return true
  }

  release(select: (event: TimelineSelectEvent) => void) {
    const { editor, kind, item, offset } = this
    const dragging = this.#slid
    // A finger may slide along a block that has no room to move.
    if (dragging && !offset) return
    const event = { kind, key: item.key, index: item.index, dragging }
    select(event)
    if (dragging) editor.moveActions(event, offset)
    else if (!editor.multiSelection) editor.seek(item.start)
  }
}
