import fs from 'node:fs'
import path from 'node:path'
import { chromium } from '@playwright/test'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const APPS = ['/Applications/Google Chrome.app/Contents/MacOS/Google Chrome']

/** The system's Chromium, else the one that Playwright installs. */
export function findChromium() {
  return systemChromium() ?? chromium.executablePath()
}

/** The setting CHROMIUM, else the first one on the path. */
export function systemChromium() {
  const folders = (process.env.PATH ?? '').split(path.delimiter)
  const programs = folders.flatMap((folder) => NAMES.map((name) => path.join(folder, name)))
  return [process.env.CHROMIUM, ...programs, ...APPS].find((file) => file && fs.existsSync(file))
}
