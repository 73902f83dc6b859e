import { readFile } from 'node:fs/promises'
import type { Locator, Page } from '@playwright/test'
import { type App, expect, test } from './app'

const NEW_TEXT = 'Today I will tell you how our little studio began.'

test('a translation is corrected, dubbed again and styled, and the saved video has all of it', async ({
  app,
  page,
}) => {
  test.slow()
  await app.open()
  await app.signIn()
  await app.openTool('视频翻译')
  await app.uploadVideo('plain.mp4')
  await app.confirm()
  await app.service.speed(1000)
  await expect.poll(async () => (await app.service.state(app.phone)).tasks[0]?.status).toBe(1)
  const charges = async () =>
    (await app.service.state(app.phone)).ledger.filter(({ amount }) => amount < 0).length
  const chargesBefore = await charges()
  await openWork(app)

  const secondRow = page.locator('.editor-cue-time').nth(1)
  const times = async () => (await secondRow.innerText()).match(/\d+\.\d/g)!.map(Number) as [number, number]
  const [start, oldEnd] = await times()
  await secondRow.click()
  await page.getByRole('textbox', { name: '字幕 2' }).fill(NEW_TEXT)
  await app.look('.editor-cue .status-pending')
  await app.tap('导出')
  await expect(page.getByRole('button', { name: '下载视频' })).toBeDisabled()
  await app.tap('关闭')

  // The answer is lost and the page reloaded: nothing can be edited until the dubbing is accounted for.
  const [task] = (await app.service.state(app.phone)).tasks
  await app.service.fault({ method: 'POST', path: `/task/${task!.id}/compose-segment`, effect: 'lose-reply' })
  await app.tap('更新待处理的配音')
  await app.look('.synthesis-texts')
  await app.tap('确认更新配音')
  await expect(page.getByRole('button', { name: '查询状态' })).toBeVisible()
  await openWork(app)
  await app.look('.native-sheet')
  await app.tap('查询状态')
  await expect(page.locator('.dubbing-bar')).toContainText('配音与字幕一致')
  const [, newEnd] = await times()
  expect(newEnd).toBeGreaterThan(oldEnd + 0.5)

  await openPane(app, '样式')
  await app.look('.style-template')
  await app.tap('卖点标签')
  await expect(page.getByRole('button', { name: '卖点标签' })).toHaveAttribute('aria-pressed', 'true')
  await app.tap('位置与尺寸')
  await dragBy(page, '.frame-box', 0, -120)

  await openPane(app, '调整音频')
  await app.look('.audio-section')
  await page.getByRole('switch', { name: '背景音' }).click()

  await openPane(app, '时间轴与选择')
  await app.look('.timeline-block')

  await app.tap('导出')
  await app.tap(/^720p/)
  await app.tap('高级设置')
  await page.getByRole('textbox', { name: '码率' }).pressSequentially('1.5')
  await expect(page.getByRole('textbox', { name: '码率' })).toHaveValue('1.5')
  await app.look('.export-options')
  await app.tap('下载视频')
  // A tap beside the dialog does not give the export up.
  await page.locator('.dialog-overlay').click({ position: { x: 9, y: 9 }, timeout: 120_000 })
  // Nor does a place without room.
  await page.evaluate(() => {
    const full = { createWritable: () => Promise.reject(new Error('full')) }
    Object.assign(window, { showSaveFilePicker: () => Promise.resolve(full) })
  })
  await app.tap('保存到文件…')
  const download = page.waitForEvent('download')
  await app.tap('保存到相册')
  const file = await readFile(await (await download).path())

  const saved = await examine(page, file, [start - 2, start + 1], [oldEnd + 0.1, newEnd - 0.1])
  const [firstBox, newBox] = saved.boxes
  expect(saved.size).toEqual([1280, 720])
  expect(firstBox!.width).toBeGreaterThan(100)
  expect(newBox!.width).toBeGreaterThan(1.3 * firstBox!.width)
  expect(newBox!.top).toBeLessThan(360)
  expect(saved.loudest).toBeGreaterThan(0.05)
  expect(await charges()).toBe(chargesBefore + 1)
})

test('on a small phone a row is typed in above the keyboard, and every sheet can be read', async ({
  app,
  page,
}) => {
  await page.setViewportSize({ width: 360, height: 640 })
  await app.open({ theme: 'dark' })
  await app.signIn()
  await app.service.control('projects', { phone: app.phone, taskType: 17, seconds: 12 })
  await openWork(app)

  await page.locator('.editor-cue-text').first().click()
  const field = page.getByRole('textbox', { name: '字幕 2' })
  await field.click()
  await page.setViewportSize({ width: 360, height: 340 })
  await expect(field).toBeInViewport({ ratio: 1 })
  await app.tap('完成')
  await page.setViewportSize({ width: 360, height: 640 })

  const lookAndClose = async (button: string | RegExp, shown: string) => {
    await app.tap(button)
    await app.look(shown)
    await app.tap('关闭')
  }
  await lookAndClose(/^调整/, '.row-volume')
  await lookAndClose('更多操作', '.action-tiles')
  await app.tap('更多操作 2')
  await app.look('.row-actions')
  await page.getByRole('textbox', { name: '原文字幕' }).fill('')
  await expect(page.getByRole('button', { name: '重新翻译' })).toBeDisabled()
  await lookAndClose('拆分', '.split-text')

  await openPane(app, '花字')
  await app.tap('添加花字')
  const overlay = page.getByRole('textbox', { name: '花字内容' })
  await compose(overlay, ['n', 'ni', 'ni h', 'ni hao'], '你好')
  await compose(overlay, ['s', 'shi jie'], '世界')
  await app.tap('更多操作')
  await app.tap('撤销')
  await expect(overlay).toHaveValue('你好')
  await app.tap('关闭')
  await app.tap('样式')
  await app.tap('自定义样式')
  await app.look('.custom-style')
  await lookAndClose(/^颜色/, '.color-area')
  await lookAndClose(/^自动/, '.font-row')
})

async function openWork({ page }: App) {
  await page.reload()
  await page.locator('.work-row').first().click()
  await page.locator('.editor-cue').first().waitFor()
  await page.locator('.editor-loading').waitFor({ state: 'detached' })
}

/** Types with an input method: what it shows meanwhile, and what it leaves in the field. */
async function compose(field: Locator, shown: string[], text: string) {
  await field.click()
  const browser = await field.page().context().newCDPSession(field.page())
  for (const letters of shown) {
    const cursor = { selectionStart: letters.length, selectionEnd: letters.length }
    await browser.send('Input.imeSetComposition', { text: letters, ...cursor })
  }
  await field.page().keyboard.insertText(text)
  await expect(field).toHaveValue(new RegExp(`${text}$`))
}

async function openPane(app: App, name: string) {
  await app.tap('更多操作')
  await app.tap(name)
}

async function dragBy(page: Page, selector: string, dx: number, dy: number) {
  await expect(page.locator('.style-template').first()).toBeEnabled()
  await page.locator(selector).hover()
  const { x, y, width, height } = (await page.locator(selector).boundingBox())!
  await page.mouse.down()
  await page.mouse.move(x + width / 2 + dx, y + height / 2 + dy, { steps: 4 })
  await page.mouse.up()
}

/** A video's size, where it is yellow at some times, and its loudest sample between two. Times are seconds. */
function examine(page: Page, file: Buffer, pictureTimes: number[], soundRange: [number, number]) {
  return page.evaluate(
    async ([base64, times, [from, to]]) => {
      const bytes = Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0))
      const video = document.createElement('video')
      const happens = (event: string) =>
        new Promise((resolve) => video.addEventListener(event, resolve, { once: true }))
      video.src = URL.createObjectURL(new Blob([bytes]))
      await happens('loadeddata')
      const { videoWidth: width, videoHeight: height } = video
      const context = new OffscreenCanvas(width, height).getContext('2d')!

      const boxes = []
      for (const time of times) {
        video.currentTime = time
        await happens('seeked')
        context.drawImage(video, 0, 0)
        const { data } = context.getImageData(0, 0, width, height)
        let [left, right, top] = [width, 0, height]
        for (let at = 0; at < width * height; at++) {
          if (data[4 * at]! < 220 || data[4 * at + 2]! > 60) continue
          left = Math.min(left, at % width)
          right = Math.max(right, at % width)
          top = Math.min(top, Math.floor(at / width))
        }
        boxes.push({ width: Math.max(0, right - left), top })
      }

      const sound = await new OfflineAudioContext(1, 1, 48_000).decodeAudioData(bytes.buffer)
      const samples = sound.getChannelData(0).subarray(from * 48_000, to * 48_000)
      return {
        size: [width, height],
        boxes,
        loudest: samples.reduce((most, sample) => Math.max(most, sample), 0),
      }
    },
    [file.toString('base64'), pictureTimes, soundRange] as const,
  )
}
