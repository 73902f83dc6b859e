import { Hono } from 'hono'
import { contentType } from '../Files.ts'
import type { ServiceEnv } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'
import { boundaryOf, type Part, readField, readMultipart } from './multipart.ts'

type Answer = [text: string, status: 204 | 400 | 403 | 409]

// Its library takes a while to load, and most runs upload nothing.
const probing = () => import('../media/probeMedia.ts')

/** The object storage beside the service: takes uploads and lends files out. It knows no users, only addresses. */
export function storageRoutes(sandbox: Sandbox) {
  const routes = new Hono<ServiceEnv>()

  /** As at any object storage, the fields that allow an upload come before the file. */
  async function receive(part: Part, fields: Record<string, string>): Promise<Answer> {
    const { bytes } = sandbox.files
    const file = sandbox.files.uploadTarget(fields.policy)
    if (!file || part.name !== 'file') return ['This upload is not allowed', 403]
    const data = file.data ? undefined : await bytes.receive(part.content, file.size)
    const facts = data && file.kind !== 'image' && (await (await probing()).probeMedia(bytes, data))
    // Asked again, as the same file may have come twice at once.
    if (file.data) {
      if (data) bytes.remove(data)
      return ['The file is already here', 409]
    }
    if (!data) return ['The size differs from the announced one', 400]
    file.data = data
    if (facts) sandbox.files.facts.set(data, facts)
    return ['', 204]
  }

  routes.post('/upload', async (context) => {
    const boundary = boundaryOf(context.req.header('content-type'))
    const { body } = context.req.raw
    if (!boundary || !body) return context.text('A multipart form is expected', 400)
    const fields: Record<string, string> = {}
    let answer: Answer = ['The form holds no file', 400]
    try {
      // Read to the end whatever the answer is: a client that is cut off while it sends never sees one.
      for await (const part of readMultipart(body, boundary)) {
        if (part.isFile) answer = await receive(part, fields)
        else fields[part.name] = await readField(part.content)
      }
    } catch {
      answer = ['The form can’t be read', 400]
    }
    const [text, status] = answer
    return status === 204 ? context.body(null, status) : context.text(text, status)
  })

  routes.get('/:token/:name', async (context) => {
    const lent = sandbox.files.lent(context.req.param('token'))
    if (!lent) return context.text('This address has expired', 403)
    const { file, data, filename } = lent
    await sandbox.bytes.made(data)
    const size = sandbox.bytes.size(data)
    const headers: Record<string, string> = {
      'content-type': contentType(file.format),
      'x-content-type-options': 'nosniff',
      'accept-ranges': 'bytes',
      'cache-control': 'private, max-age=1800',
    }
    if (filename)
      headers['content-disposition'] = `attachment; filename*=UTF-8''${encodeURIComponent(filename)}`

    const range = byteRange(context.req.header('range'), size)
    if (range === 'outside') return context.body(null, 416, { 'content-range': `bytes */${size}` })
    const [start, end] = range ?? [0, size - 1]
    headers['content-length'] = String(end - start + 1)
    if (range) headers['content-range'] = `bytes ${start}-${end}/${size}`
    const body = context.req.method === 'HEAD' ? null : sandbox.files.bytes.stream(data, start, end)
    return new Response(body, { status: range ? 206 : 200, headers })
  })

  return routes
}

/** The first and last byte that a range header asks for; nothing for a header that asks for the whole. */
function byteRange(header: string | undefined, size: number): [number, number] | 'outside' | undefined {
  const [, from = '', to = ''] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? []
  if (!from && !to) return undefined
  const start = from ? Number(from) : Math.max(0, size - Number(to))
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1
  return start > end || start >= size ? 'outside' : [start, end]
}
