import { expect, test } from './app'

test('works are found, run again, saved together and deleted', async ({ app, page }) => {
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await app.open()
  await app.signIn()
  await app.service.control('fill', { phone: app.phone, works: 30 })
  await app.tap('查看全部')
  const cards = page.locator('.native-work-card')
  await expect(cards).toHaveCount(20)
  await app.tap('加载更多 20 / 30')
  await expect(cards).toHaveCount(30)

  await app.tap('智能擦除 8')
  await expect(cards).toHaveCount(8)
  await app.tap('筛选')
  await app.look('.works-filter')
  await page.locator('.native-sheet').getByText('失败').click()
  await app.tap('应用筛选')
  await expect(cards).toHaveCount(2)
  await app.tap('重试')
  await app.tap('确认')
  await expect(cards).toHaveCount(1)
  await app.tap('失败')
  await expect(cards).toHaveCount(8)

  const saved: string[] = []
  page.on('download', (download) => saved.push(download.suggestedFilename()))
  const finished = cards.filter({ has: page.locator('.work-cover-badge') })
  const choose = async (index: number, action: string) => {
    await finished.nth(index).getByRole('button', { name: '更多' }).click()
    await app.tap(action)
  }
  await choose(0, '选择此作品')
  await choose(1, '选择此作品')
  await app.look('.works-batch')
  await app.tap('下载选中 (2)')
  await app.tap('保存到相册')
  await expect.poll(() => saved).toHaveLength(1)
  await app.tap('保存到相册')
  await expect.poll(() => saved).toHaveLength(2)

  await choose(0, '删除')
  await app.tap('确认')
  await expect(cards).toHaveCount(7)
  await expect(page.locator('.works-batch')).toContainText('已选 1 项')
  expect((await app.service.state(app.phone)).tasks).toHaveLength(29)
})
