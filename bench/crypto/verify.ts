/*
 * Times the verification of 10,000 signed events against bare ECDSA checks of the same signatures.
 * The events are bound, signed and parsed before the timing, and both runs read them from one
 * array. The bare run takes the ready key, signature and text of each entry, the other takes its
 * event and transport. Both go through `checkAll`, so they work in equal batches.
 */
import { ECDSA_SHA256, getCachedVerifyKey } from '@/protocol/crypto/ecdsa'
import { base64ToUint8Array, opaqueId, utf8 } from '@/protocol/encoding'
import { bindEnvelope, hashPayloadJson } from '@/protocol/events/envelope'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { nowMicroseconds } from '@/protocol/time'
import type { IntroductionView, TransportEnvelope } from '@/protocol/types'
import { SignatureVerifier } from '@/protocol/trust/verifier'
import { newIdentity } from '@test/support/identity'
import { bench } from '../bench'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const EVENTS = 10_000
const AT_ONCE = 100

const people = await Promise.all(Array.from({ length: 20 }, newIdentity))
const seats: IntroductionView[] = people.map(({ did, hot }) => ({
  avatarDid: did,
  avatarId: did,
  hotPublicKey: hot.publicKey,
  isActive: true,
  roles: ['member'],
}))

const received = await Promise.all(
  Array.from({ length: EVENTS }, async (_, index) => {
    // The senders take turns: events 0 and 20 come from the same person, and each of the 20 signs
    // 500 events.
    const { did, hot } = people[index % people.length]!
    const transport: TransportEnvelope = {
      v: 3,
      id: opaqueId(),
      c: CHAT,
      ts: nowMicroseconds(),
      e: 'sealed',
    }
    // The id and time come from the transport record above, so the signed event agrees with the
    // record it travels in.
    const event = bindEnvelope(
      { T: 'M', S: did, t: opaqueId(), ph: hashPayloadJson({ m: index }), o: -1250 },
      { chatId: CHAT, id: transport.id, ts: transport.ts },
    )
    const signed = await envelopeSigner.sign(event, hot.privateKey)
    return {
      // Round-trip through JSON, like an event that was just decrypted.
      event: JSON.parse(JSON.stringify(signed)) as typeof signed,
      transport,
      key: await getCachedVerifyKey(hot.publicKey),
      signature: base64ToUint8Array(String(signed.sig)),
      text: utf8(envelopeSigner.getCanonicalForm(signed)),
    }
  }),
)

/**
 * Starts a batch only when the one before has finished, so 10,000 events take 100 rounds of 100.
 */
async function checkAll(holds: (each: (typeof received)[number]) => Promise<boolean>) {
  for (let start = 0; start < EVENTS; start += AT_ONCE) {
    const verdicts = await Promise.all(received.slice(start, start + AT_ONCE).map(holds))
    // Without this, a run whose checks fail early could pass for a fast one.
    if (verdicts.includes(false)) throw new Error('A good signature was refused')
  }
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'verifying 10,000 events of 20 senders, 100 at a time',
      atMost: 1.5,
      bare: () =>
        checkAll(({ key, signature, text }) =>
          crypto.subtle.verify(ECDSA_SHA256, key, signature, text),
        ),
      async ours() {
        const verifier = new SignatureVerifier({
          getIntroductions: async () => seats,
          findByDid: async (_, did) => seats.find(({ avatarDid }) => avatarDid === did),
        })
        await checkAll(async ({ event, transport }) => {
          const options = { skipEphemeral: true, wasEncrypted: true }
          // A verdict of any other level counts as a refusal and ends the benchmark.
          return (await verifier.verify(event, transport, options)).level === 'verified'
        })
      },
    },
  ],
})
