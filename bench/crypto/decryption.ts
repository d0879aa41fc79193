/*
 * Times two ways of opening messages in bulk: envelopes sealed under the keys of a chat, and
 * messages whose key is wrapped for their reader. Setup seals real envelopes with Anna's own
 * encryption, then prepares a second set of inputs for the baselines, already decoded or boxed by
 * hand. The baselines do just the WebCrypto work and one hash, so the ratio shows what the app's
 * code adds. The app's side also checks its results, because an envelope that fails early would
 * look fast.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import type { ContentOpenRequest } from '@/keys/identity/key-access'
import { generateECDHKeyPair } from '@/keys/crypto/did-crypto'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { base64ToUint8Array, type Bytes, opaqueId, utf8 } from '@/protocol/encoding'
import { readWrappedKeys } from '@/protocol/events/envelope'
import { nowMicroseconds } from '@/protocol/time'
import type { EncryptionMode, TransportEnvelope } from '@/protocol/types'
import { Person } from '@test/support/person'
import { bench } from '../bench'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const ENVELOPES = 10_000
const WRAPPED = 1000
const AT_ONCE = 100

const { subtle } = crypto
const anna = await Person.named('anna')
const { metaKey, contentKey } = await anna.chatKeys.generateDualKeys(CHAT)
const hotKeyPublic = await anna.hotPublicKey()
await anna.seat(CHAT, anna, { hotPublicKey: hotKeyPublic })

async function sealed(mode: EncryptionMode): Promise<TransportEnvelope> {
  // The same id and time go into the encryption and onto the finished envelope, so both must come
  // from this one object. The id also makes each text different.
  const binding = { id: opaqueId(), ts: nowMicroseconds() }
  const event = buildMessageEnvelope(anna.did, `Чай в пять? ${binding.id} `.repeat(4))
  const options = { avatarId: anna.avatar.id, recipients: [anna.did], hotKeyPublic, binding }
  const { encryptedPayload: e, contentPayload: p = '' } = await anna.encryption.encryptEnvelope(
    event,
    CHAT,
    mode,
    options,
    binding.id,
  )
  return { v: 3, c: CHAT, ...binding, e, p }
}

const shared: TransportEnvelope[] = []
while (shared.length < ENVELOPES) shared.push(await sealed('basic'))
/**
 * Base64 is decoded here, ahead of time, so that the baseline pays for decrypting alone.
 */
const readyParts = shared.map(({ e, p = '' }) => [e, p].map(base64ToUint8Array) as [Bytes, Bytes])

/**
 * A box is a 12-byte IV followed by the ciphertext and its 16-byte tag: one of 100 bytes holds 72
 * bytes of text. The promise rejects if the key or the bytes do not match.
 */
const decrypted = (key: CryptoKey, box: Bytes) =>
  subtle.decrypt({ name: 'AES-GCM', iv: box.subarray(0, 12) }, key, box.subarray(12))

const wrapped: ContentOpenRequest[] = []
while (wrapped.length < WRAPPED) {
  const transport = await sealed('enhanced')
  // The wrapped keys lie inside the encrypted metadata, which therefore has to be opened first.
  // Anna is the sole recipient, so the first entry is hers.
  const metadata = await anna.encryption.decryptMetadataAnyEpoch(transport, CHAT)
  const [entry] = readWrappedKeys(metadata)
  wrapped.push({ messageId: transport.id, entry: entry!, contentPayload: transport.p! })
}

const AES = { name: 'AES-GCM', length: 256 }
const HKDF = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(19), info: new Uint8Array(11) }
const reader = await generateECDHKeyPair()

/**
 * Derives the key that the sender and the reader share. Both uses start from the same inputs, so
 * `encrypt` and `decrypt` give the same key with different permissions, and what `boxed` sealed
 * during setup can be opened in the measure.
 */
async function wrappingKey(sender: CryptoKey, usage: KeyUsage): Promise<CryptoKey> {
  const bits = await subtle.deriveBits({ name: 'ECDH', public: sender }, reader.privateKey, 256)
  const material = await subtle.importKey('raw', bits, 'HKDF', false, ['deriveKey'])
  return subtle.deriveKey(HKDF, material, AES, false, [usage])
}

async function boxed(key: CryptoKey, bytes: Bytes): Promise<Bytes> {
  const iv = new Uint8Array(12)
  const ciphertext = await subtle.encrypt({ name: 'AES-GCM', iv }, key, bytes)
  // Puts the IV in front, in the layout that `decrypted` expects. A 32-byte key becomes 12 + 32 +
  // 16 = 60 bytes.
  return new Uint8Array([...iv, ...new Uint8Array(ciphertext)])
}

const readyToUnwrap = await Promise.all(
  wrapped.map(async ({ contentPayload }) => {
    // Each message has its own sender key, so the baseline must derive a wrapping key 1,000 times
    // and cannot reuse one.
    const sender = (await generateECDHKeyPair()).publicKey
    return {
      sender,
      messageKey: await boxed(await wrappingKey(sender, 'encrypt'), new Uint8Array(32)),
      content: await boxed(contentKey.key, utf8(contentPayload.slice(0, 200))),
    }
  }),
)

async function hundredAtATime<Item>(items: Item[], work: (group: Item[]) => Promise<unknown>) {
  // A group starts after the one before it has finished, which bounds the work in flight. A
  // shorter rest is handled too: 250 items run as 100, 100 and 50.
  for (let start = 0; start < items.length; start += AT_ONCE)
    await work(items.slice(start, start + AT_ONCE))
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'decryptBatch of 10,000 envelopes of a group, 100 at a time',
      atMost: 2,
      bare: () =>
        hundredAtATime(readyParts, (group) =>
          Promise.all(
            group.map(async ([metadata, content]) => {
              await decrypted(metaKey.key, metadata)
              sha256(new Uint8Array(await decrypted(contentKey.key, content)))
            }),
          ),
        ),
      ours: () =>
        hundredAtATime(shared, async (group) => {
          const opened = await anna.encryption.decryptBatch(group, CHAT, anna.reader)
          // An envelope without content stops the run, so that failures cannot pass for speed.
          if (opened.some(({ content }) => !content)) throw new Error('An envelope stayed closed')
        }),
    },
    {
      name: 'openContent of 1,000 wrapped messages',
      atMost: 2,
      async bare() {
        // All messages start at once, because the app's side also gets them in a single call.
        await Promise.all(
          readyToUnwrap.map(async ({ sender, messageKey, content }) => {
            await decrypted(await wrappingKey(sender, 'decrypt'), messageKey)
            await decrypted(contentKey.key, content)
          }),
        )
      },
      async ours() {
        const texts = await anna.hot.openContent(anna.avatar.id, anna.did, wrapped)
        if (texts.includes(null)) throw new Error('A message stayed closed')
      },
    },
  ],
})
