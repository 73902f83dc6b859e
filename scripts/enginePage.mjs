import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { build, preview } from 'vite'

const project = path.resolve(import.meta.dirname, '..')

/**
 * Builds and serves the page that lets tests and the bench at the media engine. It is built as the app is, content policy
 * included, but apart from it: the app itself has no such door.
 */
export async function serveEnginePage() {
  const outDir = mkdtempSync(path.join(tmpdir(), 'wembix-engine-'))
  const config = {
    configFile: path.join(project, 'vite.config.ts'),
    root: path.join(project, 'tests/engine'),
    logLevel: 'error',
    build: { outDir },
    preview: { port: 4300 },
  }
  await build(config)
  symlinkSync(path.join(project, 'public/static'), path.join(outDir, 'static'), 'junction')
  const server = await preview(config)
  return {
    address: server.resolvedUrls.local[0],
    async close() {
      await server.close()
      rmSync(outDir, { recursive: true })
    },
  }
}
