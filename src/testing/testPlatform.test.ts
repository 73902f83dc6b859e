import { expect, test } from 'vitest'
import type { UploadTicket } from '@/platform/types'
import { createService } from './localService'
import { testPlatform } from './testPlatform'

test('a picked file reaches the service and becomes an asset', async () => {
  const service = createService()
  const { token } = service.signIn('13800138000')
  const phone = testPlatform(service)
  phone.pick({ name: 'clip.mp4', duration: 8 })
  const video = await phone.chooseVideo()
  await expect(phone.chooseVideo()).rejects.toThrow('USER_CANCELLED')

  const file = { name: video.name, format: video.format, size: video.size }
  const slot = await phone.request<UploadTicket>('/file/app-upload', 'POST', file, token, false)
  const complete = `/file/app-upload/${slot.result.fileId}/complete`
  expect((await phone.request(complete, 'POST', null, token, false)).code).not.toBe(0)
  const progress: number[] = []
  await phone.upload(slot.result, video.path, (percent) => progress.push(percent)).done
  expect(progress.at(-1)).toBe(100)
  expect(await phone.request(complete, 'POST', null, token, false)).toMatchObject({ code: 0 })
  // Sending it once more is answered 409, which counts as delivered.
  await phone.upload(slot.result, video.path, () => {}).done

  await expect(phone.upload(slot.result, 'phone-file:gone.mp4', () => {}).done).rejects.toThrow(
    '这个文件已不在手机里',
  )
})
