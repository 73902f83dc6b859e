import { type App, expect, test } from './app'

/** From the settings sheet to the first voice of the library, and back. */
async function chooseVoice(app: App) {
  await app.inSheet(/请选择音色/).click()
  await app.inSheet('确认').click()
  await app.inSheet('试听').waitFor()
}

/** As where a browser takes a sound that had to be fetched for one that nobody tapped for. */
function refuseNextSound() {
  const { prototype } = HTMLMediaElement
  const play = Object.getOwnPropertyDescriptor(prototype, 'play')!
  prototype.play = () => {
    Object.defineProperty(prototype, 'play', play)
    return Promise.reject(new DOMException('', 'NotAllowedError'))
  }
}

test('a script is given a voice and tones, spoken, heard in the history and loaded again', async ({
  app,
  page,
}) => {
  await page.setViewportSize({ width: 360, height: 640 })
  await app.open()
  await app.signIn()
  await app.service.speed(20)
  await app.openTool('文本转语音')
  const script = page.getByRole('textbox', { name: '文稿', exact: true })
  await page.getByRole('tab', { name: '中文稿翻译配音' }).click()
  await page.getByRole('textbox', { name: '原始文案' }).fill('大家好。新品上市。')
  await app.service.fault({ method: 'POST', path: '/subtitle/translation4Vad', effect: 'never-arrives' })
  await script.click()
  const problem = page.locator('.speech-problem')
  await expect(problem).toBeInViewport({ ratio: 1 })
  await problem.getByRole('button').click()
  await expect(script).toHaveValue('大家好。新品上市。')
  await app.look('.source-copy')

  await app.tap(/音色与设置/)
  await chooseVoice(app)
  await app.look('.settings-pane')
  await app.inSheet('分句语气').click()
  await page.getByRole('group', { name: '新品上市。' }).getByRole('button', { name: '开心' }).click()
  await app.look('.sentence')
  await app.inSheet('确认').click()
  await app.inSheet('生成配音').click()
  await page.locator('.confirm-sheet').getByRole('button', { name: '确认' }).click()
  await page.getByRole('button', { name: '导出音频' }).waitFor()

  const listen = page.getByRole('button', { name: '试听' })
  await page.evaluate(refuseNextSound)
  await listen.click()
  await expect(listen).toBeEnabled()
  await page.route('**/download-plan', (route) => route.abort())
  await listen.click()
  await app.tap('停止播放')
  await expect(page.locator('.notice-bar')).toBeHidden()
  await page.unroute('**/download-plan')

  await app.tap('返回')
  await app.look('.submitted')
  await app.tap('新配音')
  await script.fill('别的文稿')
  await app.ready()
  await app.tap(/音色与设置/)
  await page.getByRole('tab', { name: '历史' }).click()
  await app.inSheet('试听').click()
  await app.inSheet('停止').waitFor()
  await app.look('.history-pane')
  await app.inSheet(/^大家好/).click()
  await app.inSheet('确认').click()
  await expect(script).toHaveValue('大家好。新品上市。')
  expect((await app.service.state(app.phone)).ledger.filter(({ amount }) => amount === -1)).toHaveLength(1)
})

test('a picture and a script become a video that lasts as long as the speech', async ({ app, page }) => {
  await app.open({ theme: 'dark' })
  await app.signIn()
  await app.service.speed(1000)
  await app.openTool('数字人')
  await app.look('.tile-empty')
  await app.pick(() => app.tap('上传图片'), 'portrait.jpg')
  await page.getByRole('button', { name: '匹配原图 · 1:1' }).waitFor()
  await page.getByRole('textbox', { name: '文稿' }).fill('大家好，今天给大家介绍一款新产品。')
  await app.tap(/请选择音色/)
  await chooseVoice(app)
  await app.inSheet('生成配音').click()
  await page.getByRole('button', { name: /试听音频/ }).waitFor()
  await app.look('.price')

  await app.tap(/1\.00×/)
  await page.getByRole('tab', { name: '历史 1' }).click()
  await app.inSheet(/^大家好/).click()
  await app.inSheet('确认').click()
  await app.tap('撤销上一次覆盖')

  await app.service.fault({ method: 'POST', path: '/avatar', effect: 'lose-reply' })
  await app.tap('生成视频')
  await app.look('.price-sheet')
  await app.inSheet('确认').click()
  await app.look('.page-error')
  await app.tap('确认上次提交')
  const seconds = () =>
    page.locator('video').evaluate((video: HTMLVideoElement) => Math.round(video.duration))
  await expect.poll(seconds).toBe(4)
  expect((await app.service.state(app.phone)).tasks.filter(({ taskType }) => taskType === 24)).toHaveLength(1)
})

test('speech that never reached the service is offered again at its price', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.openTool('文本转语音')
  await app.tap(/音色与设置/)
  await chooseVoice(app)
  await app.inSheet('关闭').click()
  await page.getByRole('textbox', { name: '文稿', exact: true }).fill('大家好。')
  await app.service.fault({ method: 'POST', path: '/task/text-dubbing/submissions', effect: 'never-arrives' })
  await app.confirm()
  await app.tap('查询原任务')
  await app.look('.price-sheet')
  await app.inSheet('重试原配音提交').click()
  await expect.poll(async () => (await app.service.state(app.phone)).tasks).toHaveLength(1)
})
