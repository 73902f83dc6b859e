import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { Hono } from 'hono'
import { contentType, FILES_PATH } from '../Files.ts'
import type { StoredFile } from '../records.ts'
import type { ServiceEnv } from '../replies.ts'
import type { Sandbox } from '../Sandbox.ts'

const BUCKET = 'wembix-media'
const END_POINT = 'storage.invalid'
/** No network knows this host: the app takes its addresses to the local service. */
export const STORAGE_HOST = `${BUCKET}.${END_POINT}`
const FOLDER = '/objects/signed'
const KEY_LIFE_MS = 3600_000

const random = () => randomBytes(24).toString('base64')

/** Temporary keys, each of which opens one file to whoever signs its address. */
export class SignedDownloads {
  readonly #keys = new Map<string, { file: StoredFile; access: string; secret: string; expires: number }>()

  ticket(file: StoredFile) {
    const [access, secret, securitytoken] = [random(), random(), random()]
    this.#keys.set(securitytoken, { file, access, secret, expires: Date.now() + KEY_LIFE_MS })
    return {
      bucketName: BUCKET,
      endPoint: `https://${END_POINT}`,
      dirPath: `${FILES_PATH}${FOLDER}/`.slice(1),
      randomName: objectName(file),
      temporaryAccessKey: { access, secret, securitytoken },
    }
  }

  /** The file of an address that is rightly signed and still in time. */
  opened(name: string, query: Record<string, string | undefined>) {
    const { OSSAccessKeyId, Expires, Signature = '', 'security-token': token = '' } = query
    const key = this.#keys.get(token)
    if (!key || key.access !== OSSAccessKeyId || name !== objectName(key.file)) return undefined
    if (!(Date.now() <= Math.min(key.expires, Number(Expires) * 1000))) return undefined
    const signed = `GET\n\n\n${Expires}\n/${BUCKET}${FILES_PATH}${FOLDER}/${name}?security-token=${token}`
    const expected = createHmac('sha1', key.secret).update(signed).digest()
    const given = Buffer.from(Signature, 'base64')
    return given.length === expected.length && timingSafeEqual(given, expected) ? key.file : undefined
  }
}

const objectName = (file: StoredFile) => `${file.id}.${file.format}`

/** The part of the object storage that answers signed addresses. */
export function signedDownloadRoutes(sandbox: Sandbox) {
  return new Hono<ServiceEnv>().get(`${FOLDER}/:name`, async (context) => {
    const file = sandbox.part(SignedDownloads).opened(context.req.param('name'), context.req.query())
    if (!file?.data) return context.text('The signature is wrong or has expired', 403)
    await sandbox.bytes.made(file.data)
    const size = sandbox.bytes.size(file.data)
    const headers = {
      'content-type': contentType(file.format),
      'content-length': String(size),
      'x-content-type-options': 'nosniff',
      'cache-control': 'no-store',
    }
    return new Response(sandbox.bytes.stream(file.data, 0, size - 1), { headers })
  })
}
