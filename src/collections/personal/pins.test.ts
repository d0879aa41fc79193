/*
 * Runs setChatPinned against an in-memory store that, like the real one, drops a value when the
 * body is empty, then passes what was stored to pinnedChatTimes.
 */
import { expect, test, vi } from 'vitest'
import { pinnedChatTimes, setChatPinned } from './pins'

test('pins and unpins a chat, skipping writes that would change nothing', async () => {
  interface Body {
    t?: object
    s?: { t: number }
  }
  const values = new Map<string, Body>()
  const write = vi.fn(async (_: string, { key, body }: { key: string; body: Body }) => {
    if (body.t) values.set(key, body)
    else values.delete(key)
  })
  const access = {
    where: async () => ({ chat: 'storage', owner: 'anna' }),
    value: async (_: string, __: string, key: string) => values.get(key),
    write,
    nowMicros: () => 9,
  }
  await setChatPinned(access, 'dev:1', false)
  await setChatPinned(access, 'dev:1', true)
  await setChatPinned(access, 'dev:1', true)
  const body = { t: { y: 'chat', i: 'dev:1' }, s: { t: 9 } }
  const pin = { owner: 'anna', name: 'pinned', key: 'chat:dev:1' }
  // Three calls, one write: the first finds nothing to unpin, and the third finds the chat already
  // pinned.
  expect(write.mock.calls).toEqual([['storage', { ...pin, body }]])

  const stored = Array.from(values, ([key, { s }]) => ({ key, state: s }))
  // A key with no id after the prefix is dropped, while a pin without a time stays, mapped to
  // undefined.
  expect(
    pinnedChatTimes([...stored, { key: 'chat:2', state: {} }, { key: 'chat:', state: {} }]),
  ).toEqual(
    new Map([
      ['dev:1', 9],
      ['2', undefined],
    ]),
  )
  await setChatPinned(access, 'dev:1', false)
  expect(values.size).toBe(0)
})
