/** Where a text may be cut, the best kind first: after a sentence, after a clause, between words, between Han letters. */
const CUTS = [
  /[。！？]+["”’）)]*|[.!?]+["”’)]*\s+/gu,
  /[，、；：]|[,;:]\s+/gu,
  /\s+/gu,
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}](?=\p{L})/gu,
]
const WORD = /[\p{L}\p{N}]/u

/** A text in at least two pieces that fit the budget, as far as it can be cut at all. */
export function segmentScript(text: string, budget: number): string[] {
  const cut = bestCut(text)
  if (!cut) return [text]
  return [text.slice(0, cut), text.slice(cut)]
    .map((half) => half.trim())
    .flatMap((half) => (half.length > budget ? segmentScript(half, budget) : half))
}

/** Of the best kind that the text has, the one nearest its middle. */
function bestCut(text: string) {
  const offCentre = (offset: number) => Math.abs(offset - text.length / 2)
  for (const kind of CUTS) {
    const [nearest] = [...text.matchAll(kind)]
      .map((match) => match.index + match[0].length)
      .filter((offset) => WORD.test(text.slice(0, offset)) && WORD.test(text.slice(offset)))
      .toSorted((a, b) => offCentre(a) - offCentre(b))
    if (nearest) return nearest
  }
}
