import { clampValue } from '@/session/clampValue'

const FULL_WIDTH_LANGUAGES = /^(zh|ja|ko)/
/** A character's width as a share of the font size, and the budget of a box whose size is not known. */
const FULL_WIDTH = { share: 1, fallback: 40 }
const NARROW = { share: 0.6, fallback: 84 }
const LINES = 2
const BUDGET_RANGE = [8, 5000] as const

/** How many characters a caption box holds. */
export function subtitleCharacterBudget(language: string, boxWidth: number, fontSize: number) {
  const { share, fallback } = FULL_WIDTH_LANGUAGES.test(language) ? FULL_WIDTH : NARROW
  if (!(boxWidth > 0 && fontSize > 0)) return fallback
  return clampValue(Math.floor((LINES * boxWidth) / (fontSize * share)), ...BUDGET_RANGE)
}

/** Where the second and each later segment begins. Segments that changed more than white space are refused. */
export function subtitleSegmentCuts(text: string, segments: string[]) {
  if (segments.length < 2 || !segments.every((segment) => /[\p{L}\p{N}\p{S}]/u.test(segment))) {
    throw new Error('invalid subtitle segments')
  }
  const cuts: number[] = []
  let position = 0
  const skipSpaces = () => {
    while (/\s/.test(text.charAt(position))) position++
  }
  for (const segment of segments) {
    for (const character of segment.replace(/\s/g, '')) {
      skipSpaces()
      if (!text.startsWith(character, position)) throw new Error('subtitle segmentation changed text')
      position += character.length
    }
    skipSpaces()
    if (position < text.length) cuts.push(position)
  }
  if (position !== text.length) throw new Error('subtitle segmentation lost text')
  return cuts
}
