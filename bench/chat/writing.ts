import { ChatService } from '@/chat/service'
import { createChatState } from '@/chat/state'
import { generateECDHKeyPair } from '@/keys/crypto/did-crypto'
import { KeyStore } from '@/keys/sealed/key-store'
import { buildTypingIndicatorEnvelope } from '@/protocol/events/builders'
import { uint8ArrayToBase64, utf8 } from '@/protocol/encoding'
import type { EncryptionMode, TransportEnvelope } from '@/protocol/types'
import { WebSocketAdapter } from '@/relay/adapter'
import { PoolRouter } from '@/relay/router'
import { db } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import type { RawEventRow } from '@/storage/schema'
import { keysOf } from '@test/support/client-keys'
import { makeIdentity } from '@test/support/identity'
import { bench } from '../bench'

const MESSAGES = 200
const MEMBERS = 500
const { subtle } = crypto

/** Where envelopes reach the socket. */
class Socket extends WebSocketAdapter {
  override isConnected = () => true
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
await service.outbox.start()

const members = await Promise.all(Array.from({ length: MEMBERS }, () => generateECDHKeyPair()))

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

const type = async (chatId: string) => {
  const event = buildTypingIndicatorEnvelope(avatar.did, 'typing', true)
  for (let at = 0; at < MESSAGES; at++) await service.sendEphemeralEnvelope(event, chatId)
}

const sample = await service.sendMessage('Чай в пять?', group)
const aes = { name: 'AES-GCM', length: 256 }
const ecdsa = { name: 'ECDSA', namedCurve: 'P-256' }
const signer = await subtle.generateKey(ecdsa, false, ['sign', 'verify'])
const sealer = await subtle.generateKey(aes, false, ['encrypt'])
const sealing = { name: 'AES-GCM', iv: new Uint8Array(12) }

/** Both rows of a message, without any code between this page and its database. */
const write = (raw: RawEventRow, row: object) =>
  new Promise<void>((resolve, reject) => {
    const transaction = db.backendDB().transaction(['rawEvents', 'messagesView'], 'readwrite')
    transaction.objectStore('rawEvents').put(raw)
    transaction.objectStore('messagesView').put(row)
    transaction.oncomplete = () => resolve()
    transaction.onerror = () => reject(transaction.error)
  })

const [sampleRaw, sampleRow] = await Promise.all([
  db.rawEvents.get(sample),
  db.messagesView.get(sample),
])

/** What no event can leave without: one signature, two sealings, its rows on disk. */
async function publish(metadata = new Uint8Array(600)): Promise<void> {
  await subtle.sign({ name: 'ECDSA', hash: 'SHA-256' }, signer.privateKey, metadata)
  const parts: string[] = []
  for (const part of [metadata, new Uint8Array(600)])
    parts.push(uint8ArrayToBase64(new Uint8Array(await subtle.encrypt(sealing, sealer, part))))
  const id = crypto.randomUUID()
  await write({ ...sampleRaw!, id, envelope: JSON.stringify(parts) }, { ...sampleRow, id })
}

/** A key for each member, as the metadata that carries them. */
async function wrapForAll(): Promise<Uint8Array<ArrayBuffer>> {
  const { privateKey } = await generateECDHKeyPair()
  const hkdf = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(19), info: new Uint8Array(11) }
  // The maker's public key and the vector stand before each box.
  const head = new Uint8Array(77)
  const wrapped = await Promise.all(
    members.map(async ({ publicKey }) => {
      const agreement = { name: 'ECDH', public: publicKey }
      const shared = await subtle.deriveKey(agreement, privateKey, 'HKDF', false, ['deriveKey'])
      const key = await subtle.deriveKey(hkdf, shared, aes, false, ['encrypt'])
      const box = await subtle.encrypt(sealing, key, new Uint8Array(32))
      return uint8ArrayToBase64(new Uint8Array([...head, ...new Uint8Array(box)]))
    }),
  )
  return utf8(JSON.stringify(wrapped))
}

let removed = 0

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${MESSAGES} messages written in a row`,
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
        // The removal itself leaves first, under the old key.
        await publish()
        await publish(await wrapForAll())
      },
      async ours() {
        await service.removeParticipant(crowd, `did:${removed++}`)
      },
    },
    {
      name: `${MESSAGES} typing signs among ${MEMBERS} people, beside a chat of two`,
      atMost: 1.5,
      bare: () => type(pair),
      ours: () => type(crowd),
    },
  ],
})
