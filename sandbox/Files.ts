import { randomBytes } from 'node:crypto'
import type { UploadTicket } from '../src/platform/types.ts'
import type { AssetKind } from '../src/session/records.ts'
import { ByteStore } from './ByteStore.ts'
import { serviceTime } from './clock.ts'
import { headerFacts } from './media/headerFacts.ts'
import type { MediaFacts, StoredFile, User } from './records.ts'
import { Refusal } from './refusals.ts'

export const FILES_PATH = '/sandbox-files'
const TICKET_LIFE = 3600_000
const ADDRESS_LIFE = 3600_000
export const MEGABYTE = 1_048_576
export const STORAGE_BYTES = 20 * 1024 * MEGABYTE

const TYPES: Record<string, string> = {
  mp4: 'video/mp4',
  m4v: 'video/mp4',
  mov: 'video/quicktime',
  webm: 'video/webm',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  flac: 'audio/flac',
  ogg: 'audio/ogg',
  opus: 'audio/ogg',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
}

interface Address {
  token: string
  fileId: number
  filename: string
  expires: number
}

export const contentType = (format: string) => TYPES[format] ?? 'application/octet-stream'

export function kindOfFormat(format: string): AssetKind | undefined {
  return TYPES[format]?.split('/')[0] as AssetKind | undefined
}

/** The users' files: upload slots, their bytes, and the addresses that lend them out for a while. */
export class Files {
  /** What is known of videos and sounds, by their bytes. */
  readonly facts = new Map<number, MediaFacts>()
  readonly #files = new Map<number, StoredFile>()
  #common = new Map<string, StoredFile>()
  #uploads = new Map<string, { fileId: number; expires: number }>()
  #addresses = new Map<string, Address>()

  constructor(
    readonly bytes: ByteStore,
    private readonly nextId: () => number,
  ) {}

  of(user: User) {
    return [...this.#files.values()].filter((file) => file.owner === user.id)
  }

  used(user: User) {
    return this.of(user).reduce((sum, file) => sum + (file.data ? file.size : 0), 0)
  }

  find(user: User, id: number) {
    const file = this.#files.get(id)
    return file?.owner === user.id ? file : undefined
  }

  get(user: User, id: number) {
    const file = this.find(user, id)
    if (!file) throw new Refusal('notFound')
    return file
  }

  factsOf({ data = 0, format }: StoredFile) {
    return this.facts.get(data) ?? headerFacts(this.bytes, data, format)
  }

  /** A slot for a file that will be sent. */
  reserve(user: User, file: Pick<StoredFile, 'name' | 'format' | 'kind' | 'size'>) {
    if (this.used(user) + file.size > STORAGE_BYTES) throw new Refusal('storageFull')
    return this.#add({ ...file, id: this.nextId(), owner: user.id })
  }

  /** A file that the service made itself. */
  add(user: User, name: string, format: string, bytes: Buffer) {
    return this.share(user, name, format, this.bytes.put(bytes))
  }

  /** A file of the service's own, made when it is first needed and shared by everybody. */
  common(name: string, make: () => Buffer) {
    const existing = this.#common.get(name)
    if (existing) return existing
    const [format = ''] = name.split('.').slice(-1)
    const data = this.bytes.put(make())
    const file = { id: this.nextId(), owner: 0, name, format, kind: kindOfFormat(format) ?? 'image', data }
    const added = this.#add({ ...file, size: this.bytes.size(data) })
    this.#common.set(name, added)
    return added
  }

  /** A file whose bytes another one already holds. */
  share(user: User, name: string, format: string, data: number) {
    const kind = kindOfFormat(format) ?? 'image'
    return this.#add({
      id: this.nextId(),
      owner: user.id,
      name,
      format,
      kind,
      size: this.bytes.size(data),
      data,
    })
  }

  remove(file: StoredFile) {
    this.#files.delete(file.id)
    const shared = [...this.#files.values()].some(({ data }) => data === file.data)
    if (file.data && !shared) this.bytes.remove(file.data)
  }

  ticket(file: StoredFile, origin: string): UploadTicket {
    const expires = Date.now() + TICKET_LIFE
    const policy = randomBytes(24).toString('base64url')
    this.#uploads.set(policy, { fileId: file.id, expires })
    return {
      fileId: file.id,
      url: `${origin}${FILES_PATH}/upload`,
      formData: { key: `app/${file.id}`, policy },
      expiresAt: serviceTime(expires),
      complete: file.data !== undefined,
    }
  }

  /** The file that the fields of an upload form speak for. */
  uploadTarget(policy: string | undefined) {
    const upload = this.#uploads.get(policy ?? '')
    if (!upload || upload.expires < Date.now()) return undefined
    return this.#files.get(upload.fileId)
  }

  /** An unguessable address that works for a while; asked again soon, the same one. */
  address(file: StoredFile, origin: string, filename = '') {
    const now = Date.now()
    const key = `${file.id} ${filename}`
    let address = this.#addresses.get(key)
    if (!address || address.expires - now < ADDRESS_LIFE / 2) {
      address = {
        token: randomBytes(24).toString('base64url'),
        fileId: file.id,
        filename,
        expires: now + ADDRESS_LIFE,
      }
      this.#addresses.set(key, address)
      this.#addresses.set(address.token, address)
    }
    const shown = filename || `${file.id}.${file.format}`
    return `${origin}${FILES_PATH}/${address.token}/${encodeURIComponent(shown)}`
  }

  /** The file behind an address, and the name to save it under. */
  lent(token: string) {
    const address = this.#addresses.get(token)
    if (!address || address.token !== token || address.expires < Date.now()) return undefined
    const file = this.#files.get(address.fileId)
    return file?.data ? { file, data: file.data, filename: address.filename } : undefined
  }

  #add(file: StoredFile) {
    this.#files.set(file.id, file)
    return file
  }
}
