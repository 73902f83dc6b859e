/** The text that a failure carries. */
export function messageOf(error: unknown) {
  return error instanceof Error ? error.message : String(error)
}
