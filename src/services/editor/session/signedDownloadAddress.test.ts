import { createHmac } from 'node:crypto'
import { expect, test } from 'vitest'
import { PHONE_NUMBER } from '@/testing/testApp'
import { testUser } from '@/testing/testUser'
import { signedDownloadAddress, type OssDownloadTicket } from './signedDownloadAddress'

const TICKET = {
  bucketName: 'media',
  endPoint: 'https://media.example.com/',
  dirPath: '配音/',
  randomName: 'a b.wav',
  temporaryAccessKey: { access: 'id', secret: 'secret', securitytoken: 'a+b' },
}

test('names are signed as they are, and encoded in the address', async () => {
  const signed = 'GET\n\n\n1201\n/media/配音/a b.wav?security-token=a+b'
  const signature = encodeURIComponent(createHmac('sha1', 'secret').update(signed).digest('base64'))
  expect(await signedDownloadAddress(TICKET, 1999)).toBe(
    `https://media.example.com/%E9%85%8D%E9%9F%B3/a%20b.wav?OSSAccessKeyId=id&Expires=1201&Signature=${signature}&security-token=a%2Bb`,
  )
})

test.each([
  { endPoint: 'example.com:8080' },
  { downloadEndPoint: 'example.com/path' },
  { bucketName: 'elsewhere.com/' },
  { dirPath: '../' },
  { temporaryAccessKey: { ...TICKET.temporaryAccessKey, secret: '' } },
])('a ticket with %o is refused', async (fields) => {
  await expect(signedDownloadAddress({ ...TICKET, ...fields }, 0)).rejects.toThrow('EDITOR_MEDIA_NOT_READY')
})

test('the local storage opens one file, to a right signature that is still in time', async () => {
  const { service, library } = testUser()
  const [own, other] = [service.addAsset(PHONE_NUMBER), service.addAsset('13900139000')]
  await expect(library.api(`/file/download/${other.originalFileS3Id}`)).rejects.toMatchObject({ code: 1004 })
  const ticket = await library.api<OssDownloadTicket>(`/file/download/${own.originalFileS3Id}`)
  const status = async (fields: object, time = Date.now()) =>
    (await service.fetch(await signedDownloadAddress({ ...ticket, ...fields }, time))).status
  expect([
    await status({}),
    await status({}, Date.now() - 1_202_000),
    await status({ temporaryAccessKey: { ...ticket.temporaryAccessKey, secret: 'guessed' } }),
    await status({ randomName: `${other.originalFileS3Id}.mp4` }),
  ]).toEqual([200, 403, 403, 403])
})
