import fs from 'node:fs'
import path from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'chrome']
const APPS = ['/Applications/Google Chrome.app/Contents/MacOS/Google Chrome']

/** The system's Chromium: the setting CHROMIUM, else the first one on the path. */
export function findChromium() {
  const folders = (process.env.PATH ?? '').split(path.delimiter)
  const programs = folders.flatMap((folder) => NAMES.map((name) => path.join(folder, name)))
  return [process.env.CHROMIUM, ...programs, ...APPS].find((file) => file && fs.existsSync(file))
}
