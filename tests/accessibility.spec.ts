import { expect, test } from './app'

for (const theme of ['light', 'dark']) {
  test(`every screen can be read and used in the ${theme} theme`, async ({ app, page }) => {
    test.slow()
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await app.open({ theme })
    const tap = (selector: string) => page.locator(selector).first().click()
    const { look } = app
    const lookAtSheet = async (opener: string, shown = '.native-sheet') => {
      await tap(opener)
      await look(shown)
      await page.keyboard.press('Escape')
      await expect(page.locator(shown)).toHaveCount(0)
    }

    await look('.empty-state')
    await lookAtSheet('.topbar .icon-button', '.bottom-sheet')
    await tap('.topbar .primary')
    await tap('.auth-submit')
    await look('.auth-error')
    await lookAtSheet('.auth-region')
    await lookAtSheet('.auth-agreement .auth-link', '.legal-reader')
    await tap('.auth-tab:nth-child(2)')
    await tap('.auth-field-meta .auth-link')
    await look('#auth-confirmation')
    await page.goto(app.origin)
    await app.signIn()

    for (const tool of ['视频翻译', '视频换脸', '口型同步', '智能擦除']) {
      await app.openTool(tool)
      await look('.media-source-bar')
      if (tool === '视频翻译') {
        await lookAtSheet('.task-language-row .outline', '.bottom-sheet')
        await lookAtSheet('.h5-settings-summary')
        await lookAtSheet('.media-source-library')
      }
      if (tool !== '智能擦除') await tap('.back-button')
    }
    await app.uploadVideo()
    await look('.h5-cost-line')
    await lookAtSheet('.h5-submit-button', '.confirm-sheet')
    await app.confirm()
    await look('.work-row')
    await tap('.work-row')
    await look('.detail-title')
    await tap('.back-button')

    await tap('.avatar-button')
    await look('.account-hero')
    await lookAtSheet('.account-menu-row:has(.icon-theme)')
    await tap('.account-menu-row:has(.icon-video)')
    await look('.native-work-card')
    await lookAtSheet('.work-cover-menu')
    await tap('.nav-item:nth-child(3)')
    await look('.native-asset-card, .empty-state')
    await tap('.nav-item:nth-child(2)')
    await look('.agent-empty')
  })
}

test('the innermost sheet closes first, however it is closed, and gives the focus back', async ({
  app,
  page,
}) => {
  const sheets = page.locator('.native-sheet')
  const ways: [way: string, close: () => Promise<unknown>][] = [
    ['Escape', () => page.keyboard.press('Escape')],
    ['back key', () => page.evaluate(() => history.back())],
    ['tap outside', () => page.mouse.click(195, 20)],
    ['its button', () => sheets.last().getByRole('button', { name: '关闭' }).click()],
  ]
  await app.open()
  await app.signIn()
  await app.openTool('视频翻译')
  const library = page.locator('.media-source-library')
  const groups = sheets.locator('.group-trigger')
  for (const [way, close] of ways) {
    await library.press('Enter')
    await groups.press('Enter')
    await expect(sheets).toHaveCount(2)
    for (let step = 0; step < 8; step++) {
      await page.keyboard.press('Tab')
      await expect(page.locator('.page-scroll :focus, .asset-picker :focus')).toHaveCount(0)
    }
    await close()
    await expect(groups, way).toBeFocused()
    await expect(sheets).toHaveCount(1)
    await close()
    await expect(library, way).toBeFocused()
    await expect(sheets).toHaveCount(0)
  }
  await expect(page.getByRole('heading', { name: '视频翻译' })).toBeVisible()
})
