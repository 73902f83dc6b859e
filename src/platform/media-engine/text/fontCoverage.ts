const records = (start: number, count: number, size: number) =>
  Array.from({ length: count }, (_, index) => start + index * size)

/** Tells which characters a TrueType file can draw, by its table of characters. */
export function fontCoverage(font: ArrayBuffer): (code: number) => boolean {
  const view = new DataView(font)
  const isCmap = (record: number) => new TextDecoder().decode(font.slice(record, record + 4)) === 'cmap'
  const cmap = view.getUint32(records(12, view.getUint16(4), 16).find(isCmap)! + 8)
  const tables = records(cmap + 4, view.getUint16(cmap + 2), 8).map((at) => cmap + view.getUint32(at + 4))
  const ofFormat = (format: number) => tables.find((table) => view.getUint16(table) === format)

  const codes = new Set<number>()
  const wide = ofFormat(12)
  if (wide) {
    for (const group of records(wide + 16, view.getUint32(wide + 12), 12))
      for (let code = view.getUint32(group); code <= view.getUint32(group + 4); code++) codes.add(code)
    return (code) => codes.has(code)
  }

  // Four lists follow each other, with an entry a range: its ends, its starts, its deltas, and where its glyphs are listed.
  const narrow = ofFormat(4)!
  const listBytes = view.getUint16(narrow + 6)
  for (const end of records(narrow + 14, listBytes / 2, 2)) {
    const first = view.getUint16(end + 2 + listBytes)
    const pointer = end + 2 + 3 * listBytes
    const glyphs = view.getUint16(pointer)
    for (let code = first; code <= view.getUint16(end) && code < 0xffff; code++)
      if (!glyphs || view.getUint16(pointer + glyphs + 2 * (code - first))) codes.add(code)
  }
  return (code) => codes.has(code)
}
