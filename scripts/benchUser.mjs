export const PHONE = '13800138999'

export async function signIn(context, address) {
  const page = await context.newPage()
  await page.goto(address)
  await page.locator('.topbar .primary').click()
  await page.locator('input[type=tel]').fill(PHONE)
  await page.locator('.auth-consent').click()
  const sent = page.waitForResponse('**/user/sendCode')
  await page.locator('.auth-code-send').click()
  await sent
  const [{ code }] = await (await context.request.get(`${address}/sandbox/inbox?to=${PHONE}`)).json()
  await page.locator('input[autocomplete=one-time-code]').fill(code)
  await page.locator('.auth-submit').click()
  await page.locator('.portrait-next').waitFor()
  await page.close()
}
