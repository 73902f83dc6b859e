import { createServer } from 'vite'
import { expect, test } from './app'

test('the microphone is recorded as a WAV that can be graded', async ({ page }, { workerIndex }) => {
  // A development server serves single modules, so the test gets the very recorder that the page has.
  const port = 4300 + workerIndex
  const server = await createServer({ logLevel: 'error', server: { port, hmr: false } })
  await server.listen()
  // An empty page: the app would be starting up beside the recording, and the server may reload it.
  const [origin] = server.resolvedUrls!.local
  await page.route(origin!, (route) => route.fulfill({ contentType: 'text/html', body: '' }))
  await page.goto(origin!)
  const [media, grade] = await page.evaluate(async (address) => {
    // As an older Firefox does, which takes a microphone only at the device's own rate.
    const { sampleRate } = new AudioContext()
    window.AudioContext = class extends AudioContext {
      override createMediaStreamSource(microphone: MediaStream) {
        if (this.sampleRate !== sampleRate) throw new DOMException('', 'NotSupportedError')
        return super.createMediaStreamSource(microphone)
      }
    }
    const module = (await import(address)) as typeof import('../src/platform/devicePlatform')
    const { recordAudio, inspectAudio } = module.devicePlatform
    const recording = recordAudio!(() => setTimeout(() => recording.stop(), 3000))
    const recorded = await recording.done
    return [recorded, await inspectAudio!(recorded)] as const
  }, '/src/platform/devicePlatform.ts')
  await server.close()

  expect(media.duration).toBeGreaterThan(1)
  const bytesASecond = 16_000 * 2
  expect(media.size).toBe(44 + media.duration * bytesASecond)
  expect(grade).toMatchObject({ durationSec: media.duration, level: 'block' })
  expect(grade!.rmsDbfs).toBeGreaterThan(-42)
})
