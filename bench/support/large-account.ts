/*
 * Fills a database with an account big enough to measure against. It first stores an identity, a
 * sealed pool and the local user who points to that pool, then writes the chats in bulk, with
 * their keys and membership events. The rows are put straight into the tables, so no chat is
 * really created or joined. The envelopes are filler text of a realistic length, not something to
 * decrypt.
 */
import { buildVaultPool } from '@/account/build-vault-pool'
import { KeyStore } from '@/keys/sealed/key-store'
import { sealPoolKey } from '@/keys/sealed/sealed-keys'
import { generateVaultKeyPair } from '@/protocol/crypto/vault-keys'
import { getRandomValues, uint8ArrayToBase64Url } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { newChatRow } from '@/storage/new-chat-row'
import type { ChatKeyRow, ChatRow, RawEventRow } from '@/storage/schema'
import { makeIdentity } from '@test/support/identity'

const CHATS = 1000
/**
 * A chat gets one event more than this: index 0 is the genesis "G", and 1 to 5 are the joins "J".
 * That makes 6,000 events for 1,000 chats.
 */
const MEMBERS = 5
/** The length of a typical join event. */
const ENVELOPE_LENGTH = 1200
/**
 * Months count from zero, so 4 is May. The chunk ids in `membership` spell out this day, so change
 * both together.
 */
const TIME = new Date(Date.UTC(2025, 4, 1))

/** Creates a database with one identity that is in 1,000 chats of five members. */
export async function createLargeAccount(name: string) {
  const db = new ChatDatabase(name)
  // A database outlives the run that made it, so rows left under the same name would otherwise add
  // to the counts.
  await Promise.all(db.tables.map((table) => table.clear()))
  const keyStore = new KeyStore()
  const avatar = await makeIdentity(db, 'anna', keyStore)
  const pool = buildVaultPool(await generateVaultKeyPair(), 'wss://relay.example', TIME)
  const vault = await sealPoolKey(pool, db, keyStore)
  await db.pools.put(vault)
  const { id: userId } = await db.ensureLocalUser()
  await db.localUsers.update(userId, { vaultPoolId: vault.id, syncChatId: `${vault.slug}:sync` })

  const ids = Array.from({ length: CHATS }, (_, at) => `dev:chat-${at}`)
  await db.chats.bulkPut(ids.map((id) => chatRow(id, avatar.id)))
  await db.chatKeys.bulkPut(ids.flatMap((id) => [keyRow(id, 'meta'), keyRow(id, 'content')]))
  await db.rawEvents.bulkPut(ids.flatMap(membership))
  return { db, keyStore, avatar }
}

const chatRow = (id: string, participantAvatarId: string): ChatRow =>
  newChatRow(id, {
    name: `Chat ${id}`,
    type: 'group',
    encryptionMode: 'basic',
    inviteMode: 'open',
    createdBy: '',
    createdAt: TIME,
    participantAvatarId,
  })

function keyRow(chatId: string, keyType: 'meta' | 'content'): ChatKeyRow {
  // A256GCM needs a key of 256 bits, hence 32 bytes. They are drawn anew per row, so a chat's two
  // keys differ.
  const k = uint8ArrayToBase64Url(getRandomValues(new Uint8Array(32)))
  const jwk = { kty: 'oct', k, alg: 'A256GCM', ext: true, key_ops: ['encrypt', 'decrypt'] }
  return {
    id: `${chatId}-${keyType}-v1-${k.slice(0, 12)}`,
    chatId,
    key: JSON.stringify(jwk),
    version: 1,
    validFrom: TIME,
    createdBy: 'imported',
    createdAt: TIME,
    keyType,
  }
}

/** Returns the genesis and the joins of a chat. */
const membership = (chatId: string): RawEventRow[] =>
  Array.from({ length: MEMBERS + 1 }, (_, at) => ({
    id: `${chatId}:${at}`,
    chatId,
    streamType: 'membership',
    envelopeType: at ? 'J' : 'G',
    timestamp: Number(TIME) * 1000 + at,
    wallClockTime: TIME,
    envelope: JSON.stringify({
      v: 3,
      id: `${chatId}:${at}`,
      c: chatId,
      ts: Number(TIME) * 1000 + at,
      e: 'x'.repeat(ENVELOPE_LENGTH),
    }),
    chunkId: `${chatId}:membership:2025-05-01`,
    materialized: true,
  }))
