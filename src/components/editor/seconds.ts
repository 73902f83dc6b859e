/** Typed seconds in ms, without the product's error: 1000 * 8.05 would lie beyond a video of 8,050 ms. */
export const typedMs = (seconds: string) => Number((1000 * Number(seconds)).toFixed(3))

/** A time on the timeline as seconds. */
export const secondsText = (ms: number, decimals = 1) => (ms / 1000).toFixed(decimals)
