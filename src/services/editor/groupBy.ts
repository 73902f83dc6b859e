/** The items under each of their keys, in their order. */
export function groupBy<Item, Key>(items: Item[], keysOf: (item: Item) => Key[]) {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    for (const key of keysOf(item)) {
      const group = groups.get(key)
      if (group) group.push(item)
      else groups.set(key, [item])
    }
  }
  return groups
}
