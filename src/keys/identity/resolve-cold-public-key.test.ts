/*
 * Checks which stored cold key is accepted for a DID, using a new database for each test. The
 * single test adds rows step by step, so each expectation depends on all rows stored before it.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { ChatDatabase } from '@/storage/database'
import { generateColdKeyPair, generateDID } from '../crypto/did-crypto'
import { resolveColdPublicKey } from './resolve-cold-public-key'
import type { ContactRow, SeatRow } from '../rows'

let db: ChatDatabase
// `void` drops the value of the assignment, so the hook returns nothing to Vitest.
beforeEach(() => void (db = new ChatDatabase(`did-${Math.random()}`)))
afterEach(() => db.delete())

const seat = (id: string, avatarDid: string, coldPublicKey: string, isActive = true): SeatRow => ({
  id,
  chatId: `chat-${id}`,
  avatarId: 'avatar',
  avatarDid,
  hotPublicKey: '',
  coldPublicKey,
  isActive,
  introducedAt: new Date(),
})

const contact = (avatarDid: string, coldPublicKey: string): ContactRow => ({
  id: 'contact',
  localUserId: 'avatar',
  avatarDid,
  group: 'personal',
  lastKnownName: 'Boris',
  coldPublicKey,
  publicKeys: [],
  addedAt: new Date(),
  commonChats: [],
})

it('resolves a cold key only if the DID is derived from it', async () => {
  const { publicKey } = await generateColdKeyPair('Boris')
  const forged = (await generateColdKeyPair('Mallory')).publicKey
  const did = await generateDID(publicKey)

  await db.chatIntroductions.put(seat('1', did, forged))
  // Seat 1 is active but has the wrong key, and seat 2 has the right key but is inactive. Neither
  // counts, so the lookup fails.
  await db.chatIntroductions.put(seat('2', did, publicKey, false))
  await expect(resolveColdPublicKey(db, did)).rejects.toThrow('Cold key unknown for DID')
  // An active seat with the right key is enough, although the forged one is still stored.
  await db.chatIntroductions.put(seat('3', did, publicKey))
  expect(await resolveColdPublicKey(db, did)).toBe(publicKey)
  // Contacts are consulted before seats. A contact with a wrong key must raise an error, not fall
  // back silently to seat 3, which would still match.
  await db.contacts.put(contact(did, forged))
  await expect(resolveColdPublicKey(db, did)).rejects.toThrow('does not match DID')
})
