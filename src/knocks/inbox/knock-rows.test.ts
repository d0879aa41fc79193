/*
 * Checks which status a new knock gets beside the earlier ones of its sender, and which rows are
 * deleted when space or time runs out. Knocks go straight to `storeKnock`, so nothing is sealed or
 * verified here. Time is a counter that `arrives` moves on, which makes the order of arrival exact
 * and lets the sweeps be run at chosen moments.
 */
import { beforeEach, expect, it } from 'vitest'
import { buildDirectRefused, buildDirectRequest } from '@/protocol/contact/knock-messages'
import type { KnockMessage } from '@/protocol/contact/knocks'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import type { ContactRow, SeatRow } from '@/keys/rows'
import type { ChatRow } from '@/storage/schema'
import { answerPendingKnock, pendingKnocks, storeKnock, sweepExpiredKnocks } from './knock-rows'

const DAY = 86_400_000

let db: ChatDatabase
/** Each row is a second younger than the one before. */
let now: number

beforeEach(() => {
  db = new ChatDatabase(opaqueId())
  now = 1_800_000_000_000
})

const offer = (chatId: string, note?: string): KnockMessage =>
  buildDirectRequest({
    invite: {
      chatId,
      chatName: 'Tea',
      metaKey: 'm',
      contentKey: 'c',
      inviteToken: 't',
      encryptionMode: 'enhanced',
    },
    note,
  })

/**
 * Moves `now` on before using it, so after a call `now` is the time of the newest row.
 */
const arrives = (id: string, content = offer('tea'), senderDid = 'anna') =>
  storeKnock(db, {
    id,
    mailboxChatId: 'mailbox',
    senderDid,
    senderHotPublicKey: 'hot',
    kind: content.kind,
    content,
    receivedAt: new Date((now += 1000)),
  })

const statuses = async () =>
  Object.fromEntries((await db.knocks.toArray()).map(({ id, status }) => [id, status]))

it('shows the same offer again only after the accepted chat was deleted', async () => {
  await arrives('first')
  await arrives('second')
  expect(await statuses()).toEqual({ first: 'pending', second: 'repeat' })
  await db.chats.put({ id: 'tea' } as ChatRow)
  // The second knock is a repeat already, so only the first one changes.
  await answerPendingKnock(db, 'first', 'accepted')
  // No seat says that anybody has left, so the stored chat alone makes this a repeat.
  expect(await arrives('third')).toMatchObject({ status: 'repeat' })
  await db.chats.delete('tea')
  expect(await arrives('fourth')).toMatchObject({ status: 'pending' })
})

it('shows what a sender adds to a pending request, but not to a declined one', async () => {
  await arrives('first')
  await arrives('explained', offer('tea', 'We met on Monday'))
  await arrives('first repeated')
  await arrives('explained again', offer('tea', 'It is urgent'))
  // Notes are compared with all earlier knocks about the chat, hidden ones too. This note is known
  // from `explained`, so it does not replace the newer one.
  await arrives('explained repeated', offer('tea', 'We met on Monday'))
  expect((await pendingKnocks(db)).map(({ id }) => id)).toEqual(['explained again'])
  await answerPendingKnock(db, 'explained again', 'declined')
  await arrives('insisting', offer('tea', 'Please'))
  expect(await pendingKnocks(db)).toEqual([])
})

it('keeps only the newest request and the newest refusal of a sender pending', async () => {
  await arrives('tea')
  await arrives('coffee', offer('coffee'))
  await arrives('refused', buildDirectRefused('blocked'))
  await arrives('refused again', buildDirectRefused('blocked'))
  // Hiding works by kind: coffee replaces tea, although it is another chat, but a refusal leaves
  // the request pending.
  expect((await pendingKnocks(db)).map(({ id }) => id)).toEqual(['refused again', 'coffee'])
})

it('remembers a declined request through a flood of its repeats', async () => {
  await arrives('first')
  await answerPendingKnock(db, 'first', 'declined')
  for (let count = 0; count < 12; count++) await arrives(`repeat ${count}`)
  expect(await pendingKnocks(db)).toEqual([])
  expect(await statuses()).toMatchObject({ first: 'declined' })
  // The limit per sender is five: the declined row and the four newest repeats, 8 to 11. Repeats
  // are evicted first; without the declined row, the next one would be pending again.
  expect(await db.knocks.count()).toBe(5)
})

it('holds 200 knocks at most, and gives up answered ones first', async () => {
  // Each knock has its own sender, so only the total limit applies.
  for (let count = 0; count < 200; count++) await arrives(`${count}`, offer('tea'), `did:${count}`)
  await answerPendingKnock(db, '150', 'declined')
  await arrives('new', offer('tea'), 'did:new')
  // The first newcomer took the place of the declined 150. No answered row is left now, so the
  // oldest pending one, 0, goes.
  await arrives('newer', offer('tea'), 'did:newer')
  expect(await db.knocks.count()).toBe(200)
  expect(await db.knocks.bulkGet(['150', '0', '1'])).toMatchObject([
    undefined,
    undefined,
    { id: '1' },
  ])
})

it('gives up the requests of strangers before those of people the user knows', async () => {
  // The casts are safe: only the DIDs matter here.
  await db.chatIntroductions.put({ id: 'seat', avatarDid: 'did:member' } as SeatRow)
  await db.contacts.put({ id: 'contact', avatarDid: 'did:contact' } as ContactRow)
  for (const known of ['member', 'contact']) await arrives(known, offer(known), `did:${known}`)
  for (let count = 0; count < 250; count++) await arrives(`${count}`, offer('tea'), `did:${count}`)
  expect(await db.knocks.count()).toBe(200)
  // Of the 200 places, two stay with the oldest rows, whose senders are known. The other 198 hold
  // the newest strangers, 52 to 249.
  expect((await pendingKnocks(db)).slice(-3).map(({ id }) => id)).toEqual([
    '52',
    'contact',
    'member',
  ])
})

it('deletes answered knocks after a day, and pending ones after two weeks', async () => {
  await arrives('answered')
  await answerPendingKnock(db, 'answered', 'declined')
  // Offers another chat, since a second offer of the declined one would be stored as a repeat and
  // expire after a day.
  await arrives('pending', offer('coffee'))
  // `now` is the arrival of the pending knock. At exactly 14 days it is still kept, and one
  // millisecond later it is deleted.
  const removed = [now + DAY, now + 2 * DAY, now + 14 * DAY, now + 14 * DAY + 1]
  const counts = []
  for (const time of removed) counts.push(await sweepExpiredKnocks(db, time))
  expect(counts).toEqual([1, 0, 0, 1])
})
