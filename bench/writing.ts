/*
 * Runs the chat service's own paths beside baselines, in a browser with a real database but no
 * network. The top-level code makes one avatar, a service whose socket only serializes, 500 member
 * key pairs and three chats, and only then hands four measures to `bench`. Each measure pairs
 * `ours`, a call into the service, with `bare`, the work it is held against. The measures share
 * the service, the database and the chats, so the rows that one writes are still there for the
 * next.
 */
import { ChatService } from '../src/chat/service'
import { setupOutbox } from '../src/chat/start/own-writes'
import { createChatState } from '../src/chat/state'
import { generateECDHKeyPair } from '../src/keys/did-crypto'
import { KeyStore } from '../src/keys/key-store'
import { buildTypingIndicatorEnvelope } from '../src/protocol/builders'
import { uint8ArrayToBase64, utf8 } from '../src/protocol/encoding'
import type { EncryptionMode, TransportEnvelope } from '../src/protocol/types'
import { WebSocketAdapter } from '../src/relay/adapter'
import { PoolRouter } from '../src/relay/router'
import { db } from '../src/storage/database'
import { Outbox } from '../src/storage/outbox'
import type { RawEventRow } from '../src/storage/schema'
import { keysOf } from '../test/client-keys'
import { makeIdentity } from '../test/identity'
import { bench } from './bench'

const MESSAGES = 200
const MEMBERS = 500
const { subtle } = crypto

/** Where envelopes reach the socket. */
class Socket extends WebSocketAdapter {
  /**
   * No relay is behind this adapter, so it answers for the connection itself.
   */
  override isConnected = () => true
  /**
   * Stringifies the envelope and drops the text: the cost of serialization is counted, and the
   * time of a network is not. The promise resolves without an acknowledgement from a relay.
   */
  override sendTransportEnvelope = async (envelope: TransportEnvelope) =>
    void JSON.stringify(envelope)
  override sendTransportEnvelopeNoAck = (envelope: TransportEnvelope) =>
    void JSON.stringify(envelope)
}

const store = new KeyStore()
const avatar = await makeIdentity(db, 'anna', store)
const keys = keysOf(db, store)
const adapter = new Socket(new PoolRouter({}, { db }))
const outbox = new Outbox()
const service = new ChatService({ db, adapter, state: createChatState(), keys, ports: {}, outbox })
service.currentAvatarId = avatar.id
// Has to be finished before the first `sendMessage` below, since the service is measured with its
// outbox set up.
await setupOutbox(service)

/**
 * Made once, because 500 key pairs take time that belongs to no measure. The chats store the
 * `publicKeyData` of these pairs, while `wrapForAll` uses their `publicKey`.
 */
const members = await Promise.all(Array.from({ length: MEMBERS }, () => generateECDHKeyPair()))

/**
 * Writes a chat's rows straight into the database instead of creating it through the service.
 * `people` leaves out the avatar itself, whose row is added last: 10 gives 11 introductions.
 */
async function chat(id: string, encryptionMode: EncryptionMode, people: number): Promise<string> {
  const now = new Date()
  await keys.chatKeys.generateDualKeys(id)
  await db.chats.put({
    id,
    name: id,
    createdAt: now,
    lastActivity: now,
    unreadCount: 0,
    isArchived: false,
    isPinned: false,
    participantAvatarId: avatar.id,
    encryptionMode,
  })
  // The members get the DIDs `did:0`, `did:1` and so on, which the removal measure relies on. An
  // image of 5000 characters makes each row heavy: reading all members of the crowd loads about
  // 2.5 million characters.
  await db.chatIntroductions.bulkPut(
    members.slice(0, people).map(({ publicKeyData: hotPublicKey }, at) => ({
      id: `${id} ${at}`,
      chatId: id,
      avatarId: `did:${at}`,
      avatarDid: `did:${at}`,
      avatarImage: 'x'.repeat(5000),
      hotPublicKey,
      isActive: true,
      introducedAt: now,
    })),
  )
  await db.chatIntroductions.put({
    id: `${id} own`,
    chatId: id,
    avatarId: avatar.id,
    avatarDid: avatar.did,
    hotPublicKey: (await keys.hotKeys.publicKey(avatar.id))!,
    isActive: true,
    introducedAt: now,
    roles: ['creator'],
  })
  return id
}

const group = await chat('dev:tea:1', 'basic', 10)
const crowd = await chat('dev:crowd:1', 'enhanced', MEMBERS)
const pair = await chat('dev:pair:1', 'enhanced', 2)

/**
 * The envelope is built once and then sent 200 times, each send awaited before the next, so the
 * loop measures sending alone.
 */
const type = async (chatId: string) => {
  const event = buildTypingIndicatorEnvelope(avatar.did, 'typing', true)
  for (let at = 0; at < MESSAGES; at++) await service.sendEphemeralEnvelope(event, chatId)
}

/** Both rows of a message, without any code between this page and its database. */
const write = (raw: RawEventRow, row: object) =>
  new Promise<void>((resolve, reject) => {
    // One transaction covers both stores, so a message never has just one of its rows. Resolving
    // at `oncomplete` rather than after each `put` counts the time until the transaction has
    // finished.
    const transaction = db.backendDB().transaction(['rawEvents', 'messagesView'], 'readwrite')
    transaction.objectStore('rawEvents').put(raw)
    transaction.objectStore('messagesView').put(row)
    transaction.oncomplete = () => resolve()
    transaction.onerror = () => reject(transaction.error)
  })

/** A key for each member, sealed together as the metadata that carries them. */
async function wrapForAll(): Promise<void> {
  const { privateKey } = await generateECDHKeyPair()
  const aes = { name: 'AES-GCM', length: 256 }
  const hkdf = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(19) }
  const info = new Uint8Array(11)
  const sealing = { name: 'AES-GCM', iv: new Uint8Array(12) }
  // The maker's public key and the vector stand before each box.
  const head = new Uint8Array(77)
  const wrapped = await Promise.all(
    members.map(async ({ publicKey }) => {
      const agreement = { name: 'ECDH', public: publicKey }
      // One private key is combined with each member's public key, so every member gets a
      // different secret, from which HKDF derives the key that seals their box.
      const bits = await subtle.deriveBits(agreement, privateKey, 256)
      const material = await subtle.importKey('raw', bits, 'HKDF', false, ['deriveKey'])
      const key = await subtle.deriveKey({ ...hkdf, info }, material, aes, false, ['encrypt'])
      const box = await subtle.encrypt(sealing, key, new Uint8Array(32))
      // For 32 bytes of key, AES-GCM returns 48 with its tag. With the 77 in front that makes 125
      // bytes, or 168 characters of base64; 500 members come to about 85 KB of JSON to seal below.
      return uint8ArrayToBase64(new Uint8Array([...head, ...new Uint8Array(box)]))
    }),
  )
  const key = await subtle.generateKey(aes, false, ['encrypt'])
  const sealed = await subtle.encrypt(sealing, key, utf8(JSON.stringify(wrapped)))
  uint8ArrayToBase64(new Uint8Array(sealed))
}

/**
 * Counts across all runs of the removal measure, so that each run removes somebody who is still
 * there: `did:0`, then `did:1`. There are 500 such members to use up.
 */
let removed = 0

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${MESSAGES} messages written in a row`,
      atMost: 4,
      // Sends one real message first and copies its two rows, so the baseline stores rows of a
      // true size. It returns its own elapsed time, which leaves out this preparation and the
      // making of keys.
      async bare() {
        const id = await service.sendMessage('Чай в пять?', group)
        const [raw, row] = await Promise.all([db.rawEvents.get(id), db.messagesView.get(id)])
        const algorithm = { name: 'ECDSA', namedCurve: 'P-256' }
        const { privateKey } = await subtle.generateKey(algorithm, false, ['sign', 'verify'])
        const aes = await subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt'])
        const text = new Uint8Array(600)
        const start = performance.now()
        for (let at = 0; at < MESSAGES; at++) {
          await subtle.sign({ name: 'ECDSA', hash: 'SHA-256' }, privateKey, text)
          // With the signature above, a message costs one signing, two encryptions and one
          // transaction: 200, 400 and 200 in a run.
          for (let part = 0; part < 2; part++)
            await subtle.encrypt({ name: 'AES-GCM', iv: new Uint8Array(12) }, aes, text)
          // The start time keeps the ids of separate runs apart. With the loop index alone, a
          // second run would overwrite rows instead of adding them.
          const key = `bare ${start} ${at}`
          await write({ ...raw!, id: key }, { ...row, id: key })
        }
        return performance.now() - start
      },
      async ours() {
        for (let at = 0; at < MESSAGES; at++) await service.sendMessage('Чай в пять?', group)
      },
    },
    {
      name: `a message for ${MEMBERS} people, end-to-end encrypted`,
      atMost: 1.5,
      bare: wrapForAll,
      async ours() {
        await service.sendMessage('Чай в пять?', crowd)
      },
    },
    {
      name: `a member of ${MEMBERS} removed, with a new key for the others`,
      atMost: 2,
      bare: wrapForAll,
      async ours() {
        await service.removeParticipant(crowd, `did:${removed++}`)
      },
    },
    {
      name: `${MESSAGES} typing signs among ${MEMBERS} people, beside a chat of two`,
      atMost: 1.5,
      // Both sides run the same 200 sends through the service, in chats of the same encryption
      // mode, so what differs is the number of members: 2 against 500.
      bare: () => type(pair),
      ours: () => type(crowd),
    },
  ],
})
