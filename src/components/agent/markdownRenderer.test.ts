import { expect, test } from 'vitest'
import { markdownHtml } from './markdownRenderer'

test.each([
  '<script>alert(1)</script>',
  'a <code> <img/src=x onerror=alert(1)//',
  'a <kbd> <svg onload=alert(1)>',
  '<pre>\n<img src=x onerror=alert(1)>',
  '[x](javascript:alert(1)) [y](/relative) <mailto:a@b.c>',
  '![x"><img src=x>](data:image/png;base64,AAAA)',
  `${'>'.repeat(5000)} <b>`,
  `a${' '.repeat(100_000)}<b>`,
])('hostile reply %# makes no markup of its own', (text) => {
  expect(markdownHtml(text).replace(/<\/?(p|br|blockquote)>/g, '')).not.toContain('<')
})

test.each([
  ['one\ntwo', '<p>one<br>two</p>'],
  ['3~5秒 和 10~20秒 ~~旧~~', '<p>3~5秒 和 10~20秒 <del>旧</del></p>'],
  [
    '[**a**](< HTTPS://x.example/?a="b > "t")',
    '<p><a href="HTTPS://x.example/?a=&quot;b" target="_blank" rel="noopener noreferrer"><strong>a</strong></a></p>',
  ],
  ['![a"b](https://x.example/p.png)', '<p><img src="https://x.example/p.png" alt="a&quot;b"></p>'],
])('%j reads as it was meant', (text, html) => expect(markdownHtml(text).trim()).toBe(html))
