/** Frames a second of all mixed sound. */
export const MIX_RATE = 48_000

export const toFrames = (ms: number) => Math.round((ms * MIX_RATE) / 1000)
export const toMs = (frames: number) => (frames * 1000) / MIX_RATE
