/*
 * Drives LocalOps through a real EventStore and MessageCache, so the checks cover the whole path
 * from an emitted event to the pending map and the chat's list. New instances are built before
 * each test, and small helpers emit the events of a message's life. The outcome is read right
 * after an emit, so the tests depend on the store calling its subscribers synchronously.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { computed } from 'vue'
import type { MessageView } from '@/protocol/types'
import { EventStore } from '../event-store'
import { LocalOps } from './local-ops'
import { MessageCache } from './message-cache'

const CHAT = 'tea'
let store: EventStore
let lists: MessageCache
let ops: LocalOps

beforeEach(() => {
  // Keeps the output quiet and lets the last test count the calls of console.error.
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  store = new EventStore()
  lists = new MessageCache()
  ops = new LocalOps(store, lists)
})
afterEach(() => void vi.restoreAllMocks())

/**
 * Id and times all follow from one number: message(5) is m5, created at 5 ms, so a higher number
 * is a newer message.
 */
const message = (at: number, more: Partial<MessageView> = {}): MessageView => ({
  id: `m${at}`,
  chatId: CHAT,
  senderAvatarId: 'me',
  type: 'text',
  content: 'Tea?',
  createdAt: new Date(at),
  ts: at * 1000,
  status: 'sent',
  ...more,
})
const write = (at: number) => store.emit('MESSAGE_CREATED', CHAT, message(at))
const remove = (messageId: string) =>
  store.emit('MESSAGE_DELETED', CHAT, { messageId, deletedBy: 'did:me', deletedAt: new Date(9) })
const edit = (messageId: string, newContent: string) =>
  store.emit('MESSAGE_EDITED', CHAT, { messageId, newContent, editedAt: new Date(9) })

test('lists an outgoing message as pending synchronously, until it is sent', () => {
  // The list is showing an older part of the history.
  const window = { olderBeyond: true, newerBeyond: true }
  // With newerBeyond set, admit would refuse a message newer than m2. The outgoing m5 is listed
  // because LocalOps calls insert, which ignores the bounds.
  lists.getOrCreate(CHAT).applyWindow([message(1), message(2)], window)
  write(5)
  expect(lists.get(CHAT)?.items.at(-1)).toMatchObject({ id: 'm5', status: 'pending' })
  expect(ops.getPendingForChat(CHAT)).toMatchObject([{ createdAt: 5, message: { id: 'm5' } }])

  ops.setEnvelopeState('m5', 'queued')
  // m1 came with the window and was never pending, so its state is dropped.
  ops.setEnvelopeState('m1', 'queued')
  expect([ops.getEnvelopeState('m5'), ops.getEnvelopeState('m1')]).toEqual(['queued', undefined])
  store.emit('MESSAGE_SENT', CHAT, { messageId: 'm5' })
  expect([lists.findMessage('m5')?.status, ops.getPendingCount()]).toEqual(['sent', 0])
})

test('counts held messages until they are sent, deleted or released, and ignores edits', () => {
  const held = computed(() => ops.heldCount(CHAT))
  for (const at of [1, 2, 3, 4]) {
    write(at)
    ops.markHeld(CHAT, `m${at}`)
    // Held messages are keyed by id, so marking one twice still counts once.
    ops.markHeld(CHAT, `m${at}`)
  }
  ops.markHeld(CHAT, 'edit-of-m1')
  expect([held.value, ops.heldCount('work')]).toEqual([4, 0])
  store.emit('MESSAGE_SENT', CHAT, { messageId: 'm1' })
  expect(held.value).toBe(3)
  remove('m2')
  expect(held.value).toBe(2)
  ops.releaseHeld('m3')
  expect(held.value).toBe(1)
  ops.clearHeld('work')
  expect(held.value).toBe(1)
  ops.clearHeld(CHAT)
  expect(held.value).toBe(0)
})

test('retries a pending message with its latest edit, and skips it once deleted', () => {
  for (const at of [1, 2, 3, 4]) write(at)
  edit('m1', 'Coffee?')
  remove('m2')
  // Another tab deleted this one.
  lists.updateMessage('m3', { isDeleted: true })
  // Read anew at each call, from the list's copy where there is one. That is how m3, deleted in
  // the list alone, drops out.
  const texts = () => ops.getMessagesForRetry().map(({ id, content }) => [id, content])
  expect(texts()).toEqual([
    ['m1', 'Coffee?'],
    ['m4', 'Tea?'],
  ])
  expect(lists.findMessage('m2')).toMatchObject({ isDeleted: true, deletedBy: 'did:me' })

  // Without the list the texts come from the pending copies, which take each edit event as well:
  // m1 was edited before the list went, m4 after.
  lists.delete(CHAT)
  edit('m4', 'Water?')
  expect(texts()).toContainEqual(['m1', 'Coffee?'])
  expect(texts()).toContainEqual(['m4', 'Water?'])
})

test('keeps pending messages if the database read fails, and ignores events after destroy', async () => {
  write(1)
  // The rejection is caught and logged inside, so this await does not throw.
  await ops.rehydratePending({ pendingSends: () => Promise.reject(new Error('closed')) })
  expect(ops.isPending('m1')).toBe(true)
  expect(console.error).toHaveBeenCalledOnce()
  // Destroying empties the pending map, which drops m1, and unsubscribes, so m2 is neither tracked
  // nor listed.
  ops.destroy()
  write(2)
  expect([ops.getPendingCount(), lists.hasMessage('m2')]).toEqual([0, false])
})
