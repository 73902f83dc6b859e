/** The beginning of a text as a name; "…" says that it goes on. */
export function shortened(text: string, length: number) {
  const whole = text.trim()
  return whole.length > length ? `${whole.slice(0, length).trimEnd()}…` : whole
}
