const KILOBYTE = 1024
export const MEGABYTE = KILOBYTE ** 2
const GIGABYTE = KILOBYTE ** 3

/** Minutes and seconds of a media time, "—" when there is none. */
export function mediaTime(seconds: number) {
  if (!Number.isFinite(seconds) || seconds <= 0) return '—'
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`
}

/** An asset's length with two digits for its minutes too, so that lengths stand under each other. */
export function durationText(timeSpan: string | number) {
  return mediaTime(Number(timeSpan)).replace(/^\d:/, '0$&')
}

/** A place in a sound or a video as MM:SS. */
export function formatClock(seconds: number) {
  const whole = Math.max(0, Math.floor(seconds))
  return [Math.floor(whole / 60), whole % 60].map((part) => String(part).padStart(2, '0')).join(':')
}

/** A count with its thousands set apart; "—" when there is none. */
export const grouped = (count: number | null | undefined) => count?.toLocaleString('en-US') ?? '—'

export function fileSize(bytes: number) {
  if (bytes < KILOBYTE) return `${bytes} B`
  return bytes < MEGABYTE ? `${(bytes / KILOBYTE).toFixed(1)} KB` : sizeText(bytes)
}

/** The size of media, never in less than megabytes. */
export function sizeText(bytes: number) {
  return bytes < GIGABYTE ? megabytes(bytes) : `${(bytes / GIGABYTE).toFixed(1)} GB`
}

export function megabytes(bytes: number) {
  return `${(bytes / MEGABYTE).toFixed(1)} MB`
}
