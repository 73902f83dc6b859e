import { speak } from '../sandbox/media/speech'
import { expect, test } from './app'

test('a guest finds and hears a voice, and takes it into speech after signing in', async ({ app, page }) => {
  const cards = page.locator('.voice-showcase-card')
  await app.open()
  await app.tap('音色库')
  await app.tap('加载更多')
  await expect(cards).toHaveCount(40)

  await app.tap('筛选')
  await page.getByRole('checkbox', { name: '日语' }).click()
  await app.look('.voice-filter-panel')
  await app.tap('关闭')
  await app.tap('筛选')
  await page.getByRole('checkbox', { name: '英语' }).click()
  await app.tap('确认')
  await expect(cards).toHaveCount(12)

  await app.tap('试听音色 艾琳')
  await app.tap('下一条音色')
  await app.look('.voice-native-mini')
  await page.locator('.mini-info', { hasText: '马修' }).click()
  await app.tap('展开播放器')
  await app.look('.voice-detail .sheet-action')
  await app.tap('收藏')
  await app.fillSignIn()
  await page.locator('.voice-detail').waitFor()
  await app.tap('立即使用 →')
  await expect(page.getByRole('heading', { name: '文本转语音' })).toBeVisible()
  await expect(page.locator('main')).toContainText('马修')
})

test('a clip becomes one voice, though its reply and the session are lost, and dubs a video', async ({
  app,
  page,
}) => {
  await app.open({ theme: 'dark' })
  await app.signIn()
  await app.openTool('声音克隆')
  await app.look('.microphone')
  await page.getByRole('tab', { name: '上传文件' }).click()
  const chooser = page.waitForEvent('filechooser')
  await app.tap('从手机选择')
  const buffer = speak('大家早上好。'.repeat(10)).bytes
  await (await chooser).setFiles({ name: 'morning.wav', mimeType: 'audio/wav', buffer })
  await app.tap('试听')
  await app.look('.sound-row')
  await app.tap('下一步')
  await page.getByLabel('音色名字').fill('早间口播')
  await page.getByRole('checkbox').click()
  // The browser would send a request again whose connection just ends.
  await page.route('**/saveUpdate', (route) => route.fetch().then(() => route.abort()))
  await app.tap('提交训练')
  await app.look('.wizard-dock .error-text')

  await app.service.expire(app.phone)
  await app.service.speed(100)
  await page.reload()
  await page.locator('.auth-submit').waitFor()
  await page.keyboard.press('Escape')
  await app.tap('全部工具')
  await page.locator('.all-tool', { hasText: '声音克隆' }).click()
  await app.fillSignIn()
  await app.tap('查询原任务')
  await app.look('.sound-row')
  await app.service.speed(1)
  await app.tap('我的音色')
  await expect(page.locator('.voice-card', { hasText: '早间口播' })).toHaveCount(1)
  await app.look('.voice-card')

  await app.openTool('视频翻译')
  await page.locator('.task-choice').first().click()
  await page.locator('.h5-settings-summary').click()
  await app.look('.voice-picker .voice-card')
  await page.locator('.voice-card', { hasText: '早间口播' }).getByRole('button', { name: '确认' }).click()
  await expect(page.locator('.h5-settings-summary')).toContainText('早间口播')
})
