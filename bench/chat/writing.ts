/*
 * Times message sends, a member's removal and typing indicators through a real ChatService, using
 * a browser database and a socket that drops what it is given. Top-level awaits build one shared
 * fixture in a fixed order: identity, service, three chats, then a sample message whose stored
 * rows the baselines copy. The first three measures compare the service with `publish` and
 * `wrapForAll`, which do comparable work on plain WebCrypto and IndexedDB. The fourth compares the
 * service with itself in a smaller chat. Runs leave their rows behind, so the database grows while
 * the measures proceed.
 */
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { generateECDHKeyPair } from '@/keys/crypto/did-crypto'
import { KeyStore } from '@/keys/sealed/key-store'
import { buildTypingIndicatorEnvelope } from '@/protocol/events/builders'
import { uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import type { EncryptionMode, TransportEnvelope } from '@/protocol/types'
import { WebSocketAdapter } from '@/relay/adapter'
import { PoolRouter } from '@/relay/router'
import { db } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import { newChatRow } from '@/storage/new-chat-row'
import type { RawEventRow } from '@/storage/schema'
import { seatIdOf } from '@/storage/user/identities'
import { createClientKeys } from '@test/support/client-keys'
import { makeIdentity } from '@test/support/identity'
import { testPorts } from '@test/support/fakes/chat-ports'
import { bench } from '../bench'

const MESSAGES = 200
const MEMBERS = 500
const { subtle } = crypto

/** Fake adapter that serializes outgoing envelopes and discards them. */
class Socket extends WebSocketAdapter {
  /**
   * Reports a connection at all times, because the router has an empty pool list and no relay
   * could ever report one.
   */
  override isConnected = () => true
  /**
   * The envelope is still turned into JSON so that the cost of serializing stays in the measure.
   * The string is dropped and the promise resolves at once, so network time plays no part.
   */
  override sendTransportEnvelope = async (envelope: TransportEnvelope) =>
    void JSON.stringify(envelope)
  override sendTransportEnvelopeNoAck = (envelope: TransportEnvelope) =>
    void JSON.stringify(envelope)
}

const store = new KeyStore()
const avatar = await makeIdentity(db, 'anna', store)
const keys = createClientKeys(db, store)
const adapter = new Socket(new PoolRouter({}, { db }))
const outbox = new Outbox()
const service = new ChatService({
  db,
  adapter,
  state: createChatState(),
  keys,
  ports: testPorts(avatar),
  outbox,
})
await service.outbox.start()

/**
 * Generated once, since 500 key pairs would distort a measure. The chats take slices of this list,
 * so `did:3` has the same public key in each chat that seats it, and `wrapForAll` wraps for the
 * same people.
 */
const members = await Promise.all(Array.from({ length: MEMBERS }, () => generateECDHKeyPair()))

/**
 * Builds a chat by writing its rows directly, without invitations or joins. `people` counts the
 * members besides the sender: 10 stores eleven seats. It may not exceed MEMBERS, because `slice`
 * would then quietly return fewer.
 */
async function chat(id: string, encryptionMode: EncryptionMode, people: number): Promise<string> {
  await keys.chatKeys.generateDualKeys(id)
  await db.chats.put(newChatRow(id, { participantAvatarId: avatar.id, encryptionMode }))
  // The 5,000-character image makes each seat heavy, as a real profile picture would. With 500
  // people that is 2.5 million characters, so code that loads whole seat rows for each send shows
  // up in the timing.
  await db.chatIntroductions.bulkPut(
    members.slice(0, people).map(({ publicKeyData: hotPublicKey }, at) => ({
      id: seatIdOf(id, `did:${at}`, 0),
      chatId: id,
      avatarId: `did:${at}`,
      avatarDid: `did:${at}`,
      avatarImage: 'x'.repeat(5000),
      hotPublicKey,
      isActive: true,
      introducedAt: new Date(),
    })),
  )
  // The sender needs a seat too, with the public hot key from the same key store that the service
  // uses. The assertion holds because `makeIdentity` ran first with that store.
  await db.chatIntroductions.put({
    id: seatIdOf(id, avatar.did, 0),
    chatId: id,
    avatarId: avatar.id,
    avatarDid: avatar.did,
    hotPublicKey: (await keys.hotKeys.publicKey(avatar.id))!,
    isActive: true,
    introducedAt: new Date(),
    roles: ['creator'],
  })
  return id
}

const group = await chat('dev:tea:1', 'basic', 10)
const crowd = await chat('dev:crowd:1', 'enhanced', MEMBERS)
const pair = await chat('dev:pair:1', 'enhanced', 2)

const type = async (chatId: string) => {
  // Built once, outside the loop, so that the loop times sending and not the building of 200 equal
  // events.
  const event = buildTypingIndicatorEnvelope(avatar.did, 'typing', true)
  for (let at = 0; at < MESSAGES; at++) await service.sendEphemeralEnvelope(event, chatId)
}

/**
 * Sent before the measures so that one real log row and one real timeline row exist. The returned
 * id is the key of both, and `write` stores copies of them.
 */
const sample = await service.sendMessage('Чай в пять?', group)
const aes = { name: 'AES-GCM', length: 256 }
const ecdsa = { name: 'ECDSA', namedCurve: 'P-256' }
const signer = await subtle.generateKey(ecdsa, false, ['sign', 'verify'])
const sealer = await subtle.generateKey(aes, false, ['encrypt'])
const sealing = { name: 'AES-GCM', iv: new Uint8Array(12) }

/** Baseline write: stores a message's log row and timeline row with raw IndexedDB. */
const write = (raw: RawEventRow, row: object) =>
  new Promise<void>((resolve, reject) => {
    // One transaction spans both stores, so either both rows are stored or neither is.
    const transaction = db.backendDB().transaction(['rawEvents', 'messagesView'], 'readwrite')
    transaction.objectStore('rawEvents').put(raw)
    transaction.objectStore('messagesView').put(row)
    // Resolves on completion of the transaction and not on success of the single puts, so the
    // baseline pays for the commit as well.
    transaction.oncomplete = () => resolve()
    transaction.onerror = () => reject(transaction.error)
  })

const [sampleRaw, sampleRow] = await Promise.all([
  db.rawEvents.get(sample),
  db.messagesView.get(sample),
])

/** Baseline for sending an event: one signature, two encryptions and one database write. */
async function publish(metadata = new Uint8Array(600)): Promise<void> {
  // The signature covers the metadata alone. Its result is dropped, as just the time it takes
  // matters.
  await subtle.sign({ name: 'ECDSA', hash: 'SHA-256' }, signer.privateKey, metadata)
  const parts: string[] = []
  for (const part of [metadata, new Uint8Array(600)])
    parts.push(uint8ArrayToBase64(new Uint8Array(await subtle.encrypt(sealing, sealer, part))))
  // A new id makes `put` add a row. With the sample's own id, each call would overwrite the same
  // two rows and the stores would not grow.
  const id = crypto.randomUUID()
  await write({ ...sampleRaw!, id, envelope: JSON.stringify(parts) }, { ...sampleRow, id })
}

/** Baseline key wrap: wraps a message key for every member and returns the serialized result. */
async function wrapForAll(): Promise<Uint8Array<ArrayBuffer>> {
  // One key pair serves the whole message, while the agreement, the derivation and the encryption
  // below run once per member.
  const { privateKey } = await generateECDHKeyPair()
  const hkdf = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(19), info: new Uint8Array(11) }
  // Stands in for the sender's public key and the IV that precede each wrapped key.
  const head = new Uint8Array(77)
  const wrapped = await Promise.all(
    members.map(async ({ publicKey }) => {
      const agreement = { name: 'ECDH', public: publicKey }
      const shared = await subtle.deriveKey(agreement, privateKey, 'HKDF', false, ['deriveKey'])
      const key = await subtle.deriveKey(hkdf, shared, aes, false, ['encrypt'])
      // A 32-byte key grows to 48 bytes with the GCM tag. With the 77 bytes of `head` that makes
      // 125 per member, and roughly 85 kB of JSON for 500 members, which `publish` then takes as
      // its metadata.
      const box = await subtle.encrypt(sealing, key, new Uint8Array(32))
      return uint8ArrayToBase64(new Uint8Array([...head, ...new Uint8Array(box)]))
    }),
  )
  return utf8(JSON.stringify(wrapped))
}

/**
 * Counts across runs, so that each run removes somebody who is still seated: `did:0` first, then
 * `did:1`. The crowd therefore shrinks by one per run, and the typing measure after it sees the
 * smaller chat.
 */
let removed = 0

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${MESSAGES} messages sent one after another`,
      atMost: 4,
      async bare() {
        for (let at = 0; at < MESSAGES; at++) await publish()
      },
      async ours() {
        for (let at = 0; at < MESSAGES; at++) await service.sendMessage('Чай в пять?', group)
      },
    },
    {
      name: `a message for ${MEMBERS} people, end-to-end encrypted`,
      atMost: 1.5,
      bare: async () => publish(await wrapForAll()),
      async ours() {
        await service.sendMessage('Чай в пять?', crowd)
      },
    },
    {
      name: `a member of ${MEMBERS} removed, with a new key for the others`,
      atMost: 2,
      async bare() {
        // The removal event is sent first, under the old key.
        await publish()
        // The second event carries the new key, wrapped for each member, which makes it far larger
        // than the first.
        await publish(await wrapForAll())
      },
      async ours() {
        await service.removeParticipant(crowd, `did:${removed++}`)
      },
    },
    {
      name: `${MESSAGES} typing indicators in a chat of ${MEMBERS}, against a chat of two`,
      atMost: 1.5,
      // Here the baseline is the same service call in a small chat. The ratio shows whether the
      // cost of an indicator grows with the number of members.
      bare: () => type(pair),
      ours: () => type(crowd),
    },
  ],
})
