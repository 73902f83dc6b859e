const FRAME_RATE = 25
const LONGEST_SEGMENT = 15
const SHORTEST_VIDEO = 1
const LONGEST_VIDEO = 600

/** The seconds of each segment that a swap cuts a video into; none when the video is too short or too long. */
function segments(seconds: number) {
  if (!(seconds >= SHORTEST_VIDEO && seconds <= LONGEST_VIDEO)) return []
  if (seconds <= LONGEST_SEGMENT) return [seconds]
  const frames = Math.round((Math.round(seconds * 1000) * FRAME_RATE) / 1000)
  const count = Math.ceil(frames / (LONGEST_SEGMENT * FRAME_RATE))
  const wholeSeconds = Math.floor(frames / FRAME_RATE)
  const lengths = Array.from(
    { length: count - 1 },
    (_, index) => Math.floor(wholeSeconds / count) + Number(index < wholeSeconds % count),
  )
  const rest = frames / FRAME_RATE - lengths.reduce((sum, length) => sum + length, 0)
  return [...lengths, rest]
}

/** The credits for swapping a person in a video, at a rate for each minute. Every segment is rounded up on its own. */
export function swapPrice(seconds: number, rate: number) {
  const halfSeconds = segments(seconds).map((length) => Math.ceil(2 * length))
  if (!halfSeconds.length || !(rate > 0)) return undefined
  return halfSeconds.reduce((sum, units) => sum + Math.ceil((rate * units) / 60), 0)
}
