/*
 * Checks that a history too long for one sync response reaches a member completely, whether in one
 * go or with the page closed midway. Anna writes `MANY` events through the engine in her page, and
 * Boris's client fetches them through the relay. The tests compare the messages on both sides, and
 * read the frames recorded by the relay to judge the size of the answers and whether requests come
 * to an end.
 */
import { expect } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { sleep } from '@/base/sleep'
import { REQUEST_TIMEOUT_MS } from '@/sync/exchange/requests'
import { type EngineClient, test, until } from './support/engines'
import { untilStable } from '../support/until'

/** More events than fit in one sync response, all within one hour. */
const MANY = 3500

/**
 * The function runs in the client's page, so the table name and the chat id are handed over as
 * arguments.
 */
const count = (client: EngineClient, table: 'rawEvents' | 'messagesView', chatId: string) =>
  client.do(([name, id]) => engine.db[name].where({ chatId: id }).count(), [table, chatId] as const)

const write = (client: EngineClient, chatId: string) =>
  client.do(([id, many]) => engine.write(id, many), [chatId, MANY] as const)

/** Returns the sync frames of one class that clients sent, from index `start` on. */
const syncFrames = (relay: Relay, cl: string, start = 0) =>
  relay.frames.slice(start).filter(({ dir, text }) => dir === 'in' && text.includes(`"cl":"${cl}"`))

test('syncs a long history to a new member in size-limited responses', async ({
  relay,
  client,
}) => {
  const [anna, boris] = [await client('anna'), await client('boris')]
  const chat = await anna.create({
    chatName: 'Чай',
    chatType: 'group',
    encryptionMode: 'basic',
    inviteMode: 'closed',
  })
  // Written before Boris is admitted, so the whole history has to reach him by sync.
  await write(anna, chat)
  await anna.admit(boris, chat)
  // Waits for a cheap row count first. The full messages are compared once, afterwards.
  await until(
    async () => expect(await count(boris, 'messagesView', chat)).toBeGreaterThanOrEqual(MANY),
    200_000,
  )
  expect(await boris.messages(chat)).toEqual(await anna.messages(chat))
  const answers = await anna.do(
    (texts) => Promise.all(texts.map((text) => engine.measure(text))),
    syncFrames(relay, 'r').map(({ text }) => text),
  )
  // With 3500 events and at most 3000 in an answer, at least two answers are needed.
  expect(answers.length).toBeGreaterThan(1)
  for (const { events, size } of answers) {
    expect(events).toBeLessThanOrEqual(3000)
    expect(size).toBeLessThanOrEqual(3 * 1024 * 1024)
  }
})

test('resumes a history sync after the page was closed midway', async ({ relay, client }) => {
  const [anna, boris] = [await client('anna'), await client('boris')]
  const chat = await anna.create({
    chatName: 'Чай',
    chatType: 'group',
    encryptionMode: 'basic',
    inviteMode: 'closed',
  })
  await anna.admit(boris, chat)
  await anna.say(chat, 'hello')
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
  // Sets the unread count to a known start. Of the 3501 messages in the end, `hello` has been
  // read, so exactly 3500 must be unread.
  await boris.do((id) => engine.service.markChatAsRead(id), chat)
  await boris.page.goto('about:blank')
  await write(anna, chat)

  // Closes the page twice during the sync: first once more than 200 raw events are stored, then
  // once more than 200 messages are ready for display. The wait before closing makes sure that
  // some progress is there to resume from.
  for (const table of ['rawEvents', 'messagesView'] as const) {
    await boris.open()
    await until(async () => expect(await count(boris, table, chat)).toBeGreaterThan(200), 200_000)
    await boris.page.goto('about:blank')
  }
  await boris.open()
  await until(async () => expect(await boris.messages(chat)).toHaveLength(MANY + 1), 200_000)
  expect(await boris.messages(chat)).toEqual(await anna.messages(chat))
  await until(async () => {
    const row = await boris.do((id) => engine.db.chats.get(id), chat)
    expect(row).toMatchObject({ unreadCount: MANY })
  })

  // Once in sync, the clients send no more requests. One that Boris's closed page left unanswered
  // is first repeated, when it times out.
  await untilStable(() => syncFrames(relay, 'q').length, REQUEST_TIMEOUT_MS + 5000)
  // Remembers where the recorded frames end, so that the check after ten quiet seconds sees just
  // the later ones. Comparing with an empty list prints any stray request on failure.
  const start = relay.frames.length
  await sleep(10_000)
  expect(syncFrames(relay, 'q', start)).toEqual([])
})
