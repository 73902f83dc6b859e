/** Between the two touches of a double tap, at most. */
export const DOUBLE_TAP_MS = 500
const DOUBLE_TAP_PX = 40

const CONTROLS = '.native-pressable, button, input, textarea, select, label'
/** A tap on the ground around a sheet closes it. */
const GROUNDS = '.native-sheet-overlay, .modal-overlay'

interface Press {
  control?: Element
  event: PointerEvent
}

/** The last press, and the one before it. */
let last: Press | undefined
let earlier: Press | undefined

function controlOf(element: Element | null) {
  return element?.closest(CONTROLS) ?? (element?.matches(GROUNDS) ? element : undefined)
}

/** Whether a click is the second half of a double tap. Browsers count the clicks of a mouse, but not a phone's taps. */
export function endsDoubleTap({ detail }: MouseEvent) {
  // A click without a pointer comes from the keyboard.
  if (!detail || !earlier || !last) return false
  const [from, to] = [earlier.event, last.event]
  if (to.pointerType === 'mouse') return detail > 1
  const apart = Math.hypot(to.clientX - from.clientX, to.clientY - from.clientY)
  return to.timeStamp - from.timeStamp < DOUBLE_TAP_MS && apart < DOUBLE_TAP_PX
}

function press(event: PointerEvent) {
  if (!event.isPrimary) return
  earlier = last
  last = { control: controlOf(event.target as Element), event }
}

/** A finger that scrolls doesn't tap. */
function cancel() {
  last = undefined
}

function dropStray(click: MouseEvent) {
  if (!endsDoubleTap(click)) return
  const { control, event } = earlier!
  // Taps on what is still loading begin nothing.
  if (!control) return
  const inPlace = controlOf(document.elementFromPoint(event.clientX, event.clientY)) === control
  if (inPlace || controlOf(click.target as Element) === control) return
  click.preventDefault()
  click.stopImmediatePropagation()
  // A third tap is meant for the same control.
  last!.control = control
}

/**
 * The second half of a double tap is meant for the control that took the first. Another one that stands in its place by then
 * doesn't get it: it would stop what has just begun, answer a sheet's question or leave the page.
 */
export function dropStrayTaps(options: { signal: AbortSignal }) {
  addEventListener('pointerdown', press, { ...options, capture: true })
  addEventListener('pointercancel', cancel, { ...options, capture: true })
  addEventListener('click', dropStray, { ...options, capture: true })
}
