/** Where a file lies in the object storage, with a temporary key for this one download. It is never stored. */
export interface OssDownloadTicket {
  bucketName: string
  endPoint: string
  downloadEndPoint?: string | null
  /** The object's folder, with its trailing "/". */
  dirPath?: string | null
  randomName: string
  temporaryAccessKey: { access: string; secret: string; securitytoken: string }
}

const VALID_SECONDS = 1200
const HOST = /^[a-z\d.-]+$/i

/** The address that fetches the ticket's file, signed in the storage's query scheme. */
export async function signedDownloadAddress(ticket: OssDownloadTicket | null, nowMs: number) {
  const { bucketName: bucket, randomName, dirPath, downloadEndPoint, endPoint } = ticket ?? {}
  const { access, secret, securitytoken: token } = ticket?.temporaryAccessKey ?? {}
  const host = (downloadEndPoint || endPoint || '').replace(/^https?:\/\//i, '').replace(/\/+$/, '')
  const key = `${dirPath ?? ''}${randomName}`
  const segments = key.split('/')
  const safe = HOST.test(host) && !segments.includes('.') && !segments.includes('..')
  if (!access || !secret || !token || !bucket || !HOST.test(bucket) || !randomName || !safe) {
    throw new Error('EDITOR_MEDIA_NOT_READY')
  }

  const expires = Math.floor(nowMs / 1000) + VALID_SECONDS
  const signature = await hmacSha1(secret, `GET\n\n\n${expires}\n/${bucket}/${key}?security-token=${token}`)
  const query = Object.entries({
    OSSAccessKeyId: access,
    Expires: expires,
    Signature: signature,
    'security-token': token,
  })
    .map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    .join('&')
  const bucketHost = host.startsWith(`${bucket}.`) ? host : `${bucket}.${host}`
  return `https://${bucketHost}/${segments.map(encodeURIComponent).join('/')}?${query}`
}

/** In Base64. */
async function hmacSha1(secret: string, text: string) {
  const utf8 = new TextEncoder()
  const key = await crypto.subtle.importKey(
    'raw',
    utf8.encode(secret),
    { name: 'HMAC', hash: 'SHA-1' },
    false,
    ['sign'],
  )
  return btoa(
    String.fromCharCode(...new Uint8Array(await crypto.subtle.sign('HMAC', key, utf8.encode(text)))),
  )
}
