const TIMEOUT_MS = 30_000

/** Asks an address for one byte and reports when it refuses. Gives the way to stop without a verdict. */
export function probeMediaUrl(url: string, failed: () => void) {
  const request = new AbortController()
  const settle = (ok: boolean) => {
    if (request.signal.aborted) return
    request.abort()
    if (!ok) failed()
  }
  setTimeout(settle, TIMEOUT_MS, false)
  fetch(url, {
    headers: { Range: 'bytes=0-0' },
    signal: request.signal,
    credentials: 'omit',
    // A copy kept from the player says nothing about the address, and no script may read it.
    cache: 'no-store',
  }).then(
    (reply) => settle(reply.status < 400),
    () => settle(false),
  )
  return () => settle(true)
}
