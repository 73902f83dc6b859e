import { App, expect, test } from './app'

test('a signed-in person stays signed in, and no storage shows the token', async ({ app, page }) => {
  await app.open()
  const credential = page.waitForRequest((request) => Boolean(request.headers()['wembix-token']))
  await app.signIn()
  const token = (await credential).headers()['wembix-token']!
  const stored = await page.context().storageState({ indexedDB: true })
  const session = await page.evaluate(() => JSON.stringify(sessionStorage))
  expect(JSON.stringify([stored, session])).not.toContain(token)
  await page.reload()
  await expect(page.locator('.account-strip')).toBeVisible()
})

test('a session that ends during an upload says so, and sign-in works at once', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.openTool('智能擦除')
  await app.pick(() => app.tap('点击上传文件'), 'interview.mp4')
  await app.service.fault({ method: 'POST', path: '/file/app-upload', effect: 'delay', ms: 3000 })
  await app.tap('上传视频')
  await app.service.expire(app.phone)
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await expect(page.locator('.auth-screen')).toContainText('登录已失效')
  await app.service.speed(1000)
  await app.fillSignIn()
  await expect(page.locator('.account-strip')).toBeVisible()
  await expect(page.locator('.notice-bar')).toBeHidden()
})

test('a second person finds nothing of the first', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.openTool('智能擦除')
  await app.uploadVideo()
  await app.confirm()
  await expect(page.locator('.work-row')).toHaveCount(1)
  await app.openTool('智能擦除')
  await app.uploadVideo()

  await page.goto(app.origin)
  await app.tap('我的账号')
  await app.tap('退出登录')
  await page.locator('.native-sheet').getByRole('button', { name: '确认' }).click()
  await app.signIn(`${Number(app.phone) + 50_000_000}`)
  await expect(page.getByText('还没有作品')).toBeVisible()
  await app.openTool('智能擦除')
  await expect(page.getByText('点击上传文件')).toBeVisible()
  await app.tap('返回')
  await app.openTool('视频翻译')
  await app.tap(/从素材库选择/)
  await expect(page.locator('.native-sheet')).not.toContainText('video.mp4')
})

test('signing out ends the session at once in every tab, though the service hears nothing of it', async ({
  app,
  page,
  context,
}) => {
  await app.open()
  await app.signIn()
  const other = new App(await context.newPage(), app.origin)
  await other.open()
  await other.tap('我的账号')
  await other.tap('开发者 / API 密钥')
  await other.tap('创建密钥')
  await other.inSheet('确认').click()
  await expect(other.sheet.locator('.code-text')).toBeVisible()

  await app.tap('我的账号')
  await app.service.fault({ method: 'GET', path: '/login/logout', effect: 'delay', ms: 60_000 })
  await app.tap('退出登录')
  await app.inSheet('确认').click()
  await expect(page.locator('.topbar .primary')).toBeVisible()
  await expect(other.page.locator('.auth-screen')).toBeVisible()
  await expect(other.page.locator('.code-text')).toBeHidden()
  await page.reload()
  await expect(page.locator('.topbar .primary')).toBeVisible()
})
