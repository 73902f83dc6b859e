import type { EventEmitter } from 'node:events'
import { test as base, expect, type BrowserContext, type Page } from '@playwright/test'
import { preview } from 'vite'
import type { Fault } from '../sandbox/Faults'
import { fileHost } from './fileHost'
import { troubles } from './troubles'

export { expect }

interface UserState {
  tasks: { id: number; taskType: number; status: number }[]
  ledger: { amount: number }[]
  balance: number
}

const SLOW_LINE_MS = Number(process.env.SLOW_LINE_MS ?? 0)
const LAG_MS = Number(process.env.LAG_MS ?? 0)
const FIXTURES = 'sandbox/fixtures'
let lastPhone = 13_800_000_000 + (Date.now() % 100_000_000)

/** The local service behind the app: what a person could look up there, and the faults it can play. */
class Service {
  constructor(
    private readonly page: Page,
    readonly origin: string,
  ) {}

  async control<T>(path: string, body?: object): Promise<T> {
    const address = `${this.origin}/sandbox/${path}`
    const { request } = this.page.context()
    const reply = await (body ? request.post(address, { data: body }) : request.get(address))
    expect(reply.ok(), `${path}: ${reply.status()}`).toBe(true)
    return reply.json().catch(() => undefined)
  }

  fault = (fault: Fault) => this.control('faults', fault)
  clearFaults = () => this.page.context().request.delete(`${this.origin}/sandbox/faults`)
  deliver = () => this.control('deliver', {})
  log = () => this.control<{ method: string; path: string; code: number | null }[]>('log')
  expire = (phone: string) => this.control('expire', { phone })
  speed = (speed: number) => this.control('clock', { speed })
  state = (phone: string) => this.control<UserState>(`state?phone=${phone}`)
}

/** The app in the hand of a person: taps, typing and files. */
export class App {
  readonly service: Service
  /** The person's own number; every test is somebody else. */
  readonly phone = String(++lastPhone)

  constructor(
    readonly page: Page,
    readonly origin: string,
  ) {
    this.service = new Service(page, origin)
  }

  async open(settings: { theme?: string; locale?: string } = {}) {
    await this.page.addInitScript(({ theme, locale }) => {
      if (theme) localStorage.setItem('wb-theme', theme)
      if (locale) localStorage.setItem('wb-locale', locale)
      // As an iPhone does once a request was waited for.
      HTMLInputElement.prototype.click = () => {}
    }, settings)
    await this.page.goto(this.origin)
    await this.page.locator('.tool-card').first().waitFor()
  }

  tap = (name: string | RegExp) => this.page.getByRole('button', { name, exact: true }).first().click()

  /** The sheet that lies on top. */
  get sheet() {
    return this.page.locator('.native-sheet').last()
  }

  inSheet = (name: string | RegExp) => this.sheet.getByRole('button', { name, exact: true }).first()

  /** Waits for something on the screen, and checks contrast and names of all that is there. */
  look = async (shown: string) => {
    await expect(this.page.locator(shown).first()).toBeVisible()
    expect.soft(await troubles(this.page), shown).toEqual([])
  }

  async signIn(phone = this.phone) {
    const { page } = this
    await page.locator('.topbar .primary').click()
    await this.fillSignIn(phone)
    await page.locator('.account-strip').waitFor()
  }

  async fillSignIn(phone = this.phone) {
    const { page } = this
    await page.locator('input[type=tel]').fill(phone)
    await page.locator('.auth-consent').click()
    const sent = page.waitForResponse('**/user/sendCode')
    await page.locator('.auth-code-send').click()
    await sent
    const [message] = await this.service.control<{ code: string }[]>(`inbox?to=${phone}`)
    await page.locator('input[autocomplete=one-time-code]').fill(message!.code)
    const signedIn = page.waitForResponse('**/login/loginByPhoneAndMsg')
    await page.locator('.auth-submit').click()
    const { result } = await (await signedIn).json()
    if (result.firstLogin === 0) await this.skipQuestionnaire()
  }

  /** A new account is asked two questions, and need not answer them. */
  async skipQuestionnaire() {
    const next = this.page.locator('.portrait-next')
    await next.click()
    await next.click()
    await next.waitFor({ state: 'detached' })
  }

  /** Opens a tool from the sheet of all tools. */
  async openTool(name: string) {
    await this.tap('全部工具')
    await this.page.locator('.all-tool', { hasText: name }).click()
    await this.page.getByRole('heading', { name, level: 1 }).waitFor()
  }

  /** Does what opens a file chooser and picks files in it. */
  async pick(open: () => Promise<void>, ...files: string[]) {
    const chooser = this.page.waitForEvent('filechooser')
    await open()
    await (await chooser).setFiles(files.map((file) => `${FIXTURES}/${file}`))
  }

  /** Picks a video on the create screen, uploads it and waits for its price. */
  async uploadVideo(file = 'interview.mp4') {
    await this.pick(() => this.tap('点击上传文件'), file)
    await this.page.locator('.task-source-selected').waitFor()
    await this.tap('上传视频')
    await this.ready()
  }

  /** Brings videos into the library and comes back to the home screen. */
  async importVideos(...files: string[]) {
    const sheet = this.page.locator('.native-sheet')
    await this.tap('素材库')
    await this.tap('+ 上传素材')
    await this.pick(() => sheet.getByRole('button', { name: '视频', exact: true }).click(), ...files)
    await sheet.getByRole('button', { name: '上传素材', exact: true }).click()
    await sheet.getByRole('button', { name: '确认' }).click()
    await this.tap('工作台')
  }

  /** The task has its price and can be started. */
  async ready() {
    await expect(this.page.locator('.h5-submit-button')).toBeEnabled()
  }

  async confirm() {
    await this.page.locator('.h5-submit-button').click()
    await this.page.locator('.confirm-sheet').getByRole('button', { name: '确认' }).click()
  }
}

/** Holds every request for a while of its own, so that replies and screens come in any order. */
function answerLate(server: EventEmitter) {
  const [answer] = server.listeners('request')
  server.removeAllListeners('request')
  server.on('request', (...exchange) => setTimeout(answer!, SLOW_LINE_MS * Math.random() ** 2, ...exchange))
}

/**
 * A control can turn busy between the runner's look at it and the tap, which would be lost. One that can't be hit is waited
 * for instead. The second half of a double tap still reaches it.
 */
function waitForBusyControls() {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('.native-pressable-disabled:not(:focus) { pointer-events: none }')
  document.adoptedStyleSheets.push(sheet)
}

/** What no line of the app has foreseen, such as a field that the service sent as null. */
function typeErrors(context: BrowserContext) {
  const found: string[] = []
  const note = (text: string) => text.includes('TypeError') && found.push(text)
  context.on('weberror', (error) => note(error.error().stack ?? String(error.error())))
  context.on('console', (message) => message.type() === 'error' && note(message.text()))
  return found
}

export const test = base.extend<{ app: App }, { server: string }>({
  // Every worker has a service of its own, so that one test's faults never meet another test.
  server: [
    // oxlint-disable-next-line no-empty-pattern -- the runner reads what a fixture needs from this pattern
    async ({}, use, { workerIndex }) => {
      const server = await preview({
        mode: 'sandbox',
        logLevel: 'error',
        plugins: [fileHost],
        preview: { host: 'localhost', port: 4200 + workerIndex },
      })
      if (SLOW_LINE_MS) answerLate(server.httpServer)
      await use(new URL(server.resolvedUrls!.local[0]!).origin)
      await server.close()
    },
    { scope: 'worker' },
  ],
  app: async ({ page, server }, use) => {
    const app = new App(page, server)
    const faults = typeErrors(page.context())
    // No task ends behind a test's back: one that waits for an end sets the clock going.
    await app.service.speed(0)
    await app.service.control('lag', { ms: LAG_MS })
    await page.addInitScript(waitForBusyControls)
    await use(app)
    await app.service.clearFaults()
    expect(faults, 'the app has run into its own faults').toEqual([])
  },
})
