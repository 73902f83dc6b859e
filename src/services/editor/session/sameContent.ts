/** A save may give the fields back in another order, and those that were missing as null. */
const asCompared = (_: string, value: unknown) =>
  value instanceof Object && !Array.isArray(value)
    ? Object.fromEntries(Object.entries(value).toSorted(([first], [second]) => (first < second ? -1 : 1)))
    : (value ?? undefined)

/** Tells whether two parts of a project hold the same, wherever each comes from. */
export const sameContent = (first: unknown, second: unknown) =>
  JSON.stringify(first, asCompared) === JSON.stringify(second, asCompared)
