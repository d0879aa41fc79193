/*
 * Starts the real start script twice as child processes and reads the addresses that each prints.
 * The six addresses must differ, and a value stored under one user's address must be invisible
 * under the other's.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished } from 'vitest'
import { test } from './support/people'

/** Runs the `npm start` script and returns the URLs that it prints. */
async function startApp(): Promise<Record<'anna' | 'boris' | 'relay', string>> {
  const app = spawn(process.execPath, ['scripts/start.mjs'], {
    env: { ...process.env, NODE_ENV: 'development' },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  onTestFinished(async () => {
    app.kill()
    // A process that has already exited emits no second 'exit', so waiting for one would hang.
    if (app.exitCode === null) await once(app, 'exit')
  })
  let printed = ''
  // Leaving the loop would otherwise destroy the stream, and the running script's later output
  // would have no reader.
  for await (const part of app.stdout.iterator({ destroyOnReturn: false })) {
    printed += part
    // Output can arrive in pieces. The whitespace required after the last URL keeps one cut off in
    // mid-port from matching.
    const [, anna, boris, relay] =
      /Anna: +(\S+)\s+Boris: +(\S+)\s+Relay: +(\S+)\s/.exec(printed) ?? []
    if (anna && boris && relay) return { anna, boris, relay }
  }
  throw new Error(`the start ended early: ${printed}`)
}

test('the dev server gives two users separate storage, and a second instance picks other ports', async ({
  person,
}) => {
  const first = await startApp()
  const second = await startApp()
  const addresses = [first, second].flatMap((app) => [app.anna, app.boris, app.relay])
  expect(new Set(addresses).size).toBe(6)

  const page = await person('both')
  await page.goto(first.anna)
  await page.locator('#app > *').first().waitFor({ state: 'attached' })
  expect(await page.evaluate('__KIV_CONFIG__.defaultServerUrl')).toBe(first.relay)
  await page.evaluate(`localStorage.setItem('whose', 'Anna')`)
  // The same page and browser context are used, so only the change of address can separate the
  // storage.
  await page.goto(first.boris)
  await page.locator('#app > *').first().waitFor({ state: 'attached' })
  expect(await page.evaluate(`localStorage.getItem('whose')`)).toBeNull()
})
