// Gets the project ready before the real command; a second run finds everything in place and ends at once.
// `--browser` also makes sure that there is a browser for the tests.
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'

const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) stop('Wembix needs Node.js 20.19 or newer.')

const root = path.resolve(import.meta.dirname, '..')
installPackages()
if (process.argv.includes('--browser')) await installChromium()

/** A copy of the lock file beside the packages tells whether they are the ones it names. */
function installPackages() {
  const stamp = path.join(root, 'node_modules', '.wembix-lock')
  const lock = fs.readFileSync(path.join(root, 'package-lock.json'), 'utf8')
  if (fs.existsSync(stamp) && fs.readFileSync(stamp, 'utf8') === lock) return
  console.log('Installing packages …')
  if (!run('npm ci --no-audit --no-fund')) stop('The packages could not be installed.')
  fs.writeFileSync(stamp, lock)
}

async function installChromium() {
  // This needs the packages.
  const { findChromium, systemChromium } = await import('./chromium.mjs')
  if (process.getuid?.() === 0 && !fs.existsSync(findChromium())) installDebianPackage()
  // Playwright ends at once if its browser is complete.
  if (systemChromium() || run('playwright install --no-shell chromium')) return
  stop('The browser tests need Chromium: install it, or name its program in the setting CHROMIUM.')
}

/** Some machines reach these packages and no other download. */
function installDebianPackage() {
  console.log('Installing Chromium for the browser tests …')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const options = { env, stdio: ['ignore', 'ignore', 'inherit'] }
  spawnSync('apt-get', ['update', '-qq'], options)
  spawnSync('apt-get', ['install', '-y', '-qq', 'chromium'], options)
}

/** Shows what a command prints, and tells whether it succeeded. */
function run(command) {
  return spawnSync(command, { cwd: root, stdio: 'inherit', shell: true }).status === 0
}

function stop(reason) {
  console.error(reason)
  process.exit(1)
}
