import type { Plugin } from 'vite'

/**
 * Files lie on an origin of their own, as in any object storage. It lets a page read them only if the request names the page,
 * and does not say so in `Vary`: the browser may keep what it has shown as a copy that no script can read.
 */
export const fileHost: Plugin = {
  name: 'wembix-file-host',
  configurePreviewServer: {
    order: 'pre',
    handler({ middlewares }) {
      middlewares.use((request, response, next) => {
        const { host = '' } = request.headers
        // The service names the addresses of files by the host that it is asked at.
        request.headers.host = request.url?.startsWith('/wembix/')
          ? `files.${host}`
          : host.replace('files.', '')
        response.removeHeader('Vary')
        // Of a video, a browser keeps only what has a version.
        response.setHeader('ETag', '"1"')
        next()
      })
    },
  },
  transformIndexHtml: {
    order: 'post',
    // The page's policy wants files from secure hosts, and this one has no certificate.
    handler: (html) => html.replaceAll(' https:', ' https: http://files.localhost:*'),
  },
}
