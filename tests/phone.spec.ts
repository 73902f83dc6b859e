import { expect, test } from './app'

test('the back key goes back page by page without making entries that a browser would skip', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.tap('查看全部')
  await app.tap('我的账号')
  await page.evaluate(() => (history.pushState = () => reportError(new Error('an entry without a tap'))))
  page.on('pageerror', (error) => expect.soft(error).toBeUndefined())
  for (const shown of ['.search-field', '.tool-grid']) {
    await page.evaluate(() => history.back())
    await expect(page.locator(shown)).toBeVisible()
    await page.waitForFunction(() => history.state)
  }
})

test('files without a picture are refused in words; a video that cannot be shown here is still priced', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.openTool('视频换脸')
  const notice = page.locator('.notice-bar')
  await app.pick(() => app.tap('点击上传文件'), '../../tests/files/sound-only.mp4')
  await expect(notice).toContainText('没有画面')
  await app.pick(() => app.tap('点击上传文件'), '../../tests/files/hevc.mp4')
  await page.locator('.task-source-summary').click()
  await expect(
    page.getByText('这里无法显示这个视频的画面').or(page.locator('.task-source-preview')),
  ).toBeVisible()
  await expect(page.locator('.h5-cost-line b')).toHaveText(/\d/)
  await app.pick(() => app.tap('点击上传文件'), '../../tests/files/text.png')
  await expect(notice).toContainText('没有画面')
})

test('an upload that stands still ends as a time-out and frees the app', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.openTool('智能擦除')
  await app.pick(() => app.tap('点击上传文件'), 'interview.mp4')
  await page.clock.install()
  const stalled = new Promise(
    (resolve) =>
      void page.route(
        (url) => !url.pathname.startsWith('/wembix/'),
        (route) => (route.request().method() === 'POST' ? resolve(route) : route.continue()),
      ),
  )
  await app.tap('上传视频')
  await stalled
  await page.clock.fastForward(61_000)
  await expect(page.locator('.notice-bar')).toContainText('超时')
  await expect(page.locator('.back-button')).toBeEnabled()
})

test('a date of the works filter can be typed', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.tap('查看全部')
  await app.tap(/筛选/)
  await page.locator('input[type=date]').first().focus()
  await page.keyboard.type('03042026')
  await expect(page.locator('.date-picker').first()).toContainText(/2026-0[34]-0[34]/)
})
