import { Marked, Tokenizer } from 'marked'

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
/** Those of a size or a price, as in 1080*1920 and 12积分/秒*15秒, and those that hide something, as in 138****5678. */
const PLAIN_ASTERISKS =
  /\*(?=\d)(?<=\d(?: ?(?:[a-z/]+|[\p{L}/]{1,4}))?\*)|(?<=[\w-])\*{3,4}(?=[\w@])|\*{4}(?=\d{4})|\*{5,}/gu
/** Asterisks before a blank or a sign between words begin nothing; after a blank or an opening bracket they end nothing. */
const BOLD = /^\*\*+(?![,.;:!?]?\s|[*,，、。；：！？/\p{Pe}\p{Pf}])(?:\*?[^*])*\*?[^\s*\p{Ps}\p{Pi}]\*\*+/u
/** A paragraph with more asterisks and underscores marks nothing; they could take the converter minutes. */
const MOST_MARKS = 4000
/** Letters of any language and what stands between names, but no Chinese punctuation. */
const BARE_ADDRESS = /^(?:http|www)[!-;=-~·–\p{L}\p{M}\p{N}]*/iu

export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign]!)

/** Nothing of a reply becomes markup but links and pictures on the web. */
const markdownRenderer = new Marked({
  gfm: true,
  breaks: true,
  async: false,
  hooks: {
    emStrongMask(text) {
      const plain = text.split(/[*_]/).length > MOST_MARKS ? /[*_]/g : PLAIN_ASTERISKS
      return text.replace(plain, (row) => '+'.repeat(row.length))
    },
  },
  tokenizer: {
    // Dashes below a text part it from the next, or begin a list that is still being written. Only "===" makes it a heading.
    lheading(source) {
      const [, , line] = this.rules.block.lheading.exec(source) ?? []
      return line?.startsWith('-') ? undefined : false
    },
    // After a tag such as <code> the converter would pass text on unescaped, so it gets to see no tags at all.
    html: () => undefined,
    tag: () => undefined,
    // A single "~" is a range, as in "3~5 seconds"; false leaves the rest to the converter.
    del: (source) => (source.startsWith('~~') ? false : undefined),
    // Chinese sets no blanks around bold words and addresses, so the converter gets to see each of them alone.
    emStrong(source, masked) {
      const rest = masked.slice(-source.length)
      if (rest[0] !== source[0]) return undefined
      const [pair = ''] = BOLD.exec(rest) ?? []
      return Tokenizer.prototype.emStrong.call(this, source.slice(0, pair.length), pair) ?? false
    },
    // Not `url`, which comes next: with that one replaced, a long word takes the converter seconds.
    autolink(source) {
      const [address] = BARE_ADDRESS.exec(source) ?? []
      return (address && !this.lexer.state.inLink && Tokenizer.prototype.url.call(this, address)) || false
    },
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
