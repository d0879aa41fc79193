// Runs all checks beside all tests, and fails if any of them does. Passes its arguments to Vitest.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'

const vitest = fileURLToPath(new URL('../node_modules/vitest/vitest.mjs', import.meta.url))
const tests = spawn(process.execPath, [vitest, 'run', ...process.argv.slice(2)], {
  stdio: 'inherit',
})
const tested = once(tests, 'exit')

// Held back until all checks are done, so that it is not torn apart by the tests' lines.
const report = []
const checks = spawn(process.execPath, [process.env.npm_execpath, 'run', 'check'])
for (const stream of [checks.stdout, checks.stderr]) stream.on('data', (text) => report.push(text))
const [checkCode] = await once(checks, 'close')
process.stdout.write(Buffer.concat(report))

const [testCode] = await tested
if (checkCode) console.error('\nThe checks have failed: see their report above.')
process.exitCode = checkCode || (testCode ?? 1)
