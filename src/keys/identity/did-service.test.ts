/*
 * Tests DID resolution and current-avatar lookup against a real database class rather than mocks.
 * The first test adds rows one at a time to show which of them can satisfy or block a lookup. The
 * second moves from the default avatar to a provided one and back by deleting a row.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { makeIdentity } from '@test/support/identity'
import { ChatDatabase } from '@/storage/database'
import { AvatarKeyCache } from './avatar-key-cache'
import { generateColdKeyPair, generateDID } from '../crypto/did-crypto'
import { DIDService } from './did-service'
import { KeyStore } from '../sealed/key-store'
import { createLocalColdKeySigner } from './local-cold-key'
import type { ContactRow, SeatRow } from '../rows'

let db: ChatDatabase
// A random name gives each test its own database, and `void` keeps the hook from returning the
// assigned object.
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
  const service = new DIDService(db)

  // Neither seat is enough: the first is active but its key yields another DID, and the second has
  // the right key but is inactive.
  await db.chatIntroductions.put(seat('1', did, forged))
  await db.chatIntroductions.put(seat('2', did, publicKey, false))
  await expect(service.resolveColdPublicKey(did)).rejects.toThrow('Cold key unknown for DID')
  await db.chatIntroductions.put(seat('3', did, publicKey))
  expect(await service.resolveColdPublicKey(did)).toBe(publicKey)
  // A contact is consulted before the seats, so its mismatched key causes a rejection even though
  // seat 3 still holds the right one.
  await db.contacts.put(contact(did, forged))
  await expect(service.resolveColdPublicKey(did)).rejects.toThrow('does not match DID')
})

it("uses the current avatar's keys, falling back to the default avatar", async () => {
  const store = new KeyStore()
  const anna = await makeIdentity(db, 'anna', store)
  const vera = await makeIdentity(db, 'vera', store)
  // This separate cache stays empty until `loadFromDB` below, so both hot key checks read the
  // database.
  const cache = new AvatarKeyCache()
  const service = new DIDService(db, () => createLocalColdKeySigner(db, store), cache)
  const hotKeyOf = async (id: string) => (await db.hotKeys.get(id))?.publicKey

  expect(await service.getCurrentPublicKey()).toBe(await hotKeyOf(anna.currentHotKeyId))
  service.setAvatarProvider(() => vera)
  expect(await service.getCurrentPublicKey()).toBe(await hotKeyOf(vera.currentHotKeyId))

  // The second id has no avatar row, so loading passes over it without an error or an entry.
  await cache.loadFromDB(db, [vera.id, 'avatar-gone'])
  expect(`did:kiv:avatar-${cache.getColdPublicKeyHash(vera.id)}`).toBe(vera.did)
  expect(cache.has('avatar-gone')).toBe(false)

  // The provider still returns the deleted avatar, so its lookup finds no row and the default one
  // is used.
  await db.avatars.delete(vera.id)
  expect(await service.resolveActiveAvatar()).toMatchObject({ id: anna.id })
})
