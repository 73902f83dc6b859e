// Gets the project ready before the real command; a second run finds everything in place and ends at once.
// `--browser` also makes sure that there is a browser for the tests.
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { findChromium } from './chromium.mjs'

const root = path.resolve(import.meta.dirname, '..')
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) stop('Wembix needs Node.js 20.19 or newer.')

installPackages()
if (process.argv.includes('--browser') && !findChromium()) installChromium()

/** A copy of the lock file beside the packages tells whether they are the ones it names. */
function installPackages() {
  const stamp = path.join(root, 'node_modules', '.wembix-lock')
  const lock = fs.readFileSync(path.join(root, 'package-lock.json'), 'utf8')
  if (fs.existsSync(stamp) && fs.readFileSync(stamp, 'utf8') === lock) return
  console.log('Installing packages …')
  const options = { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' }
  const { status } = spawnSync('npm', ['ci', '--no-audit', '--no-fund'], options)
  if (status !== 0) stop('The packages could not be installed.')
  fs.writeFileSync(stamp, lock)
}

function installChromium() {
  const hint = 'The browser tests need Chromium: install it, or name its program in the setting CHROMIUM.'
  if (process.platform !== 'linux' || process.getuid?.() !== 0 || !has('apt-get')) stop(hint)
  console.log('Installing Chromium for the browser tests …')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const options = { env, stdio: ['ignore', 'ignore', 'inherit'] }
  spawnSync('apt-get', ['update', '-qq'], options)
  spawnSync('apt-get', ['install', '-y', '-qq', 'chromium'], options)
  if (!findChromium()) stop(hint)
}

function has(program) {
  return spawnSync('which', [program]).status === 0
}

function stop(reason) {
  console.error(reason)
  process.exit(1)
}
