import { readFile } from 'node:fs/promises'
import { expect, test } from './app'

const stoppedAt = (video: HTMLVideoElement) => (video.paused ? video.currentTime : 0)

test('a translation with roles is annotated, survives a reload, is paid as quoted and exported', async ({
  app,
  page,
}) => {
  test.slow()
  const sheet = page.locator('.native-sheet')
  const speaker = (letter: string) => page.getByRole('article', { name: `说话人 ${letter}` })
  async function openWaitingWork() {
    await page.reload()
    await page.locator('.work-row', { hasText: '待标注角色' }).click()
    await app.look('.speaker-card')
  }

  await app.open()
  await app.signIn()
  await app.service.speed(1000)
  await app.openTool('视频翻译')
  await page.getByRole('radio', { name: '声音克隆' }).click()
  await app.tap(/^高级配置/)
  await page.getByText('先确认每个人的音色').click()
  await app.tap('选择这部剧的分组')
  await app.tap('默认分组')
  await app.uploadVideo()
  await app.confirm()
  await page.locator('.work-row').waitFor()
  await openWaitingWork()

  await app.tap('添加角色')
  await page.getByLabel('角色名').fill('林夏')
  await app.tap('创建')
  for (const letter of ['A', 'B']) {
    await speaker(letter).getByRole('button', { name: '整组角色' }).click()
    await sheet.getByRole('button', { name: '林夏' }).click()
  }
  await speaker('A').getByRole('button', { name: '展开' }).click()
  await page.getByLabel('编辑第 1 句识别文本').fill('大家好。')
  await app.tap(/^播放这句/)
  await expect.poll(() => page.locator('#cast-preview').evaluate(stoppedAt)).toBeGreaterThanOrEqual(2.9)

  await app.tap('选择音色')
  await sheet.getByRole('radio', { name: '克隆角色原声' }).click()
  for (const sample of await sheet.getByRole('checkbox').all()) await sample.click()
  await app.look('.sample')
  await app.tap('应用')

  await openWaitingWork()
  // The sheet's own button rises under the finger.
  await page.getByRole('button', { name: '取消' }).dblclick({ delay: 300 })
  await app.look('.danger-button')
  await app.tap('关闭')
  await app.tap('开始翻译')
  await app.look('.confirm-amount')
  const price = Number.parseInt(await page.locator('.confirm-amount').innerText(), 10)
  await app.tap('确认并开始')
  await expect(page.locator('.work-row')).toContainText('已完成', { timeout: 20_000 })
  expect((await app.service.state(app.phone)).ledger.filter(({ amount }) => amount < 0)).toMatchObject([
    { amount: -price },
  ])

  await page.locator('.work-row').click()
  await expect(page.locator('.editor-cue').first()).toContainText('大家好。')
  await page.locator('.editor-loading').waitFor({ state: 'detached' })
  await app.tap('导出')
  await app.tap('下载视频')
  const download = page.waitForEvent('download', { timeout: 120_000 })
  await page.getByRole('button', { name: '保存到相册' }).click({ timeout: 120_000 })
  expect(await readFile(await (await download).path(), 'latin1')).toMatch(/^.{4}ftyp(?=.*avc1)(?=.*mp4a)/s)
})
