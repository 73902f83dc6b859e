import { readFile } from 'node:fs/promises'
import jsQR from 'jsqr'
import { App, expect, test } from './app'

const tab = (app: App, name: string) => app.page.getByRole('tab', { name }).click()

async function openAccount(app: App, theme = 'light') {
  await app.open({ theme })
  await app.signIn()
  await app.tap('我的账号')
  await app.look('.account-hero')
}

/** Asks for the code of the open sheet and types it. */
async function enterCode(app: App, to: string) {
  await app.inSheet('获取验证码').click()
  await expect(app.sheet.getByRole('button', { name: /^\d+s$/ })).toBeDisabled()
  const [message] = await app.service.control<{ code: string }[]>(`inbox?to=${to}`)
  await app.sheet.locator('[autocomplete=one-time-code]').fill(message!.code)
}

test('a plan is bought with a coupon, and its invoice opens as a PDF', async ({ app, page }) => {
  await page.addInitScript(() => Object.defineProperty(navigator, 'pdfViewerEnabled', { value: false }))
  await openAccount(app)
  await app.tap('我的优惠券')
  await page.getByLabel('输入兑换码').fill('save10')
  await app.tap('兑换')
  await app.look('.coupon')
  await app.tap('去使用')
  await app.look('.pricing-native-card')
  await app.tap('选择套餐')
  await app.look('.channel')
  await app.inSheet('微信支付').click()
  await app.tap('支付 ¥29.00')
  await expect(app.sheet).toContainText('当前可用合计 5,900 积分')
  await expect(app.sheet).toBeFocused()
  await app.look('.order-state')
  await app.inSheet('确认').click()
  await expect(page.getByRole('region', { name: '基础版' })).toContainText('当前套餐')
  await expect(page.locator('.coupon-applied')).toBeHidden()

  await app.tap('我的账号')
  await app.tap('权益明细')
  await tab(app, '购买')
  await app.look('.ledger-card:has-text("¥ 29.00")')
  await app.tap('日期')
  await app.look('.native-sheet')
  await page.keyboard.press('Escape')
  await app.tap('返回')
  await app.tap('发票')
  await page.getByRole('checkbox').click()
  await app.look('.order')
  await app.tap('下一步')
  await page.getByLabel('企业名称').fill('晚秋影像')
  await page.getByLabel('税号').fill('91330100TEST')
  await page.getByLabel('收票邮箱').fill('finance@example.com')
  await app.look('.text-field')
  await app.tap('下一步')
  await app.look('.info-card')
  await app.service.speed(1e6)
  await app.tap('提交申请')
  await app.tap('查看开票记录')
  await app.look('.invoice')
  const download = page.waitForEvent('download')
  await app.tap('下载发票')
  expect(await readFile(await (await download).path(), 'latin1')).toMatch(/^%PDF-.*\/Count 1 .*%%EOF\n$/s)
  await tab(app, '发票抬头')
  await app.tap('新增抬头')
  await app.look('.native-sheet')
})

test('an order outlasts a reload at the cashier, and once it is closed buying works again', async ({
  app,
  page,
}) => {
  const payWithAlipay = async () => {
    await app.tap('选择套餐')
    await page.getByRole('radio', { name: '支付宝支付' }).click()
    await app.inSheet('支付宝支付').click()
    await app.look('.dialog-sheet')
  }
  await openAccount(app, 'dark')
  await app.tap('查看套餐')
  await payWithAlipay()
  await page.reload()
  await app.tap('我的账号')
  await app.tap('查看套餐')
  await app.look('.pending-card')
  await app.tap('选择套餐')
  await app.look('.order-state')
  await app.inSheet('关闭本次支付').click()
  await payWithAlipay()
  await app.tap('支付 ¥39.00')
  await expect(app.sheet).toContainText('支付成功')
  expect((await app.service.state(app.phone)).balance).toBe(5900)
  await page.keyboard.press('Escape')
  await app.tap('选择套餐')
  await expect(app.sheet).toContainText('支付方式')
})

test('the code on the saved poster scans and leads to the sign-up', async ({ app, page }) => {
  await openAccount(app)
  await app.tap('邀请有礼')
  await app.look('.invite-native-qr')
  const download = page.waitForEvent('download')
  await app.tap('保存海报')
  const png = await readFile(await (await download).path(), 'base64')
  const { pixels, width, height } = await page.evaluate(async (base64) => {
    const picture = Object.assign(new Image(), { src: `data:image/png;base64,${base64}` })
    await picture.decode()
    // As small as a messenger passes it on.
    const size = { width: Math.round(picture.width / 2), height: Math.round(picture.height / 2) }
    const brush = new OffscreenCanvas(size.width, size.height).getContext('2d')!
    brush.drawImage(picture, 0, 0, size.width, size.height)
    return { ...size, pixels: brush.getImageData(0, 0, size.width, size.height).data }
  }, png)
  const link = jsQR(pixels, width, height)!.data
  expect(link).toMatch(/\/signup\?ref=WB\w+&utm_source=gift_card/)
  expect((await page.request.get(link)).ok()).toBe(true)
})

test('an API key is made, copied and revoked, and never stored', async ({ app, page, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  await openAccount(app)
  await app.tap('开发者 / API 密钥')
  await app.tap('创建密钥')
  await app.inSheet('确认').click()
  await app.inSheet('复制').click()
  await app.look('.notice-bar')
  const key = await page.evaluate(() => navigator.clipboard.readText())
  await expect(app.sheet.locator('.code-text')).toHaveText(key)
  await app.inSheet('确认').click()
  await app.look('.api-key')
  await expect(page.locator('.app-frame')).not.toContainText(key)
  expect(JSON.stringify(await context.storageState({ indexedDB: true }))).not.toContain(key)
  await app.tap('停用')
  await app.inSheet('确认').click()
  await expect(page.getByText('还没有 API 密钥')).toBeVisible()
  await tab(app, '调用限额')
  await app.look('table')
  await tab(app, '调用记录')
  await app.look('.empty-state')
})

test('an account made through WeChat gets a phone number and a password, and is closed', async ({
  app,
  page,
}) => {
  await app.open()
  await app.tap('登录 / 注册')
  await page.locator('.auth-consent').click()
  await app.tap('微信登录')
  await app.tap('允许')
  await app.look('.portrait-options')
  await page.keyboard.press('Escape')
  await app.tap('短剧')
  await app.skipQuestionnaire()

  await app.tap('我的账号')
  await app.tap('账号安全')
  await app.look('.sign-in-way')
  await expect(app.sheet.getByRole('button', { name: '解除绑定' })).toBeDisabled()
  await app.tap('绑定手机号')
  await page.getByLabel('手机号', { exact: true }).fill(`+86 ${app.phone}`)
  await enterCode(app, app.phone)
  await app.look('.code-field')
  await app.inSheet('确认').click()
  await expect(app.sheet).toBeHidden()

  await page.reload()
  await app.tap('我的账号')
  await app.tap('设置密码')
  await enterCode(app, app.phone)
  await page.getByLabel('新密码', { exact: true }).fill('Lantern42')
  await page.getByLabel('确认新密码').fill('lantern42')
  await app.inSheet('设置密码').click()
  await app.look('.native-sheet .error-text')
  await page.getByLabel('确认新密码').fill('Lantern42')
  await app.inSheet('设置密码').click()
  await expect(page.getByRole('button', { name: '修改密码' })).toBeVisible()

  await app.tap('账号安全')
  await app.tap('注销账号')
  await enterCode(app, app.phone)
  await page.getByRole('checkbox').click()
  await app.look('.warnings')
  await app.tap('确认注销')
  await expect(page.locator('.auth-screen')).toBeVisible()
  expect((await app.service.state(app.phone)).ledger).toEqual([])
})

test('a deleted account leaves nothing on the phone, not even what another tab has yet to write', async ({
  app,
  context,
}) => {
  const records = async () =>
    JSON.stringify(await context.storageState({ indexedDB: true })).match(/wembix-app-\w+:\d+/g)
  await app.service.control('fill', { phone: app.phone, rows: 3 })
  await openAccount(app)
  const other = new App(await context.newPage(), app.origin)
  await other.open()
  await other.page.locator('.work-row').click()
  await other.page.locator('.editor-cue-time').first().click()
  const field = other.page.getByRole('textbox', { name: '字幕 1' })
  await field.fill('one')
  await expect.poll(records).not.toBeNull()

  await app.tap('账号安全')
  await app.tap('注销账号')
  await enterCode(app, app.phone)
  await app.page.getByRole('checkbox').click()
  await field.fill('two')
  await app.inSheet('确认注销').click()
  await expect(other.page.locator('.auth-screen')).toBeVisible()
  await other.page.reload()
  await expect.poll(records).toBeNull()
})
