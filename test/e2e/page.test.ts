import { expect, inject } from 'vitest'
import { test } from './support/people'

test("loads config.js before any of the app's code runs", async ({ person }) => {
  const name = `Anna's "pool" \\ \n\u2028 </script><script>`
  const anna = await person('anna', { defaultPool: { name, key: 'k' } })
  // Make each script record the configuration it finds, and delay config.js.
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
  // Lazy chunks may still be loading.
  await anna.unrouteAll({ behavior: 'ignoreErrors' })
})

test('starts without config.js and under the content security policy', async ({ person }) => {
  const boris = await person('boris')
  const complaints: string[] = []
  boris.on('pageerror', (error) => complaints.push(error.message))
  boris.on('console', (line) => line.type() === 'error' && complaints.push(line.text()))
  await boris.route('/config.js', (route) => route.fulfill({ status: 404 }))
  await boris.goto('/chat/dev%3A1?key=1')
  await boris.locator('#app > *').first().waitFor({ state: 'attached' })
  expect(await boris.evaluate('typeof __KIV_CONFIG__')).toBe('undefined')
  expect(complaints.filter((text) => !text.includes('404'))).toEqual([])

  // Code run directly by `evaluate` is exempt from the policy, so call eval from a timer.
  const evalLater = `new Promise((done) =>
    setTimeout(() => { try { done(eval('1')) } catch (error) { done(error.name) } }))`
  expect(await boris.evaluate(evalLater)).toBe('EvalError')
})

test.for(['/', '/join/dev%3Atea'])(
  'says at %s that it needs HTTPS when served over plain HTTP',
  async (path, { person }) => {
    const anna = await person('anna')
    // Browsers treat localhost as secure, so the page needs another host name.
    const origin = 'http://chat.test'
    await anna.route(`${origin}/**`, async (route) => {
      const url = route.request().url().replace(`${origin}/`, inject('page'))
      await route.fulfill({ response: await route.fetch({ url }) })
    })
    await anna.goto(origin + path)
    expect(await anna.getByTestId('needs-https').innerText()).toContain('HTTPS')
    expect(await anna.getByTestId('join-chat-button').count()).toBe(0)
    // Requests that are still on their way would fail when the page closes.
    await anna.unrouteAll({ behavior: 'ignoreErrors' })
  },
)
