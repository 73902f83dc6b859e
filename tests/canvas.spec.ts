import type { Locator, Page } from '@playwright/test'
import { expect, test, type App } from './app'

const boxOf = async (page: Page, key: string) => (await page.locator(`[data-node=${key}]`).boundingBox())!

async function newCanvas(app: App) {
  await app.service.speed(1000)
  await app.look('.canvas-template')
  await app.tap('新建画布')
  await app.page.keyboard.type('新片')
  await app.inSheet('新建画布').click()
}

async function addNode(app: App, name: string) {
  await app.tap('添加节点')
  await app.look('.palette')
  await app.inSheet(name).click()
}

async function drag({ mouse }: Page, { x, y }: { x: number; y: number }) {
  await mouse.move(x + 60, y + 60)
  await mouse.down()
  await mouse.move(x + 90, y + 140, { steps: 4 })
  await mouse.up()
}

/** Turns the phone, which still shows a node, and turns it back. */
async function turn(page: Page) {
  const upright = page.viewportSize()!
  await page.setViewportSize({ width: upright.height, height: upright.width })
  await expect(page.locator('.canvas-node').first()).toBeInViewport({ ratio: 0.5 })
  await page.setViewportSize(upright)
}

async function quote(app: App) {
  await app.tap('保存并运行')
  await app.tap('查看预估积分')
  await app.look('.quote-price')
}

async function expectOutputToPlay(app: App) {
  await app.inSheet('查看结果').click()
  const video = app.sheet.locator('video')
  await expect
    .poll(() => video.evaluate((element: HTMLVideoElement) => element.readyState))
    .toBeGreaterThan(0)
  await app.inSheet('关闭').click()
}

test('a canvas is built by finger, and run through a pick to a video', async ({ app, page }) => {
  await app.open()
  await app.openTool('创作画布')
  await page.locator('.asset-guest .primary').click()
  await app.fillSignIn()
  await newCanvas(app)
  await addNode(app, '图片生成')
  await page.getByLabel('备选张数').fill('2')
  await page.getByLabel('画面描述').fill('海边的灯塔')
  await app.look('.param-field')
  await app.inSheet('关闭').click()
  await addNode(app, '视频生成')
  await page.getByLabel('画面描述').fill('镜头缓慢推进')
  await app.service.fault({ method: 'POST', path: '/file/app-upload/media', effect: 'refuse', skip: 1 })
  await app.pick(() => app.inSheet('上传图片').click(), 'citrus.jpg', 'host.jpg')
  await app.sheet.locator('.import-failed').waitFor()
  await app.pick(() => app.inSheet('图片').click(), 'portrait.jpg')
  await expect(page.locator('.canvas-row')).toHaveText([/citrus/, /portrait/])
  await app.pick(() => app.inSheet('上传视频').click(), 'dunes.mp4')
  await expect(page.locator('.canvas-row')).toHaveText([/citrus/, /portrait/, /dunes/])
  await app.inSheet('关闭').click()

  await page.locator('.port-out').first().tap()
  await app.look('.connect-hint')
  await page.locator('[data-node=step2]').tap()
  await app.look('.refusal')
  await app.inSheet('参考图').click()

  const screen = await page.context().newCDPSession(page)
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...places: number[]) =>
    screen.send('Input.dispatchTouchEvent', { type, touchPoints: places.map((x, id) => ({ x, y: 200, id })) })
  await touch('touchStart', 60, 260)
  await touch('touchMove', 85, 235)
  await touch('touchEnd')
  await expect.poll(async () => (await boxOf(page, 'step1')).width).toBe(180)
  await app.look('.canvas-node')

  await quote(app)
  await app.tap('确认并运行')
  await page.getByRole('radio', { name: '图片 2' }).click({ timeout: 20_000 })
  await app.look('.run-images')
  await app.inSheet('用这张继续').click()
  await expectOutputToPlay(app)
  const download = page.waitForEvent('download')
  await app.sheet.getByRole('button', { name: '下载' }).first().click()
  expect((await download).suggestedFilename()).toBe('step1-2-新片.png')
})

test('a tap on a dot of the board is meant for it, however close the next one lies', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.openTool('创作画布')
  await page.locator('.canvas-template').nth(1).click()
  await turn(page)
  const output = page.locator('[data-node=lipSync] ~ .port-out')
  const input = page.locator('[data-node=faceSwap] ~ .port-in')
  while (await output.isHidden()) await app.tap('放大')
  const tapMiddle = async (dot: Locator) => {
    const { x, y, width, height } = (await dot.boundingBox())!
    await page.touchscreen.tap(x + width / 2, y + height / 2)
  }
  await tapMiddle(output)
  await expect(output).toHaveAttribute('aria-pressed', 'true')
  await tapMiddle(input)
  await expect(app.sheet).toContainText('第 3 步')
})

test('a canvas is built by mouse; its lost launch is found after a reload, and waits for a region', async ({
  app,
  page,
}) => {
  await app.open({ theme: 'dark' })
  await app.signIn()
  await app.openTool('创作画布')
  await newCanvas(app)
  await addNode(app, '视频')
  await app.pick(() => app.inSheet('从手机上传').click(), 'street.mp4')
  await expect(page.locator('.canvas-row')).toHaveText('street.mp4')
  await app.service.fault({ method: 'POST', path: '/file/app-upload/media', effect: 'refuse', skip: 1 })
  await app.pick(() => app.inSheet('从手机上传').click(), 'dunes.mp4', 'host.mp4')
  await app.sheet.locator('.import-failed').waitFor()
  await expect(page.locator('.canvas-row')).toHaveText('street.mp4')
  await app.inSheet('删除 host.mp4').click()
  await expect(page.locator('.canvas-row')).toHaveText('dunes.mp4')
  await app.inSheet('关闭').click()
  await turn(page)
  await addNode(app, '智能擦除')
  await app.inSheet('擦除方式: 自动识别').click()
  await app.inSheet('手动框选').click()
  await app.inSheet('连接输入').click()
  await app.inSheet('视频').click()
  await app.inSheet('源素材').click()
  await app.inSheet('关闭').click()

  const before = await boxOf(page, 'step1')
  await drag(page, before)
  expect(await boxOf(page, 'step1')).toMatchObject({ x: before.x + 30, y: before.y + 80 })
  await expect(app.sheet).toBeHidden()

  await quote(app)
  await app.service.fault({ method: 'POST', path: '/canvas/*/runs', effect: 'lose-reply' })
  await app.tap('确认并运行')
  await page.getByRole('dialog', { name: '查询原来的运行' }).waitFor()
  await page.reload()
  await page.locator('.account-strip').waitFor()
  await app.openTool('创作画布')
  await app.look('.canvas-card')
  await app.tap('运行')
  await app.look('.native-sheet')
  await app.inSheet('查询原来的运行').click()

  await app.inSheet('框选擦除区域').click()
  await app.inSheet('手动选框').click()
  await drag(page, (await page.locator('.native-region-touch').boundingBox())!)
  await app.inSheet('确认').click()
  await expectOutputToPlay(app)
  const { ledger } = await app.service.state(app.phone)
  expect(ledger.filter(({ amount }) => amount < 0)).toHaveLength(1)
})

test('a draft that another device has overtaken is left as it is until it is discarded', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.openTool('创作画布')
  await page.locator('.canvas-template').first().click()
  await addNode(app, '智能擦除')
  await app.inSheet('关闭').click()
  await app.tap('保存')
  await expect(page.locator('.page-error')).toContainText('「智能擦除」')
  await app.look('.canvas-node.faulty')
  await page.locator('.faulty .node-body').click()
  await app.inSheet('删除节点').click()
  await app.inSheet('确认').click()

  const created = page.waitForResponse(
    (reply) => reply.request().method() === 'POST' && reply.url().endsWith('/canvas'),
  )
  await app.tap('保存')
  const reply = await created
  await page.getByRole('button', { name: '已保存' }).waitFor()
  await page.locator('.canvas-name').fill('这台手机的')
  await page.request.put(`${reply.url()}/${(await reply.json()).result}`, {
    headers: reply.request().headers(),
    data: { ...reply.request().postDataJSON(), name: '别处的', version: 1 },
  })
  await app.tap('我的画布')
  await app.tap('编辑')
  await app.look('.editor-notices .pending-card')

  await expect(page.locator('.canvas-toolbar :is(input, .outline, .primary):enabled')).toHaveCount(0)
  await drag(page, await boxOf(page, 'motion'))
  await page.locator('[data-node=motion]').click()
  await expect(page.getByLabel('画面描述')).toBeDisabled()
  await app.inSheet('关闭').click()
  expect(await page.evaluate(() => JSON.stringify(localStorage))).toContain('这台手机的')

  await app.tap('放弃草稿，载入云端版本')
  await expect(page.locator('.canvas-name:enabled')).toHaveValue('别处的')
  await app.tap('运行记录')
  await app.look('.native-sheet .empty-state')
})
