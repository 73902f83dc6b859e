const texts = new WeakMap<object, string>()

/** The JSON text of a part of a version. Versions are never written to and share what stayed, so only what is new is written out. */
export function jsonOfPart(part: object): string {
  if (Array.isArray(part)) {
    // Unlike a join, adding up copies nothing until the text is read; texts of different lengths never are.
    return `[${part.reduce((text, item) => (text ? `${text},` : '') + jsonOfPart(item), '')}]`
  }
  if (!texts.has(part)) texts.set(part, JSON.stringify(part))
  return texts.get(part)!
}
