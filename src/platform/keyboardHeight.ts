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
  viewport.addEventListener('resize', measure)
  return () => viewport.removeEventListener('resize', measure)
}
