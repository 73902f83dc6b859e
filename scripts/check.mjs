// Runs every check: what needs nothing from another at once, then the browser tests on the finished build.
import { spawn } from 'node:child_process'

const passed = await pass(
  run('Format', 'oxfmt --check .'),
  run('Lint', 'oxlint --type-aware --deny-warnings'),
  run('Types', 'vue-tsc --noEmit'),
  run('Unit tests', 'vitest run'),
  run('Production build', 'vite build --logLevel warn'),
)
if (passed && (await pass(run('Browser tests', 'playwright test')))) console.log('\nEverything passed.')

/** Shows the whole output of a check when it ends, and gives its name if it failed. */
function run(name, command) {
  const check = spawn(command, { shell: true })
  let output = ''
  for (const stream of [check.stdout, check.stderr])
    stream.setEncoding('utf8').on('data', (text) => (output += text))
  return new Promise((resolve) => {
    check.on('close', (status) => {
      console.log(`\n${name}\n${output.trim()}`)
      resolve(status === 0 ? '' : name)
    })
  })
}

async function pass(...checks) {
  const failed = (await Promise.all(checks)).filter(Boolean)
  if (failed.length) {
    console.log(`\nFailed: ${failed.join(', ')}`)
    // Ending at once would cut off what a pipe has yet to take.
    process.exitCode = 1
  }
  return !failed.length
}
