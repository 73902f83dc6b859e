import type { Plugin } from 'vite'
import flatTexts from '../src/i18n/texts/flat.json' with { type: 'json' }

interface Start {
  /** The addresses of the app's code and styles. */
  code: string
  style: string
  /** By language: the address of its texts, and what is said when the line has lost a file or the app can't run. */
  languages: Record<string, { texts: string; lost: string; old: string }>
}

const textOf = (key: string, column: number) => flatTexts.find((row) => row[0] === key)![column]!

/**
 * Makes the built page fetch the few files of its start side by side, and a lost one again until it is there. A browser
 * asks only once, and Firefox never again for a module: so the code runs when all has arrived.
 */
export function startPage(): Plugin {
  return {
    name: 'wembix-start-page',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        // The media engine's page, which is built the same way, has nothing to show until then.
        if (!html.includes('id="app"')) return html
        const language = (name: string, column: number) => ({
          texts: `/${Object.keys(bundle).find((file) => file.includes(name))}`,
          lost: textOf('startRetried', column),
          old: textOf('browserTooOld', column),
        })
        const files: Start = {
          code: '',
          style: '',
          languages: { 'zh-CN': language('zh-CN', 1), 'en-US': language('en-US', 2) },
        }
        return html
          .replace(/\s*<script type="module".* src="(.*)"><\/script>/, (_, code) => ((files.code = code), ''))
          .replace(/\s*<link rel="stylesheet".* href="(.*)">/, (_, style) => ((files.style = style), ''))
          .replace(
            '</body>',
            () => `  <script>(${start.toString()})(${JSON.stringify(files)})</script>\n  </body>`,
          )
      },
    },
  }
}

/** Runs in the page, where it finds nothing but what it is given. */
async function start({ code, style, languages }: Start) {
  const sign = document.querySelector<HTMLElement>('#app > *')!
  let language = languages['zh-CN']!
  try {
    language = languages[localStorage.getItem('wb-locale') ?? ''] ?? language
    if (localStorage.getItem('wb-theme') === 'dark') {
      Object.assign(sign.style, { background: '#151210', color: '#b5aca4' })
    }
  } catch {
    // Where a browser keeps nothing, nothing was chosen.
  }
  // Chrome before 111 and iOS before 16.2 lack this and more that the app needs.
  if (!CSS.supports('color', 'color-mix(in srgb, red, red)')) {
    sign.textContent = language.old
    return
  }

  const refetch = async (address: string): Promise<unknown> => {
    sign.lastElementChild!.textContent = language.lost
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const reply = await fetch(address).catch(() => undefined)
    return reply?.ok || refetch(address)
  }
  const add = (tag: 'link' | 'script', address: string, kind: object) =>
    new Promise<unknown>((resolve) => {
      const element = document.createElement(tag)
      element.addEventListener('load', resolve)
      const addAgain = () => {
        // Chromium remembers a lost preload until the file is run, and a second one would be lost too.
        if ('as' in kind) return resolve(undefined)
        // A page in an older Chrome, such as 150, never fetches a lost module again.
        if (tag === 'script') return location.reload()
        resolve(add(tag, address, kind))
      }
      element.addEventListener('error', () => void refetch(address).then(addAgain))
      const source = tag === 'link' ? 'href' : 'src'
      document.head.append(Object.assign(element, { crossOrigin: '', [source]: address, ...kind }))
    })

  const preload = { rel: 'preload', as: 'script' }
  await Promise.all([
    add('link', style, { rel: 'stylesheet' }),
    add('link', code, preload),
    add('link', language.texts, preload),
  ])
  for (const module of [language.texts, code]) await add('script', module, { type: 'module' })
}
