/** Keeps the screen on: one that goes dark hides the page, and ends what runs there. Gives the way to stop. */
export function keepAwake() {
  let lock: Promise<WakeLockSentinel | undefined> | undefined
  const letGo = () => void lock?.then((held) => held?.release())
  const hold = () => {
    letGo()
    lock = navigator.wakeLock?.request().catch(() => undefined)
  }
  hold()
  // A page that was hidden has lost it.
  document.addEventListener('visibilitychange', hold)
  return () => {
    document.removeEventListener('visibilitychange', hold)
    letGo()
  }
}
