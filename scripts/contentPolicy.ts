import { createHash } from 'node:crypto'
import type { Plugin } from 'vite'

const WEB = 'https:'

/**
 * The Content-Security-Policy of the built page. Scripts come from the app alone, and within the page only
 * as they were built; media, uploads and results lie at addresses that the service names, so any secure host may serve them.
 */
export function contentPolicy(serviceUrl = ''): Plugin {
  const service = serviceUrl && new URL(serviceUrl).origin
  const rules = {
    'default-src': ["'self'"],
    'script-src': ["'self'"],
    'worker-src': ["'self'", 'blob:'],
    'style-src': ["'self'"],
    'style-src-attr': ["'unsafe-inline'"],
    'img-src': ["'self'", 'blob:', 'data:', WEB, service],
    'media-src': ["'self'", 'blob:', WEB, service],
    'connect-src': ["'self'", 'blob:', WEB, service],
    'object-src': ["'none'"],
    'base-uri': ["'none'"],
    'form-action': ["'none'"],
  }
  const policy = Object.entries(rules)
    .map(([name, sources]) => [name, ...sources.filter(Boolean)].join(' '))
    .join('; ')
  return {
    name: 'wembix-content-policy',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler: (html) => [
        {
          tag: 'meta',
          attrs: {
            'http-equiv': 'Content-Security-Policy',
            content: policy.replace("script-src 'self'", (rule) => [rule, ...inlineScripts(html)].join(' ')),
          },
          injectTo: 'head-prepend',
        },
      ],
    },
  }
}

const inlineScripts = (html: string) =>
  [...html.matchAll(/<script>([^]*?)<\/script>/g)].map(
    ([, script = '']) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`,
  )
