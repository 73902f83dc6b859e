import { expect, test } from './app'
import { Finger } from './Finger'

test('a guest tries a demo, signs in, and keeps one of the images made from it', async ({ app, page }) => {
  await app.open()
  await app.service.speed(10)
  await app.openTool('图片生成')
  await app.look('.demo-open img')
  await app.tap('复用描述和比例')
  await app.tap('生成')
  await app.fillSignIn()
  await page.locator('.image-composer').waitFor()

  await app.tap('参考图')
  await app.pick(() => app.tap('图片'), 'citrus.jpg')
  await page.locator('.image-composer').getByRole('tablist').waitFor()
  await app.tap(/^模型/)
  await app.tap('2')
  await app.look('.native-sheet')
  await app.tap('关闭')
  await expect(page.locator('.generation-cost')).toContainText('10 积分')
  const finger = await Finger.on(page)
  const generate = page.getByRole('button', { name: '生成', exact: true })
  await finger.doubleTap(generate, page.locator('.history-entry'))

  // The sheet of an image that is still being made shows it as soon as it is there.
  await page.locator('.history-entry').click()
  await app.look('.generation-result')
  await app.tap('素材库')
  await page.getByText('已存入素材库').waitFor()
  const saved = page.waitForEvent('download')
  await app.tap('保存到相册')
  expect((await saved).suggestedFilename()).toMatch(/\.png$/)
  expect((await app.service.state(app.phone)).tasks).toHaveLength(1)
})

test('three videos survive a lost reply and a reload, and are compared', async ({ app, page }) => {
  await app.open({ theme: 'dark' })
  await app.signIn()
  await app.service.speed(10)
  await app.openTool('视频生成')
  await page.getByLabel('描述画面').fill('雨夜的街道')
  await app.tap(/^Seedance/)
  await app.tap('3')
  await app.look('.native-sheet')
  await app.tap('关闭')
  await app.service.fault({ method: 'POST', path: '/video/generation/submissions', effect: 'lose-reply' })
  await app.tap('生成')
  await app.look('.pending-card')

  await page.reload()
  await page.locator('.account-strip').waitFor()
  await app.openTool('视频生成')
  await app.tap('查询原任务')
  await expect(page.locator('.history-entry img')).toHaveCount(3, { timeout: 20_000 })
  await expect(page.locator('.generation-dock')).not.toContainText('还没提交')
  await page.locator('.history-entry').first().click()
  await app.tap('素材库')
  await page.getByText('已存入素材库').waitFor()
  await app.tap('保存到相册')
  const saved = page.waitForEvent('download')
  await page.locator('.dialog-sheet').getByRole('button', { name: '保存到相册' }).click()
  expect((await saved).suggestedFilename()).toBe('雨夜的街道.mp4')
  await app.tap('对比')
  await expect(page.locator('.variant video')).toHaveCount(3)
  await app.look('.variant')
  expect((await app.service.state(app.phone)).tasks).toHaveLength(3)
})

test('an impatient key pays an image once, and "submitted" is said', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.openTool('图片生成')
  await page.getByRole('textbox').fill('雨夜的街道')
  const generate = page.getByRole('button', { name: '生成', exact: true })
  await app.service.fault({ method: 'POST', path: '/image/generation/submissions', effect: 'delay', ms: 500 })
  await generate.evaluate(clickWithoutPointer, [1000, 1400])
  await expect(page.locator('.toast')).toHaveText('任务已提交')
  await generate.evaluate(clickWithoutPointer, [1800])
  await expect(page.getByRole('textbox')).toBeEnabled()
  expect((await app.service.state(app.phone)).tasks).toHaveLength(1)
})

/** Presses as a key or a screen reader does, at times in ms of the test's own. */
async function clickWithoutPointer(control: Element, times: number[]) {
  for (const value of times) {
    const click = new MouseEvent('click', { bubbles: true })
    control.dispatchEvent(Object.defineProperty(click, 'timeStamp', { value }))
    await new Promise(requestAnimationFrame)
  }
}
