export interface Part {
  name: string
  isFile: boolean
  content: AsyncIterable<Buffer>
}

const HEADER_LIMIT = 16_384

/** The boundary that a multipart content type names, or nothing. */
export function boundaryOf(contentType: string | null | undefined) {
  const match = /^multipart\/form-data\s*;(?:.*;)?\s*boundary=(?:"([^"]{1,70})"|([^\s;"]{1,70}))/i.exec(
    contentType ?? '',
  )
  return match?.[1] ?? match?.[2]
}

/** Reads a multipart body part by part, as it arrives: no file is ever held in memory. */
export async function* readMultipart(
  body: AsyncIterable<Uint8Array>,
  boundary: string,
): AsyncGenerator<Part> {
  const chunks = body[Symbol.asyncIterator]()
  const delimiter = Buffer.from(`\r\n--${boundary}`)
  // The first boundary has no line end before it; with one it reads like every other.
  let held: Buffer = Buffer.from('\r\n')

  async function fill() {
    const { value, done } = await chunks.next()
    if (done) throw new Error('MULTIPART_TRUNCATED')
    held = held.length
      ? Buffer.concat([held, value])
      : Buffer.from(value.buffer, value.byteOffset, value.length)
  }

  async function* untilDelimiter() {
    for (;;) {
      const end = held.indexOf(delimiter)
      const sure = end < 0 ? held.length - delimiter.length + 1 : end
      const ready = held.subarray(0, Math.max(0, sure))
      held = held.subarray(ready.length + (end < 0 ? 0 : delimiter.length))
      if (ready.length) yield ready
      if (end >= 0) return
      await fill()
    }
  }

  await drain(untilDelimiter())
  for (;;) {
    while (held.length < 2) await fill()
    if (held.toString('latin1', 0, 2) === '--') {
      while (!(await chunks.next()).done);
      return
    }

    let end = held.indexOf('\r\n\r\n')
    while (end < 0) {
      if (held.length > HEADER_LIMIT) throw new Error('MULTIPART_HEADERS')
      await fill()
      end = held.indexOf('\r\n\r\n')
    }
    const disposition = /^content-disposition:(.*)$/im.exec(held.toString('utf8', 0, end))?.[1] ?? ''
    held = held.subarray(end + 4)

    const content = untilDelimiter()
    yield {
      name: /;\s*name="([^"]*)"/i.exec(disposition)?.[1] ?? '',
      isFile: /;\s*filename\*?=/i.test(disposition),
      content,
    }
    await drain(content)
  }
}

async function drain(content: AsyncIterable<Buffer>) {
  for await (const _ of content);
}

/** A short text field; longer ones are refused. */
export async function readField(content: AsyncIterable<Buffer>, limit = 65_536) {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of content) {
    size += chunk.length
    if (size > limit) throw new Error('MULTIPART_FIELD')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}
