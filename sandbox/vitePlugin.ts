import { mkdtempSync, readdirSync, rm } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { finished } from 'node:stream'
import { getRequestListener } from '@hono/node-server'
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import type { Plugin, PreviewServer, ViteDevServer } from 'vite'
import { ConnectionCut } from './Faults.ts'
import { FILES_PATH } from './Files.ts'
import type { SandboxOptions } from './Sandbox.ts'
import { createService } from './service.ts'
import { SITE_PATH } from './site/routes.ts'

const FOLDER = 'wembix-sandbox-'
const OWN_PATHS = ['/wembix', '/sandbox', FILES_PATH, SITE_PATH]

/** Serves the local stand-in of the cloud service on the page's own address. */
export const sandbox = (): Plugin => ({
  name: 'wembix-sandbox',
  // People who try the app find a small library; tests of the build begin with nothing.
  configureServer: (server) => mount(server, { seed: true }),
  configurePreviewServer: (server) => mount(server, { seed: false }),
})

const exit = () => process.exit(130)

function mount({ config, httpServer, middlewares }: ViteDevServer | PreviewServer, options: SandboxOptions) {
  removeLeftovers()
  const service = createService({
    ...options,
    filesDir: mkdtempSync(join(tmpdir(), `${FOLDER}${process.pid}-`)),
    print: (line) => config.logger.info(`  ${line}`),
  })
  process.once('exit', service.close)
  // Ctrl-C alone ends a process without this event.
  process.once('SIGINT', exit)
  httpServer?.once('close', () => {
    process.off('exit', service.close)
    process.off('SIGINT', exit)
    service.close()
  })

  const answer = getRequestListener(
    async (request, env) => {
      try {
        return await service.fetch(request)
      } catch (error) {
        if (!(error instanceof ConnectionCut)) throw error
        cut((env as { incoming: IncomingMessage }).incoming)
        return RESPONSE_ALREADY_SENT
      }
    },
    { overrideGlobalObjects: false },
  )

  middlewares.use((request, response, next) => {
    if (OWN_PATHS.some((own) => request.url?.startsWith(`${own}/`))) void answer(request, response)
    else next()
  })
}

/**
 * Ends a request without a reply. A browser silently repeats one whose kept connection just closes, or closes before the
 * whole body is sent, and the app would never notice. After a line that is no HTTP it gives up.
 */
function cut(request: IncomingMessage) {
  const { socket } = request
  finished(request.resume(), () => socket.end('cut\n', () => socket.destroy()))
}

/** Removes the files of servers that were ended without a chance to tidy up. */
function removeLeftovers() {
  for (const name of readdirSync(tmpdir())) {
    const owner = name.startsWith(FOLDER) ? Number.parseInt(name.slice(FOLDER.length), 10) : 0
    if (!owner) continue
    try {
      process.kill(owner, 0)
    } catch {
      // Those of another user stay.
      rm(join(tmpdir(), name), { recursive: true, force: true }, () => {})
    }
  }
}
