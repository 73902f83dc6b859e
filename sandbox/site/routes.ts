/*
 * Serves the legal pages and a substitute for the website's sign-up as plain HTML. The addresses
 * of the legal pages come from the keys of LEGAL_PAGES, so a new entry there gets its route
 * without a change here. All pages pass through one template, which escapes the texts it is given.
 */
import { Hono } from 'hono'
import { html, raw } from 'hono/html'
import { LEGAL_PAGES } from './legalPages.ts'

/**
 * The routes below are written without this prefix.
 */
export const SITE_PATH = '/site'

/**
 * Goes into the page unescaped, through raw, so it has to stay fixed text with nothing from a
 * request in it.
 */
const STYLE =
  'body{font:16px/1.7 system-ui,sans-serif;max-width:42rem;margin:0 auto;padding:2rem 1.25rem;color:#1f2937}' +
  'h1{font-size:1.5rem}h2{font-size:1.05rem;margin:1.75rem 0 .25rem}p{margin:.25rem 0}'

/** The public website's pages that the app reads or leads to. */
export function siteRoutes() {
  const routes = new Hono()
  for (const [address, { title, sections }] of Object.entries(LEGAL_PAGES)) {
    const language = address.startsWith('en/') ? 'en' : 'zh-CN'
    routes.get(`/${address}`, (context) => context.html(page(language, title, sections)))
  }
  routes.get('/signup', (context) => {
    // The dash replaces an absent ref only; "?ref=" leaves the code empty.
    const code = context.req.query('ref') ?? '—'
    const sections = [
      [`邀请码 ${code}`, '这里代替官网的注册页。在应用里用手机号登录，就会创建账号。'],
      [
        `Invitation code ${code}`,
        'This stands in for the website’s sign-up. Sign in to the app with a phone number to get an account.',
      ],
    ]
    // One page carries both languages and declares itself Chinese.
    return context.html(page('zh-CN', 'Wembix', sections))
  })
  return routes
}

/** A section is a heading and its paragraphs. */
function page(language: string, title: string, sections: string[][]) {
  return html`<!doctype html>
    <html lang="${language}">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <title>${title}</title>
        <style>
                ${raw(STYLE)}
              </style>
      </head>
      <body>
        <main class="legal-content">
          <h1>${title}</h1>
          ${sections.map(
            ([heading, ...paragraphs]) =>
              html`<h2>${heading}</h2>
                ${paragraphs.map((text) => html`<p>${text}</p>`)}`,
          )}
        </main>
      </body>
    </html>`
}
