/** A time on the timeline as seconds. */
export const secondsText = (ms: number, decimals = 1) => (ms / 1000).toFixed(decimals)

/**
 * Typed seconds in ms, without the product's error: 1000 * 8.05 would lie beyond a video of 8,050 ms. One of 8,470 ms is
 * shown as 8.5 long, so 8.5 means its end.
 */
export function typedMs(seconds: string, duration: number) {
  const ms = Number((1000 * Number(seconds)).toFixed(3))
  return ms > duration && secondsText(ms) === secondsText(duration) ? duration : ms
}
