const EIGHT_HOURS = 8 * 3600_000

/** An instant as the service writes it: the wall clock of UTC+8, whatever the phone's zone. */
export function serviceTimeText(instant: number) {
  return new Date(instant + EIGHT_HOURS).toISOString().slice(0, 19).replace('T', ' ')
}

/** The instant of a time that the service wrote, in UTC+8 unless it names a zone; NaN when it is no time. */
export function parseServiceTime(text: string) {
  const time = text.replace(' ', 'T')
  return Date.parse(/(Z|[+-]\d\d:\d\d)$/.test(time) ? time : `${time}+08:00`)
}
