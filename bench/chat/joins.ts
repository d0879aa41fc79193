/*
 * Compares the chat processor's handling of 500 joins with the bare cryptography and storage they
 * need. Setup has Anna found a chat and issue one invite token, which every newcomer then uses to
 * join. Both sides begin with `emptyChat` and go through the same newcomers one after another, so
 * neither gains from running in parallel.
 */
import { didOwnershipPayload, resetDidOwnershipMemo } from '@/protocol/crypto/did'
import { ECDSA_SHA256, getCachedVerifyKey } from '@/protocol/crypto/ecdsa'
import { base64ToUint8Array, decodeUtf8, utf8 } from '@/protocol/encoding'
import type { SeatRow } from '@/storage/schema'
import { Author, ChatDevice, decodeMessage } from '@test/support/chat/chat'
import { bench } from '../bench'

const JOINS = 500

const device = new ChatDevice()
const anna = await Author.named('Anna')
const { chatId, genesis } = await anna.found()
await device.open(chatId)
// Anna's own join has to be processed before her seat can be read on the next line.
await device.takeAll([genesis, await anna.join(chatId, 1)])
const annasSeat = (await device.seat(chatId, anna))!

const inviteToken = await anna.token(chatId)
const newcomers = await Promise.all(
  Array.from({ length: JOINS }, async (_, index) => {
    const person = await Author.named(`Person ${index}`)
    // Anna's join used 1, so the newcomers take 2 to 501 and no two joins share a number.
    const join = await person.join(chatId, 2 + index, { inviteToken })
    await device.log(join)
    return { ...person.identity, message: decodeMessage(join) }
  }),
)

const annasKey = await getCachedVerifyKey(anna.hot.publicKey)
/**
 * The signature covers the other fields of the token. Rest syntax keeps their order, so turning
 * them back into JSON preserves the order in which they arrived.
 */
const { sig, ...claim } = JSON.parse(decodeUtf8(base64ToUint8Array(inviteToken))) as { sig: string }
const token = { signature: base64ToUint8Array(sig), text: utf8(JSON.stringify(claim)) }

/**
 * Leaves Anna's seat as the only one and forgets earlier ownership checks, so that a repeated run
 * does the full work. The clock is read last, which leaves the clearing out.
 */
async function emptyChat() {
  await device.db.chatIntroductions.clear()
  await device.db.chatIntroductions.add(annasSeat)
  resetDidOwnershipMemo()
  return performance.now()
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: '500 joins with proof and token into one chat',
      atMost: 3,
      async bare() {
        const start = await emptyChat()
        const { subtle } = crypto
        for (const { did, hot, cold, proof } of newcomers) {
          const curve = { name: 'ECDSA', namedCurve: 'P-256' }
          const bytes = base64ToUint8Array(cold.publicKey)
          // Each newcomer has a different cold key, so it is imported inside the loop; Anna's key
          // for the token is shared and imported once.
          const key = await subtle.importKey('spki', bytes, curve, false, ['verify'])
          const ownership = utf8(didOwnershipPayload(did, hot.publicKey))
          await subtle.verify(ECDSA_SHA256, key, base64ToUint8Array(proof.signature), ownership)
          await subtle.verify(ECDSA_SHA256, annasKey, token.signature, token.text)
          // The id must differ for each person, since `add` rejects a key that already exists.
          const seat: SeatRow = { ...annasSeat, id: did, avatarDid: did, avatarId: did }
          await device.db.chatIntroductions.add(seat)
        }
        return performance.now() - start
      },
      async ours() {
        const start = await emptyChat()
        for (const { message } of newcomers) {
          const { accepted, reason } = await device.processor.processMessage(message)
          if (!accepted) throw new Error(`A good join was refused: ${reason}`)
        }
        return performance.now() - start
      },
    },
  ],
})
