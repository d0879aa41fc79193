/*
 * Drives a desktop and a phone browser through creating and joining a chat over a troubled relay.
 * One test stalls the relay before the app is opened, then searches the collected console output
 * for the link's secrets. The other puts a TCP proxy in between and follows the subtitle's member
 * count while the line is cut, restored and frozen.
 */
import { expect } from 'vitest'
import { startTcpProxy } from '@dev/relay/tcp-proxy'
import { configScript, devConfig } from '../../scripts/config-script.mjs'
import { answerConfig } from './support/behind-node'
import { DESKTOP, PHONE, test } from './support/screens'

test('creates and joins a chat while the relay is unresponsive, and logs no invite secrets', async ({
  visitor,
  relay,
}) => {
  relay.set({ stalled: true })
  const [anna, boris] = await Promise.all([visitor('Anna', DESKTOP), visitor('Boris', PHONE)])
  const told: string[] = []
  // Listening starts before the first navigation, so lines logged during loading are searched too.
  for (const { context } of [anna, boris]) context.on('console', (line) => told.push(line.text()))
  await anna.page.goto('/')
  await anna.createIdentity()
  await anna.createChat('Tea')
  const link = await anna.copyLink()
  await boris.openInvite(link)
  await boris.createIdentity()
  await boris.isIn('Tea')

  const { searchParams } = new URL(link)
  const log = told.join('\n')
  // Proves that log lines were captured, since the checks below would also pass on an empty log.
  expect(log).toContain('[InviteContext]')
  for (const name of ['code', 'key', 'metaKey', 'it', 'poolKey'])
    expect(log, name).not.toContain(searchParams.get(name))
})

test('shows nobody as connected on a dead line, and replaces it', async ({ visitor, relay }) => {
  const proxy = await startTcpProxy(relay.url)
  const [vera, boris] = await Promise.all([visitor('Vera', DESKTOP), visitor('Boris', PHONE)])
  const config = configScript(devConfig(proxy.url))
  // Must precede loading, or the pages would not get the proxy's address.
  for (const { context } of [vera, boris]) await answerConfig(context, config)
  await vera.page.goto('/')
  await vera.createIdentity()
  await vera.createChat('Tea')
  await boris.openInvite(await vera.copyLink())
  await boris.createIdentity()
  await boris.isIn('Tea')
  const connected = (count: string) => vera.see('chat-subtitle').getByText(count).waitFor()
  await connected('2 of 2')

  await vera.context.setOffline(true)
  await connected('1 of 2')
  await vera.context.setOffline(false)
  await connected('2 of 2')

  // Unlike setOffline, this sends the browser no offline event, so the app has to notice the
  // silence itself.
  proxy.freeze()
  await connected('1 of 2')
  await boris.say('Milk or lemon?')
  await vera.message('Milk or lemon?').waitFor()
  await connected('2 of 2')
  proxy.stop()
})
