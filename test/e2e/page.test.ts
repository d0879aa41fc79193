import { expect } from 'vitest'
import { test } from './support/people'

test('the configuration is there before the first line of the app', async ({ person }) => {
  const name = `Anna's "pool" \\ \n\u2028 </script><script>`
  const anna = await person('anna', { defaultPool: { name, key: 'k' } })
  // Each code file notes what it finds before it runs; the configuration comes late.
  await anna.route('**/assets/*.js', async (route) => {
    const response = await route.fetch()
    const body = `globalThis.foundFirst ??= [globalThis.__KIV_CONFIG__];${await response.text()}`
    await route.fulfill({ response, body })
  })
  await anna.route('/config.js', async (route) => {
    await new Promise((later) => setTimeout(later, 300))
    await route.fallback()
  })
  await anna.goto('/')
  await anna.locator('#app > *').first().waitFor({ state: 'attached' })
  expect(await anna.evaluate('foundFirst[0].defaultPool.name')).toBe(name)
  // Code that is needed later may still be on its way.
  await anna.unrouteAll({ behavior: 'ignoreErrors' })
})

test('the page opens without a configuration, and under its policy', async ({ person }) => {
  const boris = await person('boris')
  const complaints: string[] = []
  boris.on('pageerror', (error) => complaints.push(error.message))
  boris.on('console', (line) => line.type() === 'error' && complaints.push(line.text()))
  await boris.route('/config.js', (route) => route.fulfill({ status: 404 }))
  await boris.goto('/chat/dev%3A1?key=1')
  await boris.locator('#app > *').first().waitFor({ state: 'attached' })
  expect(await boris.evaluate('typeof __KIV_CONFIG__')).toBe('undefined')
  expect(complaints.filter((text) => !text.includes('404'))).toEqual([])

  // Later than the call itself, which the policy does not cover.
  const evalLater = `new Promise((done) =>
    setTimeout(() => { try { done(eval('1')) } catch (error) { done(error.name) } }))`
  expect(await boris.evaluate(evalLater)).toBe('EvalError')
})
