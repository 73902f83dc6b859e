/** A file of the engine has not arrived. */
export const CODE_LOST = 'CODE_LOST'

/** The engine's own code for a failure; whatever a codec or a library says in its own words becomes `otherwise`. */
export function failureCode(error: unknown, otherwise: string) {
  const message = error instanceof Error ? error.message : ''
  return /^(EDITOR|EXPORT|NATIVE)_[A-Z_]+$/.test(message) ? message : otherwise
}
