import { expect, test, vi } from 'vitest'
import { signedInApp } from '@/testing/testApp'

test('what arrived before an upload was cancelled is listed at once, and the list keeps its place from then on', async () => {
  const { app, phone } = await signedInApp()
  const { library, mediaImport } = app.models
  phone.pick({ name: 'a.mp4' }, { name: 'b.mp4' })
  await app.assets.importMedia('video')
  const { request } = phone
  let answer: (() => void) | undefined
  const answered = new Promise<void>((resolve) => (answer = resolve))
  phone.request = (path, ...rest) =>
    path.endsWith('/media-asset') && mediaImport.files[0]!.state === 'done'
      ? answered.then(() => request(path, ...rest))
      : request(path, ...rest)
  const uploaded = app.assets.uploadMedia()
  await vi.waitFor(() => expect(mediaImport.files[1]!.state).toBe('uploading'))
  mediaImport.cancel()
  app.assets.closeImport()
  await vi.waitFor(() => expect(library.assets.records[0]!.name).toBe('a.mp4'))
  expect(mediaImport.busy).toBe(true)
  const { records } = library.assets
  answer!()
  await uploaded
  expect(library.assets.records).toBe(records)
  app.navigation.hide()
})
