import { expect, test } from './app'

test('a start that loses its files asks for them again, and so does a screen, which never reloads unasked', async ({
  app,
  page,
}) => {
  const lost = new Set<string>()
  let agentLost = true
  await page.route(/assets\/(app|style|zh-CN|AgentHost|AuthPage)/, (route) => {
    const address = route.request().url()
    const first = !lost.has(address)
    lost.add(address)
    return first || (agentLost && address.includes('AgentHost')) ? route.abort() : route.continue()
  })
  await app.open()
  const signIn = page.locator('.topbar .primary')
  await signIn.press('Enter')
  await app.inSheet('重试').press('Enter')
  await expect(page.locator('.auth-screen')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(signIn).toBeFocused()

  await app.tap('智能体')
  await expect(page.getByRole('heading', { name: '智能体' })).toBeVisible()
  await app.tap('重试')
  await expect(app.sheet).toContainText('重新加载')
  await app.inSheet('取消').click()
  agentLost = false
  await expect(page.locator('.agent-empty')).toBeVisible()
})

test('without a line every screen opens, and typed text is still there when it is back', async ({
  app,
  page,
  context,
}) => {
  await app.open()
  await app.signIn()
  await app.service.control('projects', { phone: app.phone, taskType: 1, seconds: 12 })
  await page.reload()
  await page.locator('.work-row').first().waitFor()
  await page.waitForFunction(() => {
    const loaded = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
    const files = loaded.filter(({ name }) => name.includes('/assets/'))
    const quiet = files.every(({ responseEnd }) => responseEnd < performance.now() - 1000)
    return quiet && files.some(({ name }) => name.includes('en-US'))
  })
  await context.setOffline(true)

  const tap = (selector: string) => page.locator(selector).first().click()
  const opens = async (...way: string[]) => {
    for (const selector of way) await tap(selector)
    await expect.soft(page.locator('main > :not(.screen-waiting)').first(), way.join(' ')).toBeVisible()
  }
  await opens('.work-row')
  await opens('.back-button')
  for (let tool = 1; tool <= 11; tool++) {
    await opens('.topbar .icon-button', `.all-tool:nth-child(${tool})`)
    await tap('.back-button, .nav-item')
  }
  for (const row of ['video', 'invite', 'invoice', 'coupon', 'developer']) {
    await opens('.avatar-button', `.account-menu-row:has(.icon-${row})`)
    await tap('.back-button')
    await tap('.back-button')
  }
  await opens('.avatar-button')
  for (const [row, language, greeting] of [
    [/^语言/, 'English', 'Benefits'],
    [/^Language/, '简体中文', '权益'],
  ] as const) {
    await app.tap(row)
    await app.inSheet(language).click()
    await expect(page.locator('main')).toContainText(greeting)
  }
  await tap('.back-button')
  await opens('.topbar .outline')
  await tap('.back-button')
  for (const tab of [2, 4, 3]) await opens(`.nav-item:nth-child(${tab})`)
  await app.tap('+ 上传素材')
  await expect(app.sheet).toContainText('视频')
  await page.keyboard.press('Escape')

  await app.openTool('文本转语音')
  const script = page.getByRole('textbox', { name: '文稿', exact: true })
  await script.fill('大家好。')
  await tap('.h5-settings-summary')
  await expect(app.sheet).toContainText('音色')
  await page.keyboard.press('Escape')
  await context.setOffline(false)
  await expect(script).toHaveValue('大家好。')

  // A new release has taken the editor's engine away.
  await page.route(/engine\.worker/, (route) => route.abort())
  await tap('.back-button')
  await tap('.nav-item')
  await tap('.work-row')
  await expect(app.sheet).toContainText('重新加载')
})
