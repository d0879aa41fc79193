import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { until } from '@test/support/until'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { RawEventRow } from '@/storage/schema'
import { setMissingHistory } from '@/sync/missing'
import type { TimelineValue, ViewName, ViewParams, ViewValues } from '../../contract/types'
import { LocalClient } from '../client'

const CHAT = 'tea:1'
const DAY = Date.UTC(2026, 4, 5)
const BORIS = 'did:boris'

let db: ChatDatabase
const stops: (() => void)[] = []
beforeEach(() => {
  db = new ChatDatabase(`timeline-${Math.random()}`)
})
afterEach(() => {
  for (const stop of stops.splice(0)) stop()
  setMissingHistory(CHAT, null)
})

const micros = (second: number) => (DAY + second * 1000) * 1000

/** The message of one second of the day. */
const message = (second: number, more: Partial<MessageView> = {}): MessageView => ({
  id: `m${second}`,
  chatId: CHAT,
  senderAvatarId: BORIS,
  type: 'text',
  content: '',
  createdAt: new Date(DAY + second * 1000),
  ts: micros(second),
  status: 'sent',
  ...more,
})

function watch<Name extends ViewName>(view: Name, params: ViewParams[Name]) {
  const values: ViewValues[Name][] = []
  const source = { db }
  const client = new LocalClient({ timeline: source, reactions: source, receipts: source })
  const stop = client.watch(view, params, (value) => values.push(value))
  stops.push(stop)
  const expectSoon = (check: (value: ViewValues[Name] | undefined) => void) =>
    until(() => check(values.at(-1)))
  return { values, expectSoon, stop }
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const idsOf = (value: TimelineValue | undefined) => value?.messages.map(({ id }) => id)

test('a window shows the newest rows, or those around a message or a time', async () => {
  await db.messagesView.bulkPut([
    ...Array.from({ length: 9 }, (_, at) => message(at + 1)),
    message(5, { id: 'elsewhere', chatId: 'tea:2' }),
  ])
  const newest = ['m7', 'm8', 'm9']
  const cases: [Partial<ViewParams['timeline']>, string[], older: boolean, newer: boolean][] = [
    [{ limit: 3, win: 3 }, newest, true, false],
    [{ limit: 4, around: 'm4' }, ['m2', 'm3', 'm4', 'm5', 'm6'], true, true],
    [{ limit: 4, aroundTs: micros(5) + 999 }, ['m3', 'm4', 'm5', 'm6'], true, true],
    [{ limit: 3, around: 'elsewhere' }, newest, true, false],
    [{ limit: 3, around: 'gone' }, newest, true, false],
    [{ limit: 9 }, Array.from({ length: 9 }, (_, at) => `m${at + 1}`), false, false],
  ]
  for (const [window, ids, hasOlder, hasNewer] of cases) {
    const { expectSoon } = watch('timeline', { chat: CHAT, limit: 1, ...window })
    await expectSoon((value) => {
      expect(idsOf(value)).toEqual(ids)
      expect(value).toMatchObject({ chatId: CHAT, hasOlder, hasNewer })
      expect(value?.win).toBe(window.win)
    })
  }

  const { values, expectSoon, stop } = watch('timeline', { chat: CHAT, limit: 2 })
  await expectSoon((value) => expect(idsOf(value)).toEqual(['m8', 'm9']))
  await db.messagesView.put(message(10, { isDeleted: true }))
  await expectSoon((value) => expect(idsOf(value)).toEqual(['m9', 'm10']))
  const { length } = values
  stop()
  await db.messagesView.put(message(11))
  await pause(30)
  expect(values).toHaveLength(length)
})

test('a window that makes no sense is refused before anything is read', () => {
  const { timeline } = { timeline: { db } }
  const cases: [object, string][] = [
    [{}, ' без чата'],
    [{ chat: CHAT }, ' без размера окна'],
    [{ chat: CHAT, limit: 0 }, ' без размера окна'],
    [{ chat: CHAT, limit: 1, around: 'm', aroundTs: 1 }, ': around и aroundTs вместе — два якоря'],
    ...[-1, 1.5].map((win): [object, string] => [
      { chat: CHAT, limit: 1, win },
      `: номер намерения win=${win} — не целое неотрицательное`,
    ]),
  ]
  for (const [params, words] of cases)
    expect(() => new LocalClient({ timeline }).watch('timeline', params as never, vi.fn())).toThrow(
      new Error(`[LocalClient] Вид timeline${words}`),
    )
  for (const view of ['chats', 'timeline', 'reactions', 'receipts', 'files'] as const) {
    const words = `[LocalClient] Вид ${view} без источника`
    expect(() => new LocalClient({}).watch(view, {} as never, vi.fn())).toThrow(words)
  }
  expect(db.isOpen()).toBe(false)
})

test('the older edge says why nothing older is shown', async () => {
  const event = (id: string, second: number, more: Partial<RawEventRow> = {}): RawEventRow => ({
    id,
    chatId: CHAT,
    streamType: 'messages',
    envelopeType: 'M',
    timestamp: micros(second),
    wallClockTime: new Date(DAY + second * 1000),
    envelope: '',
    chunkId: '',
    materialized: true,
    ...more,
  })
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  const edge = (expected: string | undefined) =>
    expectSoon((value) => expect(value).toHaveProperty('olderEdge', expected))
  await expectSoon((value) =>
    expect(value).toEqual({ chatId: CHAT, messages: [], hasOlder: false, hasNewer: false }),
  )

  await db.rawEvents.put(event('early', 1, { materialized: false }))
  await edge('not-materialized')
  await db.messagesView.bulkPut([message(3, { id: 'founding', type: 'genesis' }), message(4)])
  // Its oldest row has no event of its own in the log.
  await edge('end')
  await db.rawEvents.put(event('founding', 3))
  await edge('not-materialized')
  setMissingHistory(CHAT, '2026-05-05')
  await db.rawEvents.update('early', { materialized: true })
  await edge('not-fetched')
  setMissingHistory(CHAT, '2026-05-06')
  await edge('end')
  await db.chats.put({ id: CHAT, retentionErasedUntilMs: 1 } as never)
  await edge('retention')
  await db.messagesView.bulkPut(Array.from({ length: 5 }, (_, at) => message(at + 5)))
  await expectSoon((value) => expect(value).not.toHaveProperty('olderEdge'))
})

test('a row older than its chat is marked, and the time of a forwarded one is a time', async () => {
  await db.messagesView.bulkPut([
    message(5, { type: 'genesis' }),
    message(1),
    message(6, { forwardedFrom: { originalTimestamp: new Date(7).toISOString() as never } }),
  ])
  const { expectSoon } = watch('timeline', { chat: CHAT, limit: 5 })
  await expectSoon((value) => expect(value?.messages).toHaveLength(3))
  await expectSoon((value) => {
    const [founding, old, forwarded] = value!.messages
    expect(founding).not.toHaveProperty('tsUntrusted')
    expect(old).toMatchObject({ id: 'm1', tsUntrusted: true })
    expect(forwarded?.forwardedFrom).toEqual({ originalTimestamp: new Date(7) })
  })
})

test('reactions and receipts are those of the messages in the window', async () => {
  await db.messagesView.bulkPut(Array.from({ length: 6 }, (_, at) => message(at + 1)))
  const about = (messageId: string, senderDid = BORIS) => ({
    id: `${messageId} ${senderDid}`,
    chatId: CHAT,
    messageId,
    senderDid,
    senderName: 'B.',
  })
  const reaction = (messageId: string, at: number) => ({
    ...about(messageId),
    emoji: '🍵',
    createdAt: new Date(at),
  })
  const receipt = (messageId: string, senderDid?: string) => ({
    ...about(messageId, senderDid),
    readAt: new Date(1),
  })
  await db.reactionsView.bulkPut([reaction('m1', 9), reaction('m5', 8), reaction('m6', 7)])
  await db.readReceiptsView.bulkPut([receipt('m3'), receipt('m6'), receipt('m6', 'did:anna')])

  const newest = watch('reactions', { chat: CHAT, limit: 2 })
  const around = watch('receipts', { chat: CHAT, limit: 2, around: 'm3' })
  const all = watch('receipts', { chat: CHAT })
  await newest.expectSoon((value) =>
    expect(value).toEqual({
      chatId: CHAT,
      reactions: ['m6', 'm5'].map((messageId, at) => ({
        messageId,
        emoji: '🍵',
        senderDid: BORIS,
        senderName: 'B.',
        createdAt: new Date(7 + at),
      })),
    }),
  )
  await around.expectSoon((value) =>
    expect(value?.receipts).toEqual([
      { messageId: 'm3', senderDid: BORIS, senderName: 'B.', readAt: new Date(1) },
    ]),
  )
  await all.expectSoon((value) =>
    expect(value?.receipts.map(({ messageId, senderDid }) => [messageId, senderDid])).toEqual([
      ['m3', BORIS],
      ['m6', 'did:anna'],
      ['m6', BORIS],
    ]),
  )

  // A name, a row, and a message that moves the window.
  await db.chatIntroductions.put({
    id: 's',
    chatId: CHAT,
    avatarDid: BORIS,
    avatarName: 'Boris',
  } as never)
  await newest.expectSoon((value) =>
    expect(value?.reactions[0]).toMatchObject({ senderName: 'Boris' }),
  )
  await db.reactionsView.delete(`m6 ${BORIS}`)
  await newest.expectSoon((value) => expect(value?.reactions).toHaveLength(1))
  await db.messagesView.put(message(7))
  await newest.expectSoon((value) => expect(value?.reactions).toEqual([]))
  await db.readReceiptsView.put(receipt('m4'))
  await around.expectSoon((value) => expect(value?.receipts).toHaveLength(2))
})

test('what is said before the window is known does not bring the whole chat', async () => {
  await db.messagesView.bulkPut([message(1), message(2)])
  const receipt = (messageId: string) => ({
    id: messageId,
    chatId: CHAT,
    messageId,
    senderDid: BORIS,
    senderName: 'B.',
    readAt: new Date(1),
  })
  let read = () => {}
  const inWindow = new Promise<void>((resolve) => (read = resolve))
  const around = db.getMessagesAround
  vi.spyOn(db, 'getMessagesAround').mockImplementation(async (...asked) => {
    await inWindow
    return around.call(db, ...asked)
  })
  const all = watch('receipts', { chat: CHAT })
  const one = watch('receipts', { chat: CHAT, limit: 1, around: 'm2' })
  await db.readReceiptsView.bulkPut([receipt('m1'), receipt('m2')])
  await all.expectSoon((value) => expect(value?.receipts).toHaveLength(2))
  read()
  await one.expectSoon((value) => expect(value).toBeDefined())
  for (const { receipts } of one.values)
    expect(receipts.map(({ messageId }) => messageId)).toEqual(['m2'])
})
