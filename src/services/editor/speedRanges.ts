/** Playback rates of a voice block, where 1 plays it as recorded. */
export const RENDER_SPEED_RANGE = { min: 0.5, max: 5, default: 1 }

/** What a new dubbing of a project without a plan may be slowed or hurried to. */
export const LEGACY_SPEED_RANGE = { ...RENDER_SPEED_RANGE, min: 0.9 }

/** The aligner stays within `min` to `max` where it can, and never goes beyond `maximum`. */
export const ALIGNMENT_RATES = { min: LEGACY_SPEED_RANGE.min, max: 1.2, maximum: 5, default: 1 }
