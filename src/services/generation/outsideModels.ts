/** The codes of outside models and their families that the app has a rule for. They are values on the wire. */
export const OUTSIDE_MODELS = {
  /** Families, by how they are billed. */
  providers: {
    /** A rate of its own with reference video, which is billed with a minimum. */
    videoInputRate: 'seedance',
    /** A rate for each length; references are free. */
    ratePerDuration: 'minimax',
    /** Reference video is billed like the video made. */
    referenceSeconds: 'minimax_h3',
  },
  /** The model that bills reference video at a second rate. */
  separateInputRate: 'minimax_h3_max',
} as const

/** The last day on which a video model is shown as new. */
export const NEW_VIDEO_MODEL_DATES: Record<string, string> = {
  seedance_2_5: '2026-10-09',
  minimax_h3: '2026-10-09',
  minimax_h3_max: '2026-10-09',
}

export function isNewVideoModel(code: string, time = Date.now()) {
  if (!Object.hasOwn(NEW_VIDEO_MODEL_DATES, code)) return false
  return time <= Date.parse(`${NEW_VIDEO_MODEL_DATES[code]}T23:59:59+08:00`)
}
