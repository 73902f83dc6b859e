const KIB = 1024
const UNITS: [from: number, unit: string][] = [
  [KIB ** 3, 'GB'],
  [KIB ** 2, 'MB'],
  [KIB, 'KB'],
]

/** Minutes and seconds of a media time, "—" when there is none. */
export function mediaTime(seconds: number) {
  if (!Number.isFinite(seconds) || seconds <= 0) return '—'
  return `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`
}

export function fileSize(bytes: number) {
  const [from, unit] = UNITS.find(([limit]) => bytes >= limit) ?? []
  return from ? `${(bytes / from).toFixed(1)} ${unit}` : `${bytes} B`
}
