/*
 * Times the encryption of ten messages for a chat of 500 readers, against the same number of key
 * agreements in bare Web Crypto. The set-up gives the sender her chat keys, generates a key pair
 * for each reader and registers the public halves as introductions. The measured run then builds
 * and encrypts whole envelopes, while the bare run only wraps a message key for each reader.
 */
import { generateECDHKeyPair } from '@/keys/crypto/did-crypto'
import { buildMessageEnvelope } from '@/protocol/events/builders'
import { opaqueId } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import { Person } from '@test/support/person'
import { bench } from '../bench'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const READERS = 500
/** Encrypting one message is too fast to time reliably, so several are encrypted. */
const MESSAGES = 10

const { subtle } = crypto
const anna = await Person.named('anna')
await anna.chatKeys.generateDualKeys(CHAT)
const hotKeyPublic = await anna.hotPublicKey()
const keys = await Promise.all(Array.from({ length: READERS }, () => generateECDHKeyPair()))
/**
 * Padding gives all readers distinct ids of equal length: index 7 becomes 43 zeros and a 7.
 */
const seats = keys.map(({ publicKeyData }, index) => ({
  avatarDid: `did:kiv:avatar-${String(index).padStart(44, '0')}`,
  hotPublicKey: publicKeyData,
}))
// This first registration stays outside the timing. The measured loop passes the same seats again
// for each message.
await anna.encryption.registerKeysFromIntroductions(seats, CHAT)

const AES = { name: 'AES-GCM', length: 256 }
const HKDF = { name: 'HKDF', hash: 'SHA-256', salt: new Uint8Array(19), info: new Uint8Array(11) }

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `sealing ${MESSAGES} messages for 500 people each`,
      atMost: 1.4,
      async bare() {
        for (let sent = 0; sent < MESSAGES; sent++) {
          // One pair serves all readers of a message, so a run makes 10 of these pairs but 5,000
          // agreements.
          const { privateKey } = await generateECDHKeyPair()
          const messageKey = new Uint8Array(32)
          await Promise.all(
            keys.map(async ({ publicKey }) => {
              const agreement = { name: 'ECDH', public: publicKey }
              const bits = await subtle.deriveBits(agreement, privateKey, 256)
              const material = await subtle.importKey('raw', bits, 'HKDF', false, ['deriveKey'])
              const key = await subtle.deriveKey(HKDF, material, AES, false, ['encrypt'])
              await subtle.encrypt({ name: 'AES-GCM', iv: new Uint8Array(12) }, key, messageKey)
            }),
          )
        }
      },
      async ours() {
        for (let sent = 0; sent < MESSAGES; sent++) {
          // The id is needed twice, inside the binding and as the last argument of
          // `encryptEnvelope`, so both are taken from this object.
          const binding = { id: opaqueId(), ts: nowMicroseconds() }
          const recipients = await anna.encryption.registerKeysFromIntroductions(seats, CHAT)
          const options = { avatarId: anna.avatar.id, recipients, hotKeyPublic, binding }
          const event = buildMessageEnvelope(anna.did, 'Чай в пять?')
          await anna.encryption.encryptEnvelope(event, CHAT, 'enhanced', options, binding.id)
        }
      },
    },
  ],
})
