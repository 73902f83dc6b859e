import { expect, test } from 'vitest'
import { decodeEntities, parseLegalPage } from './legalPage'

const page = (content: string) =>
  `<html><nav><p>Menu</p></nav><MAIN id="m"><div class="legal-content">${content}</div></MAIN></html>`
const texts = (content: string) => parseLegalPage(page(content)).map((paragraph) => paragraph.text)

test('a policy becomes plain paragraphs', () => {
  const policy = parseLegalPage(
    page(`<!-- <p>draft</p> --><style>p { color: red }</style><script>track('<p>')</script>
      <h2 class="big">Your   media</h2>
      <p>Ask <strong>first</strong>.<br>Always &amp; everywhere.</p>
      <p style="font-weight: 700">Note</p>
      <ul><li>See <a href="https://a.example/x">our site</a></li></ul>
      <p><a href='https://a.example'>https://a.example</a></p>`),
  )
  expect(policy).toEqual([
    { text: 'Your media', heading: true, bold: false },
    { text: 'Ask first.\nAlways & everywhere.', heading: false, bold: true },
    { text: 'Note', heading: false, bold: true },
    { text: '• See our site (https://a.example/x)', heading: false, bold: false },
    { text: 'https://a.example', heading: false, bold: false },
  ])
})

test('a page without a whole policy is refused', () => {
  const four = '<p>1</p><p>2</p><p>3</p><p>4</p>'
  expect(texts(`${four}<p>5</p>`)).toHaveLength(5)
  expect(() => texts(four)).toThrow('LEGAL_CONTENT_UNAVAILABLE')
  expect(() => parseLegalPage(`<main>${four}<p>5</p></main>`)).toThrow('LEGAL_CONTENT_UNAVAILABLE')
})

test.each([
  ['&LT;b&gt; &quot;&apos;&nbsp;', `<b> "' `],
  ['&#8226;&#x2022;&#X2022;', '•••'],
  ['&#0;&#1114112;', ''],
  ['&copy; &amp', '&copy; &amp'],
  ['&amp;lt;', '&lt;'],
])('%s decodes to %s', (text, decoded) => expect(decodeEntities(text)).toBe(decoded))
