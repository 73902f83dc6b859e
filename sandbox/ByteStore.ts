import {
  closeSync,
  createReadStream,
  mkdirSync,
  openSync,
  readSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'

/** The bytes of all files, under numbers of our own: in a folder, or in memory when none is given. */
export class ByteStore {
  #memory = new Map<number, Buffer>()
  #promised = new Map<number, { size: number; make: () => Promise<void> }>()
  #next = 1

  constructor(private readonly folder?: string) {
    if (folder) mkdirSync(folder, { recursive: true })
  }

  /** Takes a file as it arrives; one that isn't exactly as long as announced is thrown away. */
  async receive(content: AsyncIterable<Buffer>, size: number) {
    const key = this.#next++
    const file = this.folder ? await open(this.#path(key), 'w') : undefined
    const chunks: Buffer[] = []
    let received = 0
    let complete = false
    try {
      for await (const chunk of content) {
        received += chunk.length
        if (received > size) continue
        if (file) await file.appendFile(chunk)
        else chunks.push(Buffer.from(chunk))
      }
      complete = received === size
    } finally {
      await file?.close()
      if (!complete) this.remove(key)
    }
    if (!complete) return undefined
    if (!file) this.#memory.set(key, Buffer.concat(chunks))
    return key
  }

  put(bytes: Buffer) {
    const key = this.#next++
    this.#write(key, bytes)
    return key
  }

  /** Bytes that are costly to make: until somebody waits for `made`, there is only a guess of their size. */
  later(make: () => Promise<Buffer>, size: number) {
    const key = this.#next++
    let making: Promise<void> | undefined
    const keep = (bytes: Buffer) => {
      if (this.#promised.delete(key)) this.#write(key, bytes)
    }
    this.#promised.set(key, { size, make: () => (making ??= make().then(keep)) })
    return key
  }

  async made(key: number) {
    await this.#promised.get(key)?.make()
  }

  size(key: number) {
    const promised = this.#promised.get(key)
    if (promised) return promised.size
    return this.folder ? statSync(this.#path(key)).size : this.#bytes(key).length
  }

  /** A few bytes at once, for looking into a file. */
  slice(key: number, start: number, length: number): Buffer {
    if (!this.folder) return this.#bytes(key).subarray(start, start + length)
    const file = openSync(this.#path(key), 'r')
    try {
      const buffer = Buffer.alloc(length)
      return buffer.subarray(0, readSync(file, buffer, 0, length, start))
    } finally {
      closeSync(file)
    }
  }

  /** The bytes from start to end, both included. */
  stream(key: number, start: number, end: number): ReadableStream<Uint8Array> | Uint8Array<ArrayBuffer> {
    if (!this.folder) return new Uint8Array(this.#bytes(key).subarray(start, end + 1))
    return Readable.toWeb(createReadStream(this.#path(key), { start, end })) as ReadableStream<Uint8Array>
  }

  path(key: number) {
    return this.folder ? this.#path(key) : undefined
  }

  remove(key: number) {
    this.#promised.delete(key)
    if (this.folder) rmSync(this.#path(key), { force: true })
    else this.#memory.delete(key)
  }

  clear() {
    this.#promised.clear()
    this.#memory.clear()
    if (!this.folder) return
    rmSync(this.folder, { recursive: true, force: true })
    mkdirSync(this.folder, { recursive: true })
  }

  close() {
    this.#promised.clear()
    this.#memory.clear()
    if (this.folder) rmSync(this.folder, { recursive: true, force: true })
  }

  #write(key: number, bytes: Buffer) {
    if (this.folder) writeFileSync(this.#path(key), bytes)
    else this.#memory.set(key, bytes)
  }

  #bytes(key: number) {
    return this.#memory.get(key) ?? Buffer.alloc(0)
  }

  #path(key: number) {
    return join(this.folder ?? '', String(key))
  }
}
