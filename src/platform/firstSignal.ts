/** Aborts as soon as one of the signals does: `AbortSignal.any`, which Chrome before 116 and iOS before 17.4 lack. */
export function firstSignal(...signals: AbortSignal[]) {
  const first = new AbortController()
  for (const signal of signals) {
    if (signal.aborted) first.abort(signal.reason)
    signal.addEventListener('abort', () => first.abort(signal.reason))
  }
  return first.signal
}
