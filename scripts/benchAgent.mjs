import { PHONE } from './benchUser.mjs'

/** Streams 2,000 quick tokens under 200 earlier messages and gives the longest time between two frames. */
export async function agentFrame(context, address) {
  const control = (path, data) => context.request.post(`${address}/sandbox/${path}`, { data })
  const reply = `${'- **一键成片**：从一张产品图到带旁白的竖版视频\n\n'.repeat(160)}END`
  await control('conversation', { phone: PHONE, messages: 200, reply })
  await control('clock', { speed: 12 })
  const page = await context.newPage()
  await page.goto(address)
  await page.locator('.account-strip').waitFor()
  await page.locator('.nav-item').nth(1).click()
  await page.locator('.agent-mobilebar .text-button').last().click()
  await page.locator('.agent-conversation-title').first().click()
  await page.locator('#agent-message-199').waitFor()
  await page.locator('.agent-composer-input').fill('…')
  await page.locator('.agent-send-button').click()
  await page.locator('#agent-message-201').waitFor()
  const ms = await page.evaluate(async () => {
    const bubble = document.querySelector('#agent-message-201')
    let longest = 0
    let last = await new Promise(requestAnimationFrame)
    while (!bubble.textContent.includes('END')) {
      const now = await new Promise(requestAnimationFrame)
      longest = Math.max(longest, now - last)
      last = now
    }
    return longest
  })
  await control('clock', { speed: 1 })
  await page.close()
  return Math.round(ms)
}
