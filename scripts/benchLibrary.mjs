import { PHONE, signIn } from './benchUser.mjs'

/** Signs in as a user with a long library: 200 works and 500 assets. */
export async function libraryAccount(context, address) {
  await signIn(context, address)
  await context.request.post(`${address}/sandbox/fill`, { data: { phone: PHONE, works: 200, assets: 500 } })
}

/** Loads a whole list, scrolls through it and gives the longest time between two frames. */
export async function longestFrame(context, address, screen) {
  const page = await context.newPage()
  await page.goto(address)
  await page.locator('.account-strip').waitFor()
  if (screen === 'assets') await page.locator('.nav-item').nth(2).click()
  else await page.locator('.recent-heading .text-button').click()
  const more = page.locator('.load-more:not([aria-disabled=true])')
  while (
    await more.waitFor({ timeout: 2000 }).then(
      () => true,
      () => false,
    )
  ) {
    await more.click()
    await page.waitForLoadState('networkidle')
  }
  const ms = await page.evaluate(async () => {
    const list = document.querySelector('.page-scroll')
    let longest = 0
    let last = performance.now()
    while (list.scrollTop + list.clientHeight < list.scrollHeight - 1) {
      list.scrollTop += 120
      const now = await new Promise(requestAnimationFrame)
      longest = Math.max(longest, now - last)
      last = now
    }
    return longest
  })
  await page.close()
  return Math.round(ms)
}
