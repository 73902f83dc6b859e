import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Hono } from 'hono'

const FOLDER = join(fileURLToPath(import.meta.url), '..', 'examples')

/** The pictures of the image demos, where the static host has them. */
export function exampleRoutes() {
  return new Hono().get('/image-generation/examples/v1/:file{[a-z0-9-]+\\.jpeg}', async (context) => {
    const picture = await readFile(join(FOLDER, context.req.param('file'))).catch(() => undefined)
    return picture
      ? context.body(new Uint8Array(picture), 200, { 'content-type': 'image/jpeg' })
      : context.notFound()
  })
}
