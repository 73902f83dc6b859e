/** Reports how much of the page the soft keyboard covers, now and whenever it changes; the answer ends it. */
export function watchKeyboardHeight(report: (height: number) => void) {
  const viewport = window.visualViewport
  if (!viewport) return () => {}
  const measure = () => {
    // A zoomed page also shows less than the window, without any keyboard.
    const covered = viewport.scale > 1.01 ? 0 : window.innerHeight - viewport.height - viewport.offsetTop
    report(Math.max(0, Math.round(covered)))
  }
  measure()
  const watching = new AbortController()
  // An iPhone also moves the page up, and may go on with that when the keyboard is there.
  for (const change of ['resize', 'scroll'])
    viewport.addEventListener(change, measure, { signal: watching.signal })
  return () => watching.abort()
}

/** A window that loses less has only shown its bars. */
const LEAST_KEYBOARD = 120
const CLOSING_MS = 300

/** Reports the keyboard's whole height while a field is typed in, also where the window shrinks to make room for it. */
export function watchTyping(report: (height: number) => void) {
  const viewport = window.visualViewport
  if (!viewport) return () => {}
  let whole = window.innerHeight
  let timer: ReturnType<typeof setTimeout> | undefined
  const measure = () => {
    const typing = document.activeElement?.matches('textarea, input')
    whole = typing ? Math.max(whole, window.innerHeight) : window.innerHeight
    const height = Math.round(whole - viewport.height * viewport.scale)
    report(typing && height >= LEAST_KEYBOARD ? height : 0)
  }
  // Not at once: the tap that leaves a field must end on what it began on.
  const measureSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(measure, CLOSING_MS)
  }
  viewport.addEventListener('resize', measure)
  document.addEventListener('focusout', measureSoon)
  return () => {
    clearTimeout(timer)
    viewport.removeEventListener('resize', measure)
    document.removeEventListener('focusout', measureSoon)
  }
}

export function hideKeyboard() {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
}
