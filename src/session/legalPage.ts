export type LegalKind = 'terms' | 'privacy'

export interface LegalParagraph {
  text: string
  heading: boolean
  bold: boolean
}

/** A page with less than this is an error page, not a policy. */
const FEWEST_PARAGRAPHS = 5

const NAMED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: ' ' }

/** Replaces the character references that the policies use; others stay as they are. */
export function decodeEntities(text: string) {
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|(amp|lt|gt|quot|apos|nbsp));/gi, (_, hex, decimal, name) => {
    if (name) return NAMED[name.toLowerCase()]!
    const code = hex ? parseInt(hex, 16) : Number(decimal)
    return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : ''
  })
}

/** The text of a policy out of the website's page. Nothing of the page's markup is kept. */
export function parseLegalPage(html: string): LegalParagraph[] {
  const main = /<main\b[^>]*>([\s\S]*?)<\/main\s*>/i.exec(html)
  if (!main?.[0].includes('legal-content')) throw new Error('LEGAL_CONTENT_UNAVAILABLE')
  const content = main[1]!.replace(/<(script|style)\b[^>]*>[\s\S]*?<\/\1\s*>|<!--[\s\S]*?-->/gi, '')

  const paragraphs: LegalParagraph[] = []
  let buffer = ''
  let heading = false
  let bold = false
  let link = ''
  const endParagraph = () => {
    const text = decodeEntities(buffer)
      .replace(/[^\S\n]+/g, ' ')
      .trim()
    if (text) paragraphs.push({ text, heading, bold })
    buffer = ''
    heading = false
    bold = false
  }

  for (const [token] of content.matchAll(/<[^>]+>|[^<]+/g)) {
    if (!token.startsWith('<')) {
      buffer += token
      continue
    }
    const name = /^<\/?([\w-]*)/.exec(token)![1]!.toLowerCase()
    const opening = !token.startsWith('</')
    if (/^(p|div|li|ul|ol|h[1-6])$/.test(name)) {
      endParagraph()
      heading = opening && name.startsWith('h')
      bold = /font-weight:\s*(700|bold)|font-bold/.test(token)
      if (opening && name === 'li') buffer = '• '
    } else if (name === 'br') {
      buffer += '\n'
    } else if (name === 'strong' || name === 'b') {
      bold ||= opening
    } else if (name === 'a' && opening) {
      link = decodeEntities(/\bhref=["']([^"']*)["']/i.exec(token)?.[1] ?? '')
    } else if (name === 'a') {
      if (link && !buffer.includes(link)) buffer += ` (${link})`
      link = ''
    }
  }
  endParagraph()
  if (paragraphs.length < FEWEST_PARAGRAPHS) throw new Error('LEGAL_CONTENT_UNAVAILABLE')
  return paragraphs
}
