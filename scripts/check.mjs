// Runs every check, one after another, and ends at the first that fails.
import { spawnSync } from 'node:child_process'
import path from 'node:path'

const root = path.resolve(import.meta.dirname, '..')
const bin = path.join(root, 'node_modules', '.bin')
const checks = [
  ['Format', 'oxfmt', '--check', '.'],
  ['Lint', 'oxlint', '--type-aware', '--deny-warnings'],
  ['Types', 'vue-tsc', '--noEmit'],
  ['Unit tests', 'vitest', 'run'],
  ['Production build', 'vite', 'build'],
  ['Browser tests', 'playwright', 'test'],
]

for (const [name, program, ...args] of checks) {
  console.log(`\n${name}`)
  const { status } = spawnSync(path.join(bin, program), args, {
    cwd: root,
    stdio: 'inherit',
    shell: process.platform === 'win32',
  })
  if (status !== 0) {
    console.error(`\n${name}: failed`)
    process.exit(status ?? 1)
  }
}
console.log('\nEverything passed.')
