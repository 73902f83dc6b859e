import { PHONE } from './benchUser.mjs'

const NODES = 40
const COLUMNS = 5
const MOVES = 90

/** A chain of image steps, in rows. */
function chain() {
  const nodes = Array.from({ length: NODES }, (_, index) => ({
    key: `step${index + 1}`,
    kind: 'capability',
    capability: 'image.generate',
    intent: 'create',
    params: { prompt: `海边 ${index}` },
    x: 320 * (index % COLUMNS),
    y: 400 * Math.floor(index / COLUMNS),
  }))
  const edges = nodes
    .slice(1)
    .map(({ key }, index) => ({ from: nodes[index].key, to: key, toPort: 'referenceImage' }))
  return { schemaVersion: 3, nodes, edges }
}

/** Drags a node and pinches a board of 40 nodes with their pictures, and gives the longest time between two frames. */
export async function canvasFrame(context, address) {
  const page = await context.newPage()
  const tap = (name) => page.getByRole('button', { name, exact: true }).first().click()
  await page.goto(address)
  await page.locator('.account-strip').waitFor()
  const { ledger } = await (await context.request.get(`${address}/sandbox/state?phone=${PHONE}`)).json()
  await page.evaluate(
    ([key, draft]) => localStorage.setItem(key, JSON.stringify(draft)),
    [`wembix-app-draft:${ledger[0].owner}:canvas:new`, { version: 0, name: 'bench', graph: chain() }],
  )
  await context.request.post(`${address}/sandbox/clock`, { data: { speed: 1000 } })
  await tap('全部工具')
  await page.locator('.all-tool', { hasText: '创作画布' }).click()
  await page.locator('.recovery-card').click()
  for (const name of ['保存并运行', '查看预估积分', '确认并运行']) await tap(name)
  await page
    .locator('.canvas-node img')
    .nth(NODES - 1)
    .waitFor({ state: 'attached' })
  await page.keyboard.press('Escape')
  await page.evaluate(() =>
    Promise.all([...document.querySelectorAll('.canvas-node img')].map((image) => image.decode())),
  )
  await context.request.post(`${address}/sandbox/clock`, { data: { speed: 1 } })

  const screen = await context.newCDPSession(page)
  const touch = (type, points = []) =>
    screen.send('Input.dispatchTouchEvent', { type, touchPoints: points.map(([x, y], id) => ({ x, y, id })) })
  /** `fingers` is told how far the gesture is out, from 0 to 1 and back. */
  async function gesture(fingers) {
    await touch('touchStart', fingers(0))
    for (let move = 1; move <= MOVES; move++)
      await touch('touchMove', fingers(Math.sin((Math.PI * move) / MOVES)))
    await touch('touchEnd')
  }

  const { x, y } = await page.locator('[data-node=step18]').boundingBox()
  await page.evaluate(() => {
    window.frameTimes = []
    const note = (time) => window.frameTimes.push(time) && requestAnimationFrame(note)
    requestAnimationFrame(note)
  })
  await gesture((out) => [[x + 20 + 120 * out, y + 20 + 120 * out]])
  await gesture((out) => [
    [165 - 140 * out, 420],
    [225 + 140 * out, 420],
  ])
  const times = await page.evaluate(() => window.frameTimes)
  await page.close()
  return Math.round(Math.max(...times.slice(1).map((time, index) => time - times[index])))
}
