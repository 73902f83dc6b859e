import { expect, test } from './app'

test('the built page opens under its policy without an error', async ({ app, page }) => {
  const errors: string[] = []
  page.on('console', (message) => message.type() === 'error' && errors.push(message.text()))
  page.on('pageerror', (error) => errors.push(error.message))
  await app.open()
  await app.signIn()
  await app.openTool('智能擦除')
  expect(errors).toEqual([])
})

test('a video is picked, priced, erased, played and saved', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.openTool('智能擦除')
  await app.uploadVideo()
  await app.confirm()
  await expect(page.locator('.work-row')).toContainText('处理中')

  await app.service.speed(1000)
  await page.locator('.work-row').click()
  await expect(page.locator('.detail-title-row')).toContainText('已完成', { timeout: 15_000 })
  const video = page.locator('.result-video')
  await expect
    .poll(() => video.evaluate((element: HTMLVideoElement) => element.readyState))
    .toBeGreaterThan(0)

  await app.tap('保存')
  const download = page.waitForEvent('download')
  await app.tap('保存到相册')
  expect((await download).suggestedFilename()).toMatch(/\.mp4$/)
  expect((await app.service.state(app.phone)).tasks).toHaveLength(1)
})
