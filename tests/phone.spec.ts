import { expect, test } from './app'
import { Finger } from './Finger'

const SMALL_PHONE = { width: 360, height: 640 }

test('the back key goes back page by page without making entries that a browser would skip', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.tap('查看全部')
  await app.tap('我的账号')
  await page.evaluate(() => (history.pushState = () => reportError(new Error('an entry without a tap'))))
  page.on('pageerror', (error) => expect.soft(error).toBeUndefined())
  for (const shown of ['.search-field', '.tool-grid']) {
    await page.evaluate(() => history.back())
    await expect(page.locator(shown)).toBeVisible()
    await page.waitForFunction(() => history.state)
  }
})

test('files without a picture are refused in words; a video that cannot be shown here is still priced', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.openTool('视频换脸')
  const notice = page.locator('.notice-bar')
  await app.pick(() => app.tap('点击上传文件'), '../../tests/files/sound-only.mp4')
  await expect(notice).toContainText('没有画面')
  await app.pick(() => app.tap('点击上传文件'), '../../tests/files/hevc.mp4')
  await page.locator('.task-source-summary').click()
  await expect(
    page.getByText('这里无法显示这个视频的画面').or(page.locator('.task-source-preview')),
  ).toBeVisible()
  await expect(page.locator('.h5-cost-line b')).toHaveText(/\d/)
  await app.pick(() => app.tap('点击上传文件'), '../../tests/files/text.png')
  await expect(notice).toContainText('没有画面')
})

test('a touch loses no video that the phone still converts, and frees a form whose chooser never answers', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.openTool('视频换脸')
  const question = page.getByRole('alertdialog')
  const chooseAndTouch = async () => {
    const opened = page.waitForEvent('filechooser')
    await app.tap('点击上传文件')
    const chooser = await opened
    // Sooner it would be the second half of a double tap.
    await page.waitForTimeout(1000)
    await page.getByRole('heading', { level: 1 }).click()
    await expect(question).toBeVisible()
    return chooser
  }

  const chooser = await chooseAndTouch()
  await chooser.setFiles('sandbox/fixtures/interview.mp4')
  await expect(page.locator('.task-source-selected')).toBeVisible()
  await expect(question).toBeHidden()

  // Now for the portrait.
  await chooseAndTouch()
  await question.getByRole('button').click()
  await expect(page.locator('.back-button')).toBeEnabled()
})

test('an upload that stands still ends as a time-out and frees the app', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.openTool('智能擦除')
  await app.pick(() => app.tap('点击上传文件'), 'interview.mp4')
  await page.clock.install()
  const stalled = new Promise(
    (resolve) =>
      void page.route(
        (url) => !url.pathname.startsWith('/wembix/'),
        (route) => (route.request().method() === 'POST' ? resolve(route) : route.continue()),
      ),
  )
  await app.tap('上传视频')
  await stalled
  await page.clock.fastForward(61_000)
  await expect(page.locator('.notice-bar')).toContainText('超时')
  await expect(page.locator('.back-button')).toBeEnabled()
})

test('a date of the works filter can be typed', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.tap('查看全部')
  await app.tap(/筛选/)
  await page.locator('input[type=date]').first().focus()
  await page.keyboard.type('03042026')
  await expect(page.locator('.date-picker').first()).toContainText(/2026-0[34]-0[34]/)
  await expect(page.locator('.time-picker')).toHaveText(['00:00', '23:59'])
})

test('a word counts while the keyboard composes it, and a search waits for its end', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  const keyboard = await page.context().newCDPSession(page)
  const compose = (text: string) =>
    keyboard.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  await app.tap('智能体')
  await page.getByRole('textbox').focus()
  await compose('ni hao')
  await expect(page.getByRole('button', { name: '发送' })).toBeEnabled()

  await app.tap('素材库')
  await page.getByRole('searchbox').focus()
  await compose('cai')
  const search = page.waitForRequest(/\/asset\/.*%E9%87%87/)
  await keyboard.send('Input.insertText', { text: '采' })
  await search

  // A phone's keyboard composes Latin words too, and sends its "search" in the middle of one.
  await compose('cat')
  // An Enter that only takes the word is no "search".
  await keyboard.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    windowsVirtualKeyCode: 229,
  })
  await expect(page.getByRole('searchbox')).toBeFocused()
  const confirmed = page.waitForRequest(/\/asset\/.*%87cat/)
  await page.keyboard.press('Enter')
  await confirmed
})

test('the whole chat stays in sight when an iPhone moves the page up for its keyboard', async ({
  app,
  page,
}) => {
  await page.addInitScript(() => {
    const view = Object.assign(new EventTarget(), { height: 844, pageTop: 0, offsetTop: 0, scale: 1 })
    Object.defineProperty(window, 'visualViewport', { value: view })
  })
  await app.open()
  await app.signIn()
  await app.tap('智能体')
  await page.getByRole('textbox').focus()
  await page.evaluate(() => {
    Object.assign(visualViewport!, { height: 500, pageTop: 344, offsetTop: 344 })
    for (const change of ['scroll', 'resize']) visualViewport!.dispatchEvent(new Event(change))
  })
  await expect.poll(() => page.locator('.app-frame').boundingBox()).toMatchObject({ y: 344, height: 500 })
})

test('a finger that scrolls or swipes over sliders and blocks changes nothing', async ({ app, page }) => {
  await page.setViewportSize(SMALL_PHONE)
  await app.open()
  await app.signIn()
  await app.service.control('projects', { phone: app.phone, taskType: 17, seconds: 12 })
  await page.reload()
  await page.locator('.work-row').first().click()
  const openPane = async (name: string) => {
    await app.tap('更多操作')
    await app.tap(name)
  }
  const finger = await Finger.on(page)

  await openPane('调整音频')
  const volume = page.getByRole('slider', { name: '音量' }).first()
  await expect(volume).toBeEnabled()
  const { y } = (await volume.boundingBox())!
  await finger.swipe(volume, 0.1, [10, -120])
  await expect.poll(async () => (await volume.boundingBox())!.y).toBeLessThan(y - 50)
  await expect(volume).toHaveValue('100')
  // Firefox lets no finger scroll that came down on a slider.
  await volume.evaluate((slider) => (slider.style.touchAction = 'none'))
  await finger.swipe(volume, 0.1, [10, -120])
  await expect(volume).toHaveValue('100')

  const position = page.getByRole('slider', { name: '播放位置' })
  await finger.swipe(position, 0.5)
  await expect(position).toHaveValue('6000')
  await finger.swipe(position, 0.5, [60, 10])
  await expect(position).not.toHaveValue('6000')

  await openPane('时间轴与选择')
  await app.tap('4')
  const clip = page.locator('.timeline-block').first()
  await finger.swipe(clip, 0.5, [-80, 0])
  await expect(clip).toHaveAttribute('aria-pressed', 'false')
  await expect(page.locator('.timeline-head')).toContainText('4.00')
})

test('a finger that pulls the page down leaves what was typed', async ({ app, page }) => {
  await app.open()
  await app.signIn()
  await app.tap('智能体')
  await page.getByRole('textbox').fill('生成一张海报')
  const finger = await Finger.on(page)
  await finger.swipe(page.getByRole('main'), 0.5, [0, 300], 40)
  await app.tap('发送')
  await expect(page.getByRole('log')).toContainText('生成一张海报')
})

test('the second half of a double tap neither stops what was sent nor leaves what was confirmed', async ({
  app,
  page,
}) => {
  await page.setViewportSize(SMALL_PHONE)
  await app.open()
  await app.signIn()
  await app.tap('智能体')
  const finger = await Finger.on(page)
  await page.getByRole('textbox').fill('生成一张海报')
  const send = page.getByRole('button', { name: '发送' })
  // What a keyboard leaves of the window.
  await page.setViewportSize({ ...SMALL_PHONE, height: 340 })
  await expect(send).toBeInViewport({ ratio: 1 })
  await page.setViewportSize(SMALL_PHONE)
  await finger.doubleTap(send, page.getByRole('button', { name: '停止接收' }))
  await app.tap('确认并执行')
  await finger.doubleTap(app.inSheet('确认'))
  await expect(page.getByRole('button', { name: '查看任务' }).first()).toBeVisible()
})

test('a row that has just loaded takes a tap, though an impatient one came before it', async ({
  app,
  page,
}) => {
  await app.open()
  await app.signIn()
  await app.service.control('fill', { phone: app.phone, assets: 3 })
  await app.service.fault({ method: 'GET', path: '/asset/list', effect: 'delay', ms: 1000 })
  await app.tap('素材库')
  const finger = await Finger.on(page)
  await finger.doubleTap(page.locator('.skeleton').first(), page.locator('.asset-main').first())
  await expect(app.sheet).toBeVisible()
})

test('a slow finger gets away from the end of a reply that grows quickly', async ({ app, page }) => {
  await page.setViewportSize(SMALL_PHONE)
  await app.open()
  await app.signIn()
  await app.service.control('conversation', {
    phone: app.phone,
    messages: 10,
    reply: '又一行。\n\n'.repeat(2000),
  })
  await app.tap('智能体')
  await app.tap('对话列表')
  await app.inSheet('一键成片').click()
  await page.getByRole('textbox').fill('讲个长故事')
  await app.tap('发送')
  const finger = await Finger.on(page)
  await finger.swipe(page.getByRole('log'), 0.5, [0, 60], 60)
  await expect(page.getByRole('button', { name: '最新消息' })).toBeVisible()
})

test('a result that arrives long after the tap still gets into the album, and a page in its place is a failure', async ({
  app,
  page,
}) => {
  // A phone's share sheet: it wants a fresh tap, and a picture or a video by type.
  await page.addInitScript(() => {
    let tapped = 0
    addEventListener('click', () => (tapped = performance.now()), true)
    const userActivation = {
      get isActive() {
        return performance.now() - tapped < 1000
      },
    }
    const share = async ({ files }: { files: File[] }) => {
      const taken = userActivation.isActive && files[0]!.type === 'video/mp4'
      if (!taken) throw new DOMException('', 'NotAllowedError')
    }
    Object.defineProperties(navigator, {
      userActivation: { value: userActivation },
      canShare: { value: () => true },
      share: { value: share },
    })
  })
  let type = 'application/octet-stream'
  let unreadable = 2
  await page.route('**/sandbox-files/**', async (route) => {
    if (route.request().resourceType() !== 'xhr') return route.continue()
    // WebKit may still meet its old copy after the file was asked for anew.
    if (unreadable-- > 0) return route.abort()
    await new Promise((resolve) => setTimeout(resolve, 1200))
    // As Firefox answers when the video has been played.
    await route.fulfill({ status: 206, contentType: type, body: 'a file' })
  })
  await page.route('**/download-plan', async (route) => {
    const reply = await (await route.fetch()).json()
    await route.fulfill({ json: { ...reply, result: { ...reply.result, fileName: null } } })
  })
  page.on('download', () => expect.soft('saved elsewhere').toBeUndefined())

  await app.open()
  await app.signIn()
  await app.service.control('fill', { phone: app.phone, works: 10 })
  await app.tap('查看全部')
  await app.tap(/^智能擦除/)
  await page
    .locator('.native-work-card', { has: page.locator('.work-cover-badge') })
    .first()
    .click()
  await app.tap('保存')
  await app.tap('保存到相册')
  await expect(app.sheet).toContainText('wembix.mp4')
  await app.tap('保存到相册')
  await expect(page.locator('.toast')).toHaveText('保存成功')

  type = 'text/html'
  await app.tap('保存')
  await app.tap('保存到相册')
  await expect(page.locator('.notice-bar')).toContainText('媒体加载失败')
})
