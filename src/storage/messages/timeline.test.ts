/*
 * Stores timeline entries in a throwaway database and reads back what they leave in the message
 * view, the event log, the search index and the chat row. Small builders make messages, edits,
 * deletions and seats at whole seconds after `START`, and each test overrides just the fields it
 * is about. The same events are often stored in several orders or batch sizes, because the outcome
 * must not depend on how they arrive. Later tests look at the chat row's preview, which depends on
 * the seats, avatars and files that a test has put in place before it stores a message.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { fileRow } from '@test/support/files/file-row'
import { encodePayload } from '@/protocol/events/envelope'
import type { MessageView } from '@/protocol/types'
import { storagePorts, fillDatabasePorts } from '../ports'
import { refreshChatPreview } from './chat-preview'
import { onChatsNeedRecount } from './read-cursors'
import { newChatRow } from '../new-chat-row'
import type { AvatarRow, ChatRow, SeatRow } from '../schema'
import { ChatTables } from '../db/tables'
import { persistMessage, persistMessages, saveMessage, type TimelineEntry } from './timeline'
import { seatIdOf } from '../user/identities'

const CHAT = 'dev:tea:1'
const ANNA = 'did:anna'
const BORIS = 'did:boris'
const CREATOR = 'did:creator'
/**
 * `Date.UTC` counts months from zero, so 4 is May. The chunk id expected further down contains
 * this day, so the two must change together.
 */
const START = Date.UTC(2026, 4, 1, 12)

let db: ChatTables
let warn: ReturnType<typeof vi.spyOn>

// `warn` is silenced and also counted: the tests on rights expect one warning for a refused change
// and none for an allowed one. The random name gives each test a database of its own.
beforeEach(async () => {
  warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  db = new ChatTables(`timeline-${Math.random()}`)
  // The second chat belongs to `BORIS`, so that a test can send something from a person who has
  // rights there but none in `CHAT`.
  await db.chats.bulkPut([chat(CHAT), chat('dev:tea:2', { creatorDid: BORIS })])
})
afterEach(async () => {
  // The ports outlive a single database. Without this, the `mayDeleteAny` mock of one test would
  // go on deciding about deletions in the next.
  storagePorts.fill({ mayDeleteAny: null })
  vi.restoreAllMocks()
  await db.delete()
})

const chat = (id: string, rest: Partial<ChatRow> = {}): ChatRow =>
  newChatRow(id, { createdAt: new Date(START), creatorDid: CREATOR, ...rest })

/** Builds a message sent `second` seconds after `START`. */
const message = (id: string, second: number, rest: Partial<MessageView> = {}): MessageView => ({
  id,
  chatId: CHAT,
  senderAvatarId: ANNA,
  type: 'text',
  content: id,
  createdAt: new Date(START + second * 1000),
  ts: (START + second * 1000) * 1000,
  status: 'sent',
  ...rest,
})

/**
 * `rest` is spread last, so a test can replace even the target `m` or the sender. By default
 * `ANNA` edits her own message.
 */
const edit = (id: string, second: number, content: string, rest: Partial<MessageView> = {}) =>
  message(id, second, { type: 'message_edit', targetMessageId: 'm', content, ...rest })
const deletion = (id: string, second: number, rest: Partial<MessageView> = {}) =>
  message(id, second, { type: 'message_delete', targetMessageId: 'm', content: '', ...rest })

/**
 * Adds an envelope, so that the message is logged and can be parked. It is opaque unless `event` is
 * given.
 */
const logged = (each: MessageView, event?: object): TimelineEntry => ({
  message: each,
  envelope: JSON.stringify({ v: 3, c: CHAT, e: event ? encodePayload(event) : 'c2VhbGVk' }),
  timestamp: each.ts,
})

/**
 * The id is built from `START` even if `rest` has another `introducedAt`. A second `put` for the
 * same person therefore replaces their seat instead of adding one. The empty `hotPublicKey`
 * matters to the group call test, which sets a key for those who count as members.
 */
const seat = (did: string, rest: Partial<SeatRow> = {}): SeatRow => ({
  id: seatIdOf(CHAT, did, START),
  chatId: CHAT,
  avatarId: did,
  avatarDid: did,
  hotPublicKey: '',
  isActive: true,
  introducedAt: new Date(START),
  ...rest,
})

const row = async (id = 'm') => (await db.messagesView.get(id))!

describe('applying edits and deletions in any order', () => {
  // The seconds give the intended order: message 1, edits 2 and 3, deletion 4, reaction 5. The
  // cases below shuffle the arrival, not these times.
  const m = logged(message('m', 1, { content: 'first' }))
  const older = logged(edit('e1', 2, 'older'))
  const newer = logged(edit('e2', 3, 'newer'))
  const gone = logged(deletion('d', 4))
  // It keeps the type `text` and is tied to the message just by its target. It must not be taken
  // for an edit.
  const reaction = logged(message('z', 5, { targetMessageId: 'm' }))

  // An offset of 1e6 µs is one second. The deletion sent at second 4 is thus stored with second 3,
  // while the edit sent at second 3 keeps that date and has its offset stored beside it. Of the
  // two edits from second 3, `e3` wins although `e2` arrives after it.
  test.each<[string, TimelineEntry[], Partial<MessageView>]>([
    ['applies edits that arrive in order', [m, older, newer], { content: 'newer', editCount: 2 }],
    [
      'ignores an older edit that arrives after a newer one',
      [m, newer, older],
      { content: 'newer', editCount: 1 },
    ],
    [
      'applies the newest edit that arrived before the message',
      [newer, older, m],
      { content: 'newer', isEdited: true },
    ],
    ['counts a repeated edit once', [m, newer, newer], { content: 'newer', editCount: 1 }],
    [
      'keeps the same of two edits from one moment, whichever arrives first',
      [m, logged(edit('e3', 3, 'twin')), newer],
      { content: 'twin', editCount: 1 },
    ],
    [
      'keeps an edit when the message is stored again',
      [m, newer, m],
      { content: 'newer', editCount: 1 },
    ],
    [
      'applies a deletion that arrived before the message',
      [gone, m],
      { isDeleted: true, deletedBy: ANNA },
    ],
    [
      'applies an early deletion despite later events',
      [gone, newer, reaction, m],
      { isDeleted: true },
    ],
    [
      'applies all changes that arrived before the message',
      [gone, newer, older, m],
      { isDeleted: true, content: 'newer', editCount: 2 },
    ],
    ['keeps a deletion when the message is stored again', [m, gone, m], { isDeleted: true }],
    [
      'keeps how far the clock was ahead by which an edit is dated',
      [m, logged(edit('e1', 3, 'fast', { clockOffset: 1e6 })), m],
      { lastEditedAt: new Date(START + 3000), editClockOffset: 1e6 },
    ],
    [
      "dates a deletion by the relay's clock",
      [m, logged(deletion('d', 4, { clockOffset: 1e6 }))],
      { deletedAt: new Date(START + 3000) },
    ],
  ])('applying timeline events: %s', async (_, entries, expected) => {
    // The first pass uses a transaction for each entry, so that a change which comes too early has
    // to wait in the log for its message.
    for (const entry of entries) await persistMessages(db, [entry])
    expect(await row()).toMatchObject(expected)

    // The second pass stores everything in one batch. Both tables are emptied first, or the events
    // would already be known from the first pass.
    await db.messagesView.clear()
    await db.rawEvents.clear()
    await persistMessages(db, entries)
    // The number of edits is checked in the first pass only. In a single batch, just the visible
    // result has to be the same.
    const { editCount: __, ...shown } = expected
    expect(await row()).toMatchObject(shown)
  })

  test('parks a change on its log row only until it is applied', async () => {
    await persistMessages(db, [newer, gone])
    const parked = { kind: 'edit', sender: ANNA, content: 'newer', at: newer.message.createdAt }
    expect(await db.rawEvents.get('e2')).toMatchObject({ targetMessageId: 'm', parked })
    // The edit comes a second time while its message is still missing. This must not leave
    // anything parked once the message is there.
    await persistMessages(db, [newer])
    await persistMessages(db, [m])
    const events = await db.rawEvents.toArray()
    // Rows come back sorted by id, hence `d`, `e2`, `m`. The log rows themselves stay; only their
    // `parked` field is gone.
    expect(events.map(({ id, parked: left }) => [id, left])).toEqual([
      ['d', undefined],
      ['e2', undefined],
      ['m', undefined],
    ])
  })

  test('applies an unparked change from an older version if its envelope is unencrypted', async () => {
    const event = { S: ANNA, T: 'E', t: 'm', m: 'opened', mf: 'md' }
    const entry = logged(edit('e', 2, ''), event)
    // The message view of this edit has empty content, and the text `opened` exists only inside
    // the envelope. After `parked` is deleted below, the envelope is the one place it can come
    // from.
    await persistMessages(db, [entry])
    await db.rawEvents.update('e', (event) => {
      delete event.parked
    })
    await persistMessages(db, [m])
    expect(await row()).toMatchObject({ content: 'opened', format: 'md', isEdited: true })
  })

  test('keeps a join where it was moved to when another tab stores it again', async () => {
    const join = { message: message('m', 1, { type: 'avatar_introduction' }) }
    await persistMessages(db, [join])
    // Stands for a move made after the join was first stored. The second copy carries no
    // `orderKey`, so its own `ts` would put the join back at second 1 if the stored key did not
    // win.
    await db.messagesView.update('m', { orderKey: 5 })
    await persistMessages(db, [join])
    expect(await row()).toMatchObject({ orderKey: 5, pos: 5 })
  })

  test('keeps the "sent" status when another tab writes a stale pending copy', async () => {
    await persistMessages(db, [m])
    await saveMessage(db, message('m', 1, { status: 'pending' }))
    expect(await row()).toMatchObject({ status: 'sent' })
  })

  test('does not overwrite decrypted text with an undecrypted copy', async () => {
    await persistMessages(db, [m])
    await saveMessage(db, message('m', 1, { content: '', undecrypted: true }))
    expect(await row()).toMatchObject({ content: 'first' })

    // Unlike an unreadable copy of the message, an unreadable edit does replace the text: the old
    // wording is no longer current. Storing the readable message again then brings back `first`,
    // unedited.
    await persistMessages(db, [{ message: edit('e', 2, '', { undecrypted: true }) }])
    expect(await row()).toMatchObject({ content: '', undecrypted: true })
    await persistMessages(db, [m])
    expect(await row()).toMatchObject({ content: 'first', isEdited: false })
  })
})

describe('who may delete a message', () => {
  test.each<[string, Partial<MessageView>, boolean]>([
    ['allows the author', { senderAvatarId: ANNA }, true],
    ["allows the chat's creator", { senderAvatarId: CREATOR }, true],
    ['allows the creator under a local avatar id', { senderAvatarId: 'avatar-creator' }, true],
    ['allows a moderator', { senderAvatarId: 'did:mod' }, true],
    ['allows a moderator who has left', { senderAvatarId: 'did:former' }, true],
    ['refuses another member', { senderAvatarId: BORIS }, false],
    ['refuses an empty sender', { senderAvatarId: '' }, false],
    [
      'refuses the creator of a different chat',
      { senderAvatarId: BORIS, chatId: 'dev:tea:2' },
      false,
    ],
    [
      'refuses the author from a different chat',
      { senderAvatarId: ANNA, chatId: 'dev:tea:2' },
      false,
    ],
  ])('who may change a message: %s', async (_, sender, allowed) => {
    // Ties the local id `avatar-creator` to the creator's DID. Without this row, the case with a
    // local avatar id would name an unknown sender.
    await db.avatars.put({ ...avatar, id: 'avatar-creator', did: CREATOR })
    // The former admin's seat is closed but keeps its roles, and that is enough to delete. `BORIS`
    // has an open seat without a role, which is not.
    await db.chatIntroductions.bulkPut([
      seat('did:mod', { roles: ['mod'] }),
      seat('did:former', { roles: ['admin'], isActive: false }),
      seat(BORIS),
    ])
    // The deletion needs an envelope because in the second pass it arrives first and has to be
    // parked. The message needs none.
    const entries = [{ message: message('m', 1) }, logged(deletion('d', 2, sender))]
    await persistMessages(db, entries)
    expect((await row()).isDeleted).toBe(allowed)
    expect(warn).toHaveBeenCalledTimes(allowed ? 0 : 1)

    // The result is the same when the deletion arrives before the message.
    await db.messagesView.clear()
    await db.rawEvents.clear()
    // `reverse` turns the array around in place, which is harmless here as `entries` is not used
    // again.
    for (const entry of entries.reverse()) await persistMessages(db, [entry])
    expect((await row()).isDeleted).toBe(allowed)
  })

  test("asks the mayDeleteAny port about the sender's rights at the time of deletion", async () => {
    const mayDeleteAny = vi.fn(async () => true)
    // `BORIS` is neither the author nor the creator and has no seat here, so nothing but the
    // port's answer can allow this deletion.
    fillDatabasePorts(db, { mayDeleteAny })
    await persistMessages(db, [{ message: message('m', 1) }])
    await persistMessages(db, [{ message: deletion('d', 2, { senderAvatarId: BORIS }) }])
    expect((await row()).isDeleted).toBe(true)
    // The port gets the chat row, the sender's DID and the deletion's own time in microseconds:
    // second 2 is (START + 2000) * 1000. Rights are thus judged for that moment and not for the
    // moment of storing.
    const [asked, did, at] = mayDeleteAny.mock.calls[0] as unknown[]
    expect([asked, did, at]).toEqual([
      expect.objectContaining({ id: CHAT }),
      BORIS,
      (START + 2000) * 1000,
    ])
  })

  test('nobody can edit or delete a call record', async () => {
    await persistMessages(db, [{ message: message('m', 1, { type: 'call' }) }])
    // Both changes come from `ANNA`, the author of the record, so they are refused for its type
    // and not for her rights. Each refusal gives one warning.
    await persistMessages(db, [{ message: edit('e', 2, 'x') }, { message: deletion('d', 3) }])
    expect(await row()).toMatchObject({ isEdited: false, isDeleted: false })
    expect(warn).toHaveBeenCalledTimes(2)
  })
})

/**
 * Lacks `id` and `did`. A test adds them to decide who the user of this device is, on which the
 * missed calls below depend.
 */
const avatar = {
  localUserId: 'user',
  name: 'Me',
  coldKeyId: '',
  currentHotKeyId: '',
  createdAt: new Date(START),
  isDefault: true,
}

describe('persisting messages', () => {
  test('does not overwrite a message whose id belongs to another chat', async () => {
    await persistMessages(db, [logged(message('m', 1, { content: 'mine' }))])
    // Message ids are the primary key across all chats, so this second `m` meets the first one's
    // row. Both the message and its log row must stay with the chat that had the id first.
    await persistMessages(db, [logged(message('m', 2, { chatId: 'dev:tea:2', content: 'theirs' }))])
    expect(await row()).toMatchObject({ chatId: CHAT, content: 'mine' })
    expect((await db.rawEvents.get('m'))?.chatId).toBe(CHAT)
  })

  test('writes a batch atomically, and keeps working after one fails', async () => {
    const heard = vi.fn()
    const stop = onChatsNeedRecount(heard)
    const good = logged(message('m', 1))
    // The type has no stream, which matters only because this entry is logged. A preview test
    // below stores the same type without an envelope, and that succeeds.
    const bad = logged(message('x', 2, { type: 'chat_metadata' }))
    await expect(persistMessages(db, [good, { message: deletion('d', 2) }, bad])).rejects.toThrow(
      '[Database] Unknown message type for stream classification: chat_metadata. Add explicit mapping.',
    )
    // The bad entry is last, so these zeros show that the good one before it was rolled back. The
    // deletion asks for no recount either, since nothing was committed.
    expect([await db.messagesView.count(), await db.rawEvents.count()]).toEqual([0, 0])
    expect(heard).not.toHaveBeenCalled()
    await persistMessages(db, [good])
    expect(await db.rawEvents.get('m')).toMatchObject({
      streamType: 'messages',
      envelopeType: 'M',
      materialized: true,
      chunkId: `${CHAT}:messages:2026-05-01:0`,
    })
    // A count of 1 shows that the failed batch left nothing behind in the chunk. Otherwise the
    // same message would have been counted twice.
    expect((await db.chunkCache.toArray()).map(({ count }) => count)).toEqual([1])
    stop()
  })

  test('indexes new messages in the transaction that stores them', async () => {
    const entries = ['a', 'b', 'c'].map((id, at) => logged(message(id, at)))
    const indexed = () => db.messageSearch.toCollection().primaryKeys()
    await persistMessages(db, entries.slice(0, 2), { areNew: true })
    expect(await indexed()).toEqual(['a', 'b'])
    // This batch holds `b`, which is already stored, and the new `c`. With `areNew` the known id
    // makes the whole batch fail, so `c` must not turn up in the index.
    await expect(persistMessages(db, entries.slice(1), { areNew: true })).rejects.toThrow()
    expect(await indexed()).toEqual(['a', 'b'])
  })

  test('adds no new messages to a chat that has been deleted', async () => {
    await db.chats.delete(CHAT)
    // `areNew` is what makes the missing chat row an error, and the rejection leaves neither a
    // message nor a log row.
    const added = persistMessages(db, [logged(message('m', 1))], { areNew: true })
    await expect(added).rejects.toThrow('The chat has been deleted')
    expect([await db.messagesView.count(), await db.rawEvents.count()]).toEqual([0, 0])
  })

  test('requests an unread recount after a deletion commits, even if a listener throws', async () => {
    const error = vi.spyOn(console, 'error').mockImplementation(() => {})
    // Registered first on purpose: its error must be logged and must not keep the second listener
    // from being called.
    const stopBad = onChatsNeedRecount(() => {
      throw new Error('no')
    })
    const heard = vi.fn()
    const stop = onChatsNeedRecount(heard)
    await persistMessages(db, [{ message: message('m', 1) }])
    expect(heard).not.toHaveBeenCalled()
    await persistMessages(db, [{ message: deletion('d', 2) }])
    // One call with one argument, the list of chats. The plain message stored before caused none.
    expect(heard.mock.calls).toEqual([[[CHAT]]])
    expect(error).toHaveBeenCalledOnce()
    // The chat row is marked as well as the listeners being told, so the stale count can still be
    // noticed when nobody was listening.
    expect((await db.chats.get(CHAT))?.unreadStaleAt).toBeGreaterThan(0)
    stop()
    stopBad()
  })

  test('stores no row for control messages, and drops empty or unknown fields', async () => {
    const grant = JSON.stringify({ kind: 'buddy_grant' })
    // The `message_edit` in this list names no target. Like the control messages, it has to pass
    // without an error and without a row.
    for (const type of ['sync_request', 'sync_response', 'sync_ack', 'system', 'message_edit'])
      await persistMessage(db, message(type, 1, { type }))
    expect(await db.messagesView.count()).toBe(0)
    await saveMessage(db, message('m', 1, { content: grant, csg: 'x', quote: '' }))
    const stored = await row()
    expect(stored).not.toHaveProperty('csg')
    expect(stored).not.toHaveProperty('quote')
    // Content that is itself JSON is also kept word for word in `originalContent`.
    expect(stored.originalContent).toBe(grant)
  })
})

describe('the chat preview', () => {
  const preview = async () => {
    const { lastMessageId, lastMessage, lastMessageSenderName } = (await db.chats.get(CHAT))!
    return [lastMessageId, lastMessage?.text, lastMessageSenderName]
  }

  test('follows the newest message through edits and deletions', async () => {
    await db.chatIntroductions.put(seat(ANNA, { avatarName: 'Anna' }))
    // `topic` is the newest of the three but is not something to preview. `did:gone` has no seat,
    // which is why `old` is later shown without a sender's name.
    await persistMessages(db, [
      { message: message('m', 3) },
      { message: message('old', 1, { senderAvatarId: 'did:gone' }) },
      { message: message('topic', 9, { type: 'chat_metadata' }) },
    ])
    expect(await preview()).toEqual(['m', 'm', 'Anna'])

    await persistMessages(db, [{ message: message('older', 2) }])
    expect(await preview()).toEqual(['m', 'm', 'Anna'])
    await persistMessages(db, [{ message: edit('e', 4, 'better') }])
    expect(await preview()).toEqual(['m', 'better', 'Anna'])

    // Deletes `m` and `older` together, so the preview has to go back past both, to `old` at
    // second 1.
    await persistMessages(db, [
      { message: deletion('d1', 5) },
      { message: deletion('d2', 5, { targetMessageId: 'older' }) },
    ])
    expect(await preview()).toEqual(['old', 'old', undefined])
    // `old` was sent by `did:gone`, so the default sender `ANNA` could not delete it. The creator
    // can.
    const last = deletion('d3', 5, { targetMessageId: 'old', senderAvatarId: CREATOR })
    await persistMessages(db, [{ message: last }])
    expect(await preview()).toEqual([undefined, undefined, undefined])

    // History older than all the deleted messages can still become the preview.
    await persistMessages(db, [{ message: message('first', 0) }])
    expect(await preview()).toEqual(['first', 'first', 'Anna'])
  })

  test('shows a future-dated message only while there is no other', async () => {
    const day = 86_400e6
    const ahead = Date.now() * 1000 + day
    const shown: unknown[] = []
    // The ids equal the order keys. First there is just a message from tomorrow, so it is shown.
    // The key `day` is far older but not in the future, so it takes over, and `2 * day` follows as
    // the newer one. The last message, two days ahead, changes nothing.
    for (const ts of [ahead, day, 2 * day, ahead + day]) {
      await persistMessages(db, [{ message: message(`${ts}`, 0, { ts }) }])
      shown.push((await preview())[0])
    }
    expect(shown).toEqual([ahead, day, 2 * day, 2 * day].map(String))
  })

  test('keeps its message if the members write what the user cannot read after leaving', async () => {
    await db.chats.update(CHAT, { participation: { state: 'leaving', since: START } })
    const closed = { content: '', undecrypted: true } as const
    await persistMessages(db, [{ message: message('m', 1) }])
    await persistMessages(db, [{ message: message('closed', 2, closed) }])
    expect((await preview())[0]).toBe('m')
    // Builds the preview anew from the stored rows. It must reach the same answer as the update
    // made when the unreadable message arrived.
    await refreshChatPreview(db, CHAT)
    expect((await preview())[0]).toBe('m')
  })

  test("names a blocked person's message, without its text, only while there is no other", async () => {
    const shown: unknown[] = []
    const arrive = async (next: MessageView) => {
      await persistMessages(db, [{ message: next }])
      shown.push([
        ...(await preview()).slice(0, 2),
        (await db.chats.get(CHAT))?.lastMessageSenderId,
      ])
    }
    // The set belongs to this test's database, so it needs no clearing afterwards.
    db.blockedPeople.add(BORIS)
    const hidden = { senderAvatarId: BORIS }
    await arrive(message('exit', 4, { ...hidden, type: 'leave' }))
    await arrive(message('hidden', 5, hidden))
    // With the hidden message deleted, the blocked person's `leave` line is still stored, but it
    // must not take its place.
    await arrive(deletion('d', 6, { ...hidden, targetMessageId: 'hidden' }))
    await arrive(message('again', 7, hidden))
    await refreshChatPreview(db, CHAT)
    // At second 2 this is older than `again` at second 7, yet it wins because its sender is not
    // blocked. For the same reason `hidden too` cannot replace it.
    await arrive(message('older', 2))
    await arrive(message('hidden too', 8, hidden))
    expect(shown).toEqual([
      [undefined, undefined, undefined],
      ['hidden', undefined, BORIS],
      [undefined, undefined, undefined],
      ['again', undefined, BORIS],
      ['older', 'older', ANNA],
      ['older', 'older', ANNA],
    ])
  })

  test("dates the chat by the relay's clock if the sender's is wrong", async () => {
    // 3,600,000,000 µs is one hour, the same as the 3600 seconds in the date, so the corrected
    // time is exactly `START`.
    await persistMessage(db, message('an hour fast', 3600, { clockOffset: 3_600_000_000 }))
    expect((await db.chats.get(CHAT))?.lastActivity).toEqual(new Date(START))
  })

  test('says that a member has left until they are back', async () => {
    const technicalData = { participantDid: BORIS }
    const shown: unknown[] = []
    const arrive = async (next: MessageView, state: Partial<SeatRow>) => {
      // The seat is written first because the preview is worked out while the message is stored,
      // and by then it must see the member's current state.
      await db.chatIntroductions.put(seat(BORIS, state))
      await persistMessages(db, [{ message: next }])
      shown.push((await preview())[0])
    }
    const first = { introducedAt: new Date(START) }
    await arrive(message('m', 1), first)
    await arrive(message('exit', 2, { type: 'participant_removed', technicalData }), {
      ...first,
      isActive: false,
    })
    const back = { introducedAt: new Date(START + 3000) }
    await arrive(message('join', 3, { type: 'avatar_introduction', senderAvatarId: BORIS }), back)
    // His clock is an hour fast.
    const leave = { type: 'leave', senderAvatarId: BORIS, clockOffset: 3_600_000_000 }
    // Second 3604 less the hour is second 4. That is after the return at second 3, so the line is
    // shown, and before the next `introducedAt` at second 5, which hides it again.
    await arrive(message('exit2', 3604, leave), { ...back, isActive: false })
    await arrive(message('invite', 5, { type: 'invite' }), { introducedAt: new Date(START + 5000) })
    expect(shown).toEqual(['m', 'exit', 'm', 'exit2', 'm'])

    // The seat closes before the line of the removal is stored.
    await db.chatIntroductions.put(
      seat(BORIS, { introducedAt: new Date(START + 5000), isActive: false }),
    )
    // The stored exits are from seconds 2 and 4, before this seat began at second 5. They belong
    // to earlier stays, so even a closed seat must not bring them back.
    await refreshChatPreview(db, CHAT)
    expect((await preview())[0]).toBe('m')
  })

  test('says that the user was removed, although others have left in the same second', async () => {
    // Makes `ANNA` the user of this device. Her own removal is then treated differently from the
    // departure of somebody else.
    await db.avatars.put({ id: 'own', did: ANNA, name: 'Anna' } as AvatarRow)
    await db.chatIntroductions.put(seat(ANNA, { introducedAt: new Date(START) }))
    const leave = (at: number) =>
      message(`exit ${at}`, at, { type: 'leave', senderAvatarId: BORIS })
    await persistMessages(db, [{ message: leave(4) }])
    expect((await preview())[0]).toBe('exit 4')
    const end = { isActive: false, leftAt: new Date(START + 3000), leftReason: 'removed' } as const
    await db.chatIntroductions.put(seat(ANNA, { introducedAt: new Date(START), ...end }))
    const removal = { type: 'participant_removed', technicalData: { participantDid: ANNA } }
    // The removal is dated second 3 and so is older than `exit 4`, which the preview shows at this
    // point. It still has to win, as the user's stay ended there.
    await persistMessages(db, [{ message: message('removal', 3, removal) }])
    expect((await preview())[0]).toBe('removal')
    await persistMessages(db, [{ message: leave(5) }])
    expect((await preview())[0]).toBe('removal')
    // The user can go on reading a public channel.
    await db.chats.update(CHAT, { encryptionMode: 'none' })
    // Without encryption the end of the user's seat no longer holds the preview back, and the
    // newest departure is shown again.
    await persistMessages(db, [{ message: leave(6) }])
    expect((await preview())[0]).toBe('exit 6')
  })

  test('is left unchanged with skipChatUpdate', async () => {
    await persistMessages(db, [{ message: message('m', 3) }], { skipChatUpdate: true })
    expect(await preview()).toEqual([undefined, undefined, undefined])
  })

  test('leaves out deleted attachments, and messages of which nothing else is left', async () => {
    const file = { chatId: CHAT, senderDid: ANNA, createdAt: new Date(START) }
    await db.fileMetadata.bulkPut([
      fileRow({ ...file, id: 'f1', isDeleted: true }),
      fileRow({
        ...file,
        id: 'f2',
        name: 'a.ogg',
        mime: 'audio/ogg',
        size: 9,
        waveform: [1, 2, 3],
      }),
    ])
    // `m` is deleted, and `revoked` has neither text nor a remaining file. That leaves `kept`, the
    // oldest, described by `f2` alone. Its waveform of three values appears as the number 3.
    await persistMessages(db, [
      { message: message('kept', 1, { content: '', fileRefs: ['f2', 'f1'] }) },
      { message: message('revoked', 2, { content: '', fileRefs: ['f1'] }) },
      { message: message('m', 3) },
      { message: deletion('d', 4) },
    ])
    expect((await db.chats.get(CHAT))?.lastMessage).toEqual({
      kind: 'text',
      text: '',
      files: [{ name: 'a.ogg', mime: 'audio/ogg', size: 9, waveform: 3 }],
    })

    await persistMessages(db, [{ message: message('first', 0) }])
    // Now `kept` has lost its last file too, so `first` from second 0 is all that can be shown.
    // The sender has no seat here, hence no name.
    await db.fileMetadata.update('f2', { isDeleted: true })
    await refreshChatPreview(db, CHAT)
    expect(await preview()).toEqual(['first', 'first', undefined])

    // A message with text survives the loss of its file. The summary then has no `files` at all
    // instead of an empty list.
    await persistMessages(db, [{ message: message('caption', 5, { fileRefs: ['f1'] }) }])
    expect((await db.chats.get(CHAT))?.lastMessage).toEqual({ kind: 'text', text: 'caption' })
  })

  test.each([
    ['another chat', { chatId: 'dev:tea:2', senderDid: ANNA }],
    ['another sender', { chatId: CHAT, senderDid: BORIS }],
  ])('does not describe a file of %s that a message names', async (_, origin) => {
    await db.fileMetadata.put(fileRow({ ...origin, id: 'f', name: 'secret.txt' }))
    await persistMessages(db, [{ message: message('m', 1, { fileRefs: ['f'] }) }])
    // The reference still counts as one file, but the empty object gives away neither name nor
    // type. A file is described only if chat and sender both match the message.
    expect((await db.chats.get(CHAT))?.lastMessage?.files).toEqual([{}])
  })

  const call = { cid: 'c', chatId: CHAT, initiator: ANNA, startedAt: Date.now() }
  const parts = { media: 'audio' as const, participants: [ANNA] }
  // A `durationSec`, even of 0, is what marks the end of a call. The summaries at the bottom show
  // the same call without it as `offered`.
  const ended = { type: 'call', call: { ...call, ...parts, durationSec: 0 } }
  // Says that `BORIS` has entered the call. Its `cid` ties it to the call, so the same entry with
  // another `cid` proves nothing about this one.
  const entry = { type: 'call_participation', call: { ...call, ...parts, participants: [BORIS] } }

  test.each<[string, Partial<MessageView>, true | undefined]>([
    ['declined', { type: 'call', call: { ...call, ...parts, rejectedBy: [BORIS] } }, undefined],
    ['declined by others', { type: 'call', call: { ...call, ...parts, rejectedBy: ['x'] } }, true],
    ['answered at the last moment', entry, undefined],
    ['made after an answered one', { ...entry, call: { ...entry.call, cid: 'earlier' } }, true],
  ])('tells whether a call was missed that was %s', async (_, event, missed) => {
    // Makes `BORIS` the user. His own refusal or entry means that he did not miss the call, while
    // a refusal by `x` says nothing about him.
    await db.avatars.put({ ...avatar, id: 'avatar-boris', did: BORIS })
    const [answer, end] = [message('answer', 1, event), message('end', 2, ended)]
    // The answer may come before the end, after it, or in the same batch, and the verdict has to
    // be the same.
    for (const batches of [[[answer], [end]], [[end], [answer]], [[answer, end]]]) {
      await db.messagesView.clear()
      // A fresh chat row clears the preview of the previous round. The entries have no envelope,
      // so there are no log rows to clear.
      await db.chats.put(chat(CHAT))
      for (const batch of batches)
        await persistMessages(
          db,
          batch.map((each) => ({ message: each })),
        )
      const { lastMessageId, lastMessage } = (await db.chats.get(CHAT))!
      expect([lastMessageId, lastMessage?.call?.missed]).toEqual(['end', missed])
    }
  })

  test('does not tell that a call was missed which the user answered just after its end was logged', async () => {
    await db.avatars.put({ ...avatar, id: 'avatar-boris', did: BORIS })
    // The answer is dated second 3, after the end at second 2. It must change the verdict in the
    // summary without becoming the preview itself.
    for (const row of [message('end', 2, ended), message('answer', 3, entry)])
      await persistMessages(db, [{ message: row }])
    const { lastMessageId, lastMessage } = (await db.chats.get(CHAT))!
    expect([lastMessageId, lastMessage?.call?.missed]).toEqual(['end', undefined])
  })

  test.each([
    ['hung up', [ANNA], 2, BORIS, true],
    ['greeted them and hung up', [ANNA, BORIS], 0, BORIS, true],
    ['talked to them', [ANNA, BORIS], 2, BORIS, undefined],
    ['had moved on to their own call', [ANNA, BORIS], 0, undefined, undefined],
  ])(
    'tells whether others missed a call that somebody answered just as the caller %s',
    async (_, participants, durationSec, answerer, missed) => {
      // The DID serves as the message id too, so every person has one entry row. No avatar is
      // stored in this test, so the user is neither of the two.
      const enter = (did: string, ts: number) =>
        message(did, ts, { ...entry, call: { ...entry.call, participants: [did] } })
      // Entry rows and the end can disagree. If the end lists just `ANNA`, the call was missed
      // despite 2 seconds and the entry of `BORIS`. If it lists both with no length, his entry row
      // makes the difference: with it the call was missed, without it not.
      const end = { type: 'call', call: { ...call, ...parts, participants, durationSec } }
      const rows = [
        enter(ANNA, 1),
        ...(answerer ? [enter(answerer, 2)] : []),
        message('end', 3, end),
      ]
      await persistMessages(
        db,
        rows.map((row) => ({ message: row })),
      )
      expect((await db.chats.get(CHAT))?.lastMessage?.call?.missed).toBe(missed)
    },
  )

  test.each([
    ['whose end the reader cannot decrypt', { participants: [], undecrypted: true as const }],
    ['whose end is logged again without its length', { participants: [BORIS, ANNA] }],
  ])('does not take a call for missed %s', async (_, { participants, ...flags }) => {
    const callRow = (id: string, ts: number, type: string, facts: object) =>
      message(id, ts, { type, call: { ...call, ...parts, ...facts } })
    // The readable case has two ends: the first at second 300 with 298 seconds, counted from the
    // entry at second 2, and another at 309 with a length of 0. The later one must not undo the
    // talk. In the other case the single end is unreadable, so its empty list and zero length
    // prove nothing.
    const rows = [
      callRow('anna', 1, 'call_participation', { participants: [ANNA] }),
      callRow('boris', 2, 'call_participation', { participants: [BORIS] }),
      ...('undecrypted' in flags
        ? []
        : [callRow('end', 300, 'call', { participants: [ANNA, BORIS], durationSec: 298 })]),
      { ...callRow('last end', 309, 'call', { participants, durationSec: 0 }), ...flags },
    ]
    await persistMessages(
      db,
      rows.map((row) => ({ message: row })),
    )
    expect((await db.chats.get(CHAT))?.lastMessage?.call).toEqual({ event: 'ended' })
  })

  test.each([
    ['only one member', [BORIS], true],
    ['all members', [BORIS, CREATOR], undefined],
  ])(
    'tells its caller whether a group call was missed that %s declined',
    async (_, dids, missed) => {
      await db.chats.put(chat(CHAT, { type: 'group' }))
      await db.avatars.put({ ...avatar, id: 'avatar-anna', did: ANNA })
      const members = [ANNA, BORIS, CREATOR].map((did) => seat(did, { hotPublicKey: 'key' }))
      // Joined at second 9, after the call had ended at second 3, so nobody waits for their
      // answer. The same goes for `did:invited`, whose key is empty.
      const late = seat('did:late', { hotPublicKey: 'key', introducedAt: new Date(START + 9000) })
      await db.chatIntroductions.bulkPut([...members, late, seat('did:invited')])
      const declines = dids.map((did, at) =>
        message(did, at, { type: 'call', call: { ...call, ...parts, rejectedBy: [did] } }),
      )
      // The user is `ANNA`, the caller, who need not decline her own call. One refusal leaves
      // `CREATOR` without an answer, so the call was missed; with both, everybody has answered.
      const rows = [...declines, message('end', 3, ended)]
      await persistMessages(
        db,
        rows.map((row) => ({ message: row })),
      )
      expect((await db.chats.get(CHAT))?.lastMessage?.call?.missed).toEqual(missed)
    },
  )

  test.each([
    ['talked to each other', 9, undefined],
    ['waited for others', 0, true],
  ])(
    'tells whether a call was missed in which one person’s devices %s',
    async (_, length, missed) => {
      // Both entries name `ANNA` as the participant and differ only in their spots. Counting
      // people alone would find one person waiting, so the length of the call has to decide.
      const enter = (id: string, ts: number) =>
        message(id, ts, { ...entry, call: { ...call, ...parts, spots: [id] } })
      const end = { type: 'call', call: { ...ended.call, durationSec: length } }
      const rows = [enter(`${ANNA}#phone`, 1), enter(`${ANNA}#laptop`, 2), message('end', 3, end)]
      await persistMessages(
        db,
        rows.map((each) => ({ message: each })),
      )
      expect((await db.chats.get(CHAT))?.lastMessage?.call?.missed).toBe(missed)
    },
  )

  test('does not show a call again whose end is logged late', async () => {
    // The key puts the end 500 µs after second 2, although the rows below are dated seconds 70 and
    // 80.
    const late = { ...ended, orderKey: message('', 2).ts + 500 }
    await persistMessages(db, [
      { message: message('offer', 1, { type: 'call', call: ended.call }) },
    ])
    await persistMessages(db, [{ message: message('end', 70, late) }])
    // The chat is dated by the order key and not by second 70. Otherwise a late end would lift the
    // chat above newer ones.
    expect((await db.chats.get(CHAT))?.lastMessageAt).toEqual(message('', 2).createdAt)
    await persistMessages(db, [{ message: message('m', 3) }])
    // Arrives last and has the latest date, but its key lies before `m` at second 3, so the
    // preview stays.
    await persistMessages(db, [{ message: message('other end', 80, late) }])
    expect((await preview())[0]).toBe('m')
    const rows = await db.messagesView.where({ chatId: CHAT }).sortBy('pos')
    expect(rows.map(({ id }) => id)).toEqual(['offer', 'end', 'other end', 'm'])
  })

  test('ignores an attempt to restore a call, and who comes and goes, until the call has ended', async () => {
    await db.chats.put(chat(CHAT))
    // `isRedial` marks the attempt to restore the call. Without it this would be an ordinary
    // offer, which does become the preview.
    const redial = { type: 'call', call: { ...call, ...parts, isRedial: true } } as const
    await persistMessages(db, [{ message: message('text', 1) }])
    await persistMessages(db, [{ message: message('redial', 2, redial) }])
    await persistMessages(db, [{ message: message('answer', 3, entry) }])
    expect((await db.chats.get(CHAT))?.lastMessageId).toBe('text')
    // The end does take over, although both call rows before it were passed by.
    await persistMessages(db, [{ message: message('end', 4, ended) }])
    expect((await db.chats.get(CHAT))?.lastMessageId).toBe('end')
  })

  // The second `forward` has a sticker and no text, and its summary tells both. Types expected as
  // `undefined` leave the chat without a preview, even though the message is the only one.
  test.each<[string, Partial<MessageView>, object | undefined]>([
    ['sticker', { content: '' }, { kind: 'sticker', text: '', sticker: true }],
    ['forward', {}, { kind: 'forward', text: 'm', forwarded: true }],
    [
      'forward',
      { content: '', stickerMeta: { pk: 'pack', sk: 'sticker' } },
      { kind: 'forward', text: '', sticker: true, forwarded: true },
    ],
    ['leave', {}, { kind: 'system', system: 'leave', author: 'Anna' }],
    [
      'participant_removed',
      { technicalData: { participantDid: BORIS } },
      { kind: 'system', system: 'removed', author: 'Anna', targetName: 'Boris' },
    ],
    ['call', { call: { ...call, ...parts } }, { kind: 'call', call: { event: 'offered' } }],
    ['call', ended, { kind: 'call', call: { event: 'ended', missed: true } }],
    ['invite', {}, undefined],
    ['join', {}, undefined],
  ])('summarizes a message of type %s', async (type, rest, summary) => {
    // The seat of `BORIS` has an `avatarId` that differs from his DID. The removal names him by
    // DID, so `targetName` can be found only through `avatarDid`.
    await db.chatIntroductions.bulkPut([
      seat(ANNA, { avatarName: 'Anna' }),
      seat(BORIS, { avatarName: 'Boris', avatarId: 'avatar-boris', isActive: false }),
    ])
    await persistMessages(db, [{ message: message('m', 1, { type, ...rest }) }])
    expect((await db.chats.get(CHAT))?.lastMessage).toEqual(summary)
  })
})
