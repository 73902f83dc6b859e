/** A selection without the item if it was in it, else with the item at its end. */
export function toggled<T>(chosen: T[], item: T) {
  return chosen.includes(item) ? chosen.filter((other) => other !== item) : [...chosen, item]
}
