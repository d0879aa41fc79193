/*
 * Checks the test relay itself, with raw clients in place of the application's router. The first
 * test passes text between a browser socket and a Node socket and compares it character by
 * character. The second steers a relay in Node from the page: it drops frames, reads the frame
 * log, cuts a connection and restarts.
 */
import { expect, test } from 'vitest'
import { RawClient } from '@dev/relay/raw-client'
import { startRelay, connectFromNode } from './support/relay'

const CHAT = 'dev:general:1'

test('relays an envelope between a browser socket and a Node socket', async () => {
  const relay = await startRelay()
  const page = await new RawClient(new WebSocket(relay.url)).opened()
  const node = await connectFromNode(relay.url)
  await page.enter(CHAT)
  await node.enter(CHAT)

  // Irregular spacing, one escaped letter beside unescaped ones and the number 1.0 would change if
  // the relay parsed and serialised the envelope again.
  const text = `{ "v":3,"id":"one", "c":"${CHAT}","ts":1,"e":"\\u043f\u0440\u{1F98A}","x":{"y":[1.0]} }`
  page.sendText(text)
  expect((await page.until('envelope')).map(({ type }) => type)).toEqual(['ack', 'envelope'])
  expect((await node.next('envelope')).text).toBe(text)

  await node.sendText(text.replace('one', 'two'))
  expect((await page.next('envelope')).text).toBe(text.replace('one', 'two'))

  page.close()
  await node.close()
  await relay.stop()
})

test("controls a Node relay's switches and rules from a browser test", async () => {
  const relay = await startRelay()
  // The path segment before /ws names the client, which is how the rule and the cut below find it.
  const page = await new RawClient(new WebSocket(relay.url.replace('/ws', '/anna/ws'))).opened()
  const remove = await relay.rule({ client: 'anna', type: 'peers' }, 'drop')
  page.send('peers_request', {})
  page.send('ice_request', {})
  await relay.seen({ client: 'anna', dir: 'out', type: 'ice_servers' })
  // One frame up to ice_servers means that no peers reply came before it. The dropped reply is
  // missing from the frame log below too.
  expect((await page.until('ice_servers')).length).toBe(1)
  await remove()
  page.send('peers_request', {})
  await page.next('peers')
  expect((await relay.frames()).map(({ dir, type }) => `${dir} ${type}`)).toEqual([
    'in peers_request',
    'in ice_request',
    'out ice_servers',
    'in peers_request',
    'out peers',
  ])

  await relay.client('anna').cut({ abrupt: true })
  // Browsers report 1006 when a connection ends without a close frame.
  expect(await page.closed()).toBe(1006)
  await relay.stop()
  await relay.start()
  await relay.set({ difficulty: 3 })
  const again = await new RawClient(new WebSocket(relay.url)).opened()
  again.send('knock_probe', { chatId: '__v1:knock:1' })
  expect((await again.payload('knock_terms')).difficulty).toBe(3)
  await relay.stop()
})
