/** The value held between two bounds; the lower one wins where they cross. */
export const clampValue = (value: number, min: number, max: number) => Math.max(min, Math.min(max, value))
