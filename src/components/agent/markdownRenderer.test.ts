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
  `a${'*'.repeat(100_000)}<b>`,
])('hostile reply %# makes no markup of its own', (text) => {
  expect(markdownHtml(text).replace(/<\/?(p|br|blockquote)>/g, '')).not.toContain('<')
})

test.each([
  ['one\ntwo', '<p>one<br>two</p>'],
  ['要点是**“快”**，**时长：**5 秒', '<p>要点是<strong>“快”</strong>，<strong>时长：</strong>5 秒</p>'],
  ['**宽*高：**1080，**长：**5', '<p><strong>宽*高：</strong>1080，<strong>长：</strong>5</p>'],
  ['f(**a) and g(**b)', '<p>f(**a) and g(**b)</p>'],
  ['¥99**/月，¥199**/月', '<p>¥99**/月，¥199**/月</p>'],
  [
    '已向138****5678和a***@x.example发送**验证码**',
    '<p>已向138****5678和a***@x.example发送<strong>验证码</strong></p>',
  ],
  ['**卡号：**6222****1234、6222****5678', '<p><strong>卡号：</strong>6222****1234、6222****5678</p>'],
  ['**宽：****高：**', '<p><strong>宽：</strong><strong>高：</strong></p>'],
  [
    '见https://x.example/a，再看（http://x.example/?q=猫）。',
    '<p>见<a href="https://x.example/a" target="_blank" rel="noopener noreferrer">https://x.example/a</a>，再看（<a href="http://x.example/?q=猫" target="_blank" rel="noopener noreferrer">http://x.example/?q=猫</a>）。</p>',
  ],
  ['3~5秒 和 10~20秒 ~~旧~~', '<p>3~5秒 和 10~20秒 <del>旧</del></p>'],
  [
    '[**a**](< HTTPS://x.example/?a="b > "t")',
    '<p><a href="HTTPS://x.example/?a=&quot;b" target="_blank" rel="noopener noreferrer"><strong>a</strong></a></p>',
  ],
  ['![a"b](https://x.example/p.png)', '<p><img src="https://x.example/p.png" alt="a&quot;b"></p>'],
  ['one\n===\ntwo\nthree\n---\nfour', '<h1>one</h1>\n<p>two<br>three</p>\n<hr>\n<p>four</p>'],
  ['720*1280、1080*1920 的*视频*', '<p>720*1280、1080*1920 的<em>视频</em></p>'],
  ['15秒*12积分+6积分/张*4张', '<p>15秒*12积分+6积分/张*4张</p>'],
  ['3 videos*5 credits + 2*6', '<p>3 videos*5 credits + 2*6</p>'],
])('%j reads as it was meant', (text, html) => expect(markdownHtml(text).trim()).toBe(html))
