const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' })
const LETTERS = new Intl.Segmenter(undefined, { granularity: 'grapheme' })

/** Scripts without blanks: these may break between any two characters, those between two words. */
const BY_LETTER = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\u3000-\u303f\uff00-\uffef]/u
const BY_WORD = /[\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u
const NEVER_FIRST = /^[\s\p{Pe}\p{Pf}!%,.:;?…、。，．：；！？％・ー々ぁぃぅぇぉっゃゅょァィゥェォッャュョๆฯ]/u
const NEVER_LAST = /[\p{Ps}\p{Pi}]$/u

const split = (segmenter: Intl.Segmenter, text: string) =>
  Array.from(segmenter.segment(text), ({ segment }) => segment)

/** The lines of a text, each as full as `fits` allows. */
export function wrapText(text: string, fits: (line: string) => boolean) {
  return text.split(/\r?\n/).flatMap((paragraph) => (fits(paragraph) ? paragraph : wrap(paragraph, fits)))
}

function wrap(paragraph: string, fits: (line: string) => boolean) {
  const lines: string[] = []
  let line = ''
  for (const piece of unbreakablePieces(paragraph)) {
    // A word longer than a whole line has to break all the same.
    for (const part of fits(piece.trimEnd()) ? [piece] : split(LETTERS, piece)) {
      if (line.trim() && part.trim() && !fits((line + part).trimEnd())) {
        lines.push(line.trimEnd())
        line = ''
      }
      line += part
    }
  }
  return [...lines, line.trimEnd()]
}

function unbreakablePieces(paragraph: string) {
  const units = split(WORDS, paragraph).flatMap((word) =>
    BY_LETTER.test(word) ? split(LETTERS, word) : word,
  )
  const pieces: string[] = []
  for (const [index, unit] of units.entries()) {
    const before = units[index - 1]
    if (before === undefined || mayBreak(before, unit)) pieces.push(unit)
    else pieces[pieces.length - 1] += unit
  }
  return pieces
}

function mayBreak(before: string, after: string) {
  if (NEVER_FIRST.test(after) || NEVER_LAST.test(before)) return false
  return /[ \t\u200b-]$/.test(before) || BY_LETTER.test(before + after) || BY_WORD.test(before + after)
}

/** Whether the first letter of a text is of a script that runs from right to left. */
export function runsRightToLeft(text: string) {
  return /^\P{L}*(?=\p{L})[\p{scx=Arabic}\p{sc=Hebrew}\p{sc=Syriac}\p{sc=Thaana}]/u.test(text)
}
