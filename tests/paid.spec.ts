import { expect, test, type App } from './app'

async function charges(app: App) {
  const { tasks, ledger } = await app.service.state(app.phone)
  return { tasks: tasks.length, charges: ledger.filter((entry) => entry.amount < 0).length }
}

test('a video given up while its request is on its way is charged once, also after a reload', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.openTool('智能擦除')
  await app.uploadVideo()
  await app.service.fault({ method: 'POST', path: '/task/submissions', effect: 'hold' })
  // The confirmation's own button rises under the finger, and a double tap is no answer to it.
  await page.locator('.h5-submit-button').dblclick({ delay: 300 })
  await page.locator('.confirm-sheet').getByRole('button', { name: '确认' }).click()
  await app.tap('查询原任务')
  await app.tap('放弃这次提交')
  await app.ready()
  await page.reload()
  await page.locator('.account-strip').waitFor()
  await app.openTool('智能擦除')
  // The uploaded video is still there.
  await app.ready()
  await app.confirm()
  await expect(page.locator('.work-row').filter({ hasText: '处理中' })).toHaveCount(1)
  await app.service.deliver()
  expect(await charges(app)).toEqual({ tasks: 1, charges: 1 })
})

for (const tool of ['视频翻译', '视频换脸']) {
  test(`${tool}: a lost reply over three videos is made up for after a reload`, async ({ app, page }) => {
    await app.open()
    await app.signIn()
    await app.importVideos('interview.mp4', 'host.mp4', 'dunes.mp4')
    await app.openTool(tool)
    if (tool === '视频换脸') await page.getByRole('tab', { name: '换头' }).click()
    await app.tap(/从素材库选择/)
    for (const row of [0, 1, 2]) await page.locator('.asset-picker-row').nth(row).click()
    await page.locator('.native-sheet-footer .primary').click()
    if (tool === '视频换脸') {
      await app.pick(() => app.tap('点击上传文件'), 'portrait.jpg')
      await page.locator('.media-source-thumbnail').waitFor()
      await page.getByRole('checkbox').click()
    }
    await app.ready()
    await app.service.fault({ method: 'POST', path: '*/submissions', effect: 'lose-reply' })
    await app.confirm()
    await expect(page.locator('.pending-card')).toBeVisible()
    await page.reload()
    await page.getByRole('button', { name: /继续未完成任务/ }).click()
    await app.tap('查询原任务')
    await expect(page.locator('.work-row').filter({ hasText: '处理中' })).toHaveCount(3)
    expect(await charges(app)).toEqual({ tasks: 3, charges: 3 })
  })
}
