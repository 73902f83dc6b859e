import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import type { IncomingMessage, Server } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { finished } from 'node:stream'
import { getRequestListener } from '@hono/node-server'
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response'
import type { Connect, Plugin } from 'vite'
import { ConnectionCut } from './Faults.ts'
import { FILES_PATH } from './Files.ts'
import { SITE_PATH } from './routes/site.ts'
import { createService } from './service.ts'

const FOLDER = 'wembix-sandbox-'
const OWN_PATHS = ['/wembix', '/sandbox', FILES_PATH, SITE_PATH]

export interface SandboxPluginOptions {
  /** Gives new accounts a small library; by default in development only. */
  seed?: boolean
}

/** Serves the local stand-in of the cloud service on the page's own address. */
export function sandbox({ seed }: SandboxPluginOptions = {}): Plugin {
  return {
    name: 'wembix-sandbox',
    configureServer: ({ middlewares, httpServer }) => mount(middlewares, httpServer as Server, seed ?? true),
    configurePreviewServer: ({ middlewares, httpServer }) =>
      mount(middlewares, httpServer as Server, seed ?? false),
  }
}

function mount(middlewares: Connect.Server, server: Server | null, seed: boolean) {
  removeLeftovers()
  const service = createService({
    seed,
    filesDir: mkdtempSync(join(tmpdir(), `${FOLDER}${process.pid}-`)),
    print: (line) => console.info(`  ${line}`),
  })
  process.once('exit', service.close)
  server?.once('close', () => {
    process.off('exit', service.close)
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
      rmSync(join(tmpdir(), name), { recursive: true, force: true })
    }
  }
}
