/*
 * Runs the outbox and event store wiring against a real ChatDatabase, with a Storage kept in
 * memory that can be made to refuse. The tests emit events on a chat state and then poll the
 * database or a spy, because the handlers finish their writes after emit has returned. The
 * database and the stored map outlast a single page() call, so calling it twice within a test acts
 * as a reload.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import { storageFull } from '@/storage/cleanup/quota'
import { seatIdOf } from '@/storage/user/identities'
import { MembershipChanges } from '../membership/membership-changed'
import type { SeatWait } from '../receive/seat-wait'
import { ChatLocks } from '../locks'
import { createChatState } from '../chat-state'
import { setupOutbox } from './setup-outbox'
import { setupEventStore } from './setup-event-store'
import { createClientKeys } from '@test/support/client-keys'
import { KeyStore } from '@/keys/sealed/key-store'
import { until } from '@test/support/until'

const CHAT = 'dev:tea:1'

let db: ChatDatabase
let stored: Map<string, string>
let refuses: boolean

const storage = (): Storage => {
  // Throws the way a browser does when it denies access to storage.
  if (refuses) throw new DOMException('no storage', 'SecurityError')
  return {
    get length() {
      return stored.size
    },
    key: (at) => [...stored.keys()][at] ?? null,
    getItem: (key) => stored.get(key) ?? null,
    setItem: (key, text) => void stored.set(key, text),
    removeItem: (key) => void stored.delete(key),
    clear: () => stored.clear(),
  }
}

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  db = new ChatDatabase(`start-${Math.random()}`)
  stored = new Map()
  refuses = false
})
afterEach(async () => {
  await db.delete()
  vi.restoreAllMocks()
})

const message = (id: string): MessageView => ({
  id,
  chatId: CHAT,
  senderAvatarId: 'anna',
  type: 'text',
  content: 'Tea?',
  createdAt: new Date(),
  ts: Date.now() * 1000,
  status: 'pending',
})

/**
 * Builds fresh in-memory state over whatever the database and the stored map already hold. The
 * persist handler has to be set before start(), which writes the items left over from an earlier
 * page.
 */
async function page() {
  const outbox = new Outbox(storage)
  const state = createChatState()
  const anna = { id: 'anna', did: 'did:anna', name: 'Anna' }
  state.eventStore.setActors({ current: () => anna, speakerIn: () => anna })
  setupOutbox({ db, state, outbox })
  await outbox.start()
  return { outbox, state, emit: state.eventStore.emit.bind(state.eventStore) }
}

const row = (id: string) => db.messagesView.get(id)

test('recovers a message and its edit from the outbox after a failed write and a reload', async () => {
  const first = await page()
  const refusal = Object.assign(new Error('full'), { inner: { name: 'QuotaExceededError' } })
  const broken = vi.spyOn(db, 'persistMessage').mockRejectedValue(refusal)
  first.emit('MESSAGE_CREATED', CHAT, message('one'))
  const edit = { messageId: 'one', newContent: 'Tea!', editedAt: new Date() }
  // The edit becomes an outbox item of its own that targets 'one'. persist() rejects it while
  // 'one' is still waiting, so the message always reaches the database first.
  first.emit('MESSAGE_EDITED', CHAT, edit)
  await until(() => expect(storageFull.value?.site).toBe('own-persist'))
  // Stopped before the real persistMessage returns, so that only the second page can write the two
  // items.
  first.outbox.stop()
  broken.mockRestore()

  const { outbox, state } = await page()
  expect(outbox.pendingCount).toBe(0)
  // The edit has been merged into the message's row, which stays pending because no MESSAGE_SENT
  // was ever emitted.
  expect(await row('one')).toMatchObject({ content: 'Tea!', isEdited: true, status: 'pending' })
  expect(storageFull.value).toBeNull()
  await state.localOps.rehydratePending(db)
  expect(state.localOps.getPendingCount()).toBe(1)
})

test.each(['kept', 'refused'])(
  'stores a message as sent if the relay acknowledges it before the write (outbox copy %s)',
  async (copy) => {
    refuses = copy === 'refused'
    const { outbox, emit } = await page()
    // Nothing is awaited between the two events, so the acknowledgement precedes the finished
    // write. With a kept copy, the waiting item is enqueued again as sent. Without one,
    // persistNow() stores the row as pending and then updates it to sent.
    emit('MESSAGE_CREATED', CHAT, message('one'))
    emit('MESSAGE_SENT', CHAT, { messageId: 'one' })
    await until(async () => expect(await row('one')).toMatchObject({ status: 'sent' }))
    expect(outbox.has('one')).toBe(false)
  },
)

test('closes a removed member’s seat, unless they joined after the removal', async () => {
  const state = createChatState()
  const settleKeyRotationLater = vi.fn()
  const membershipChanges = new MembershipChanges()
  membershipChanges.onKeyDue(settleKeyRotationLater)
  const seatWaits = { noteLogWaiting: vi.fn(), wake: vi.fn() } as unknown as SeatWait
  const keys = createClientKeys(db, new KeyStore())
  const { permissions } = keys.sources
  const locks = new ChatLocks()
  const context = { db, keys, state, permissions, membershipChanges, seatWaits, locks }
  setupEventStore(context)
  const seat = (did: string, introducedAt: Date) => ({
    id: seatIdOf(CHAT, did, 0),
    chatId: CHAT,
    avatarId: did,
    avatarDid: did,
    hotPublicKey: 'key',
    isActive: true,
    introducedAt,
  })
  // The removal is at 5: boris was seated at 1, and 1 <= 5 closes his seat, while vera was seated
  // at 9 and keeps hers.
  await db.chatIntroductions.bulkAdd([seat('boris', new Date(1)), seat('vera', new Date(9))])
  const removal = { removedBy: 'anna', removedAt: new Date(5) }
  for (const participantDid of ['boris', 'vera'])
    state.eventStore.emit('PARTICIPANT_REMOVED', CHAT, { participantDid, ...removal })

  // The key check follows close() for each removal, even if no seat was closed. Two calls
  // therefore mean that vera's unchanged seat is not being read too early.
  await until(() => expect(settleKeyRotationLater).toHaveBeenCalledTimes(2))
  expect(await db.chatIntroductions.get(seatIdOf(CHAT, 'boris', 0))).toMatchObject({
    isActive: false,
    leftReason: 'removed',
    removedBy: 'anna',
  })
  expect(await db.chatIntroductions.get(seatIdOf(CHAT, 'vera', 0))).toMatchObject({
    isActive: true,
  })
})
