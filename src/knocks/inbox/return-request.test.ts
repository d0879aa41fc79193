/*
 * Plays one story through storeKnock and checks the status that each knock gets. The steps share
 * one database, so their order matters. Boris's return request is noted once, and then his seat is
 * rewritten to move him out of the chat, back in and out again.
 */
import { expect, it } from 'vitest'
import { buildDirectRequest } from '@/protocol/contact/knock-messages'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import type { AvatarRow, ChatRow, HotKeyRow, KnockRecord, SeatRow } from '@/storage/schema'
import { seatIdOf } from '@/storage/user/identities'
import { storeKnock } from './knock-rows'
import { noteReturnRequest } from './return-request'

const ANNA = 'did:kiv:avatar-anna'
const BORIS = 'did:kiv:avatar-boris'

/** Stores a knock of Anna that offers the chat, and returns its status. */
async function arrives(db: ChatDatabase, chatId = 'left', more: Partial<KnockRecord> = {}) {
  const invite = { chatId, chatName: 'Us', metaKey: 'm', contentKey: 'c', inviteToken: 't' }
  const content = buildDirectRequest({ invite: { ...invite, encryptionMode: 'enhanced' } })
  const knock = {
    id: opaqueId(),
    mailboxChatId: 'mailbox',
    senderDid: ANNA,
    senderHotPublicKey: 'hot',
    recipientHotPublicKey: 'key of boris',
    kind: content.kind,
    content,
    receivedAt: new Date(),
    ...more,
  }
  return (await storeKnock(db, knock))?.status
}

it('accepts by itself only what the user has asked for since they left the chat', async () => {
  const db = new ChatDatabase(opaqueId())
  // The casts are safe: only these fields matter here.
  for (const id of ['boris', 'boris at work']) {
    await db.avatars.put({ id, did: `did:kiv:avatar-${id}` } as AvatarRow)
    await db.hotKeys.put({ id, avatarId: id, publicKey: `key of ${id}` } as HotKeyRow)
  }
  await db.chats.bulkPut(['left', 'other'].map((id) => ({ id, type: 'direct' }) as ChatRow))
  const seatIs = (state: Partial<SeatRow>) => {
    // The id is the same on each call, so put replaces the whole row, and a leftAt from an earlier
    // step is gone.
    const seat = { chatId: 'left', avatarDid: BORIS, hotPublicKey: 'key of boris', ...state }
    return db.chatIntroductions.put({ id: seatIdOf('left', BORIS, 0), ...seat } as SeatRow)
  }
  await seatIs({ isActive: false, leftAt: new Date(1) })
  expect(await arrives(db)).toBe('pending')

  // Keeps the exit at 1 ms with the request, as the latest exit that it covers.
  await noteReturnRequest(db, 'left', BORIS, ANNA)
  expect(await arrives(db)).toBe('accepted')
  expect(await arrives(db, 'other')).toBe('pending')
  expect(await arrives(db, 'left', { senderDid: 'did:kiv:avatar-eve' })).toBe('pending')
  // This key leads to the other identity, which has no seat in the chat and so no exit to compare.
  const toAnotherIdentity = { recipientHotPublicKey: 'key of boris at work' }
  expect(await arrives(db, 'left', toAnotherIdentity)).not.toBe('accepted')

  // They are invited again, come back, and leave again.
  await seatIs({ isActive: true, awaitedSince: new Date(1) })
  // The awaited seat counts as outside since 1 ms, and 1 <= 1 still fits the request.
  expect(await arrives(db)).toBe('accepted')
  await seatIs({ isActive: true })
  expect(await arrives(db)).not.toBe('accepted')
  // An exit at 2 ms is later than the noted 1 ms, so the old request does not cover it.
  await seatIs({ isActive: false, leftAt: new Date(2) })
  expect(await arrives(db)).not.toBe('accepted')
})
