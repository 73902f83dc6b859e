import { Marked } from 'marked'

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}
const WEB_ADDRESS = /^https?:\/\//i
/** Endless blanks take the converter seconds. */
const LONG_BLANKS = /[ \t]{200,}/g

export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign]!)

/** Nothing of a reply becomes markup but links and pictures on the web. */
const markdownRenderer = new Marked({
  gfm: true,
  breaks: true,
  async: false,
  tokenizer: {
    // After a tag such as <code> the converter would pass text on unescaped, so it gets to see no tags at all.
    html: () => undefined,
    tag: () => undefined,
    // A single "~" is a range, as in "3~5 seconds"; false leaves the rest to the converter.
    del: (source) => (source.startsWith('~~') ? false : undefined),
  },
  renderer: {
    html: ({ text }) => escapeHtml(text),
    link({ href, tokens }) {
      const [address, content] = [href.trim(), this.parser.parseInline(tokens)]
      if (!WEB_ADDRESS.test(address)) return content
      return `<a href="${escapeHtml(address)}" target="_blank" rel="noopener noreferrer">${content}</a>`
    },
    image({ href, text }) {
      const address = href.trim()
      if (!WEB_ADDRESS.test(address)) return escapeHtml(text)
      return `<img src="${escapeHtml(address)}" alt="${escapeHtml(text)}">`
    },
  },
})

export function markdownHtml(text: string) {
  if (!text) return ''
  try {
    return markdownRenderer.parse(text.replace(LONG_BLANKS, ' '), { async: false })
  } catch {
    // Nested too deeply for the converter.
    return `<p>${escapeHtml(text)}</p>`
  }
}
