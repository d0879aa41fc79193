/*
 * Tests knocks from signing to opening, and then against a local relay. Anna sends, Boris
 * receives, and Eve stands for an outsider or supplies foreign keys. The first group alters the
 * outer frame or the opener's settings, while the second forges the signed content and seals it
 * properly, so that the checks after decryption are reached. The last group sends frames over a
 * WebSocket to a relay that asks for proof of work.
 */
import { afterEach, beforeAll, describe, expect, it } from 'vitest'
import { startRelay, type Relay } from '@dev/relay/relay'
import { RawClient } from '@dev/relay/raw-client'
import { newIdentity, type TestIdentity } from '@test/support/identity'
import { openWithPrivateKey, sealToPublicKey } from '../crypto/boxes'
import { signText } from '../crypto/ecdsa'
import { canonicalJson } from '../encoding'
import {
  buildSealedKnock,
  type KnockEnvelope,
  type KnockFrame,
  type KnockMessage,
  type KnockOpener,
  type KnockSender,
  openSealedKnock,
  signKnockEnvelope,
} from './knocks'
import { POW_KNOCK_CONTEXT } from '../labels'
import { knockPowPayload, solveProofOfWork } from '../crypto/pow'
import { computeMailboxChatId } from '../crypto/vault-keys'

/**
 * Knock timestamps are in microseconds, so one second is 1,000,000. Passing this fixed time to the
 * opener keeps the age checks independent of the real clock.
 */
const NOW = 1_800_000_000_000_000
const SECOND = 1_000_000
const MAILBOX = computeMailboxChatId('boris-mailbox')
const MESSAGE = { kind: 'tea.invite', v: 1, text: 'Чай? 🍵' }

let anna: TestIdentity
let boris: TestIdentity
let eve: TestIdentity

beforeAll(async () => {
  ;[anna, boris, eve] = await Promise.all([newIdentity(), newIdentity(), newIdentity()])
})

const senderOf = ({ did, hot, proof }: TestIdentity): KnockSender => ({
  did,
  hotPublicKey: hot.publicKey,
  proof,
  sign: (text) => signText(text, hot.privateKey),
})

/**
 * `more` is spread last, so a test can override any of the defaults.
 */
const openerOf = ({ hot }: TestIdentity, more: Partial<KnockOpener> = {}): KnockOpener => ({
  decrypt: (blob) => openWithPrivateKey(blob, hot.privateKey),
  mailboxChatId: MAILBOX,
  hotPublicKey: hot.publicKey,
  nowMicros: NOW,
  ...more,
})

const knock = (ts = NOW, lobbyChatId = MAILBOX): Promise<KnockFrame> =>
  buildSealedKnock({
    sender: senderOf(anna),
    content: MESSAGE,
    ts,
    lobbyChatId,
    recipientHotPublicKey: boris.hot.publicKey,
  })

describe('a knock', () => {
  it('is decrypted and verified by its recipient', async () => {
    const frame = await knock()
    expect(frame).toMatchObject({ v: 3, c: MAILBOX, ts: NOW, route: 'knock' })
    expect(frame.id).toMatch(/^knock-\d+-[0-9a-z]{9}$/)
    // Without a `solvePow` callback the key is absent, not set to undefined.
    expect(frame).not.toHaveProperty('pow')
    const opened = await openSealedKnock(frame, openerOf(boris))
    expect(opened).toMatchObject({ ok: true, knock: { S: anna.did, c: MAILBOX, m: MESSAGE } })
  })

  it('cannot be signed without a message kind and version', async () => {
    for (const message of [{ v: 1 }, { kind: '', v: 1 }, { kind: 'tea', v: '1' }])
      await expect(
        signKnockEnvelope(senderOf(anna), message as KnockMessage, NOW, MAILBOX, 'key'),
      ).rejects.toThrow('Knock content must carry kind and v')
  })

  // The age cases surround the limit of 600 seconds. Exactly 600 seconds ahead is accepted and 601
  // is stale, even with a `maxAgeMicros` of 9000 seconds, since that setting extends only the
  // past. A knock 601 seconds old passes once the setting is 602 seconds, and a negative value
  // falls back to the default. For the mailbox, the frame must agree with the signed content, and
  // both with the opener.
  it.each<[string, () => Promise<KnockFrame>, Partial<KnockOpener>]>([
    ['malformed', async () => ({ ...(await knock()), route: 'chat' as 'knock' }), {}],
    ['malformed', async () => ({ ...(await knock()), e: '' }), {}],
    ['not_for_me', async () => ({ ...(await knock()), e: 'constructor' }), {}],
    ['ts_mismatch', async () => ({ ...(await knock()), ts: NOW + 1 }), {}],
    ['wrong_mailbox', async () => ({ ...(await knock()), c: 'other' }), {}],
    ['wrong_mailbox', () => knock(NOW, computeMailboxChatId('other')), {}],
    ['wrong_mailbox', knock, { hotPublicKey: 'a later key' }],
    ['stale', () => knock(NOW + 601 * SECOND), { maxAgeMicros: 9000 * SECOND }],
    ['stale', () => knock(NOW - 601 * SECOND), {}],
    ['stale', () => knock(NOW - 601 * SECOND), { maxAgeMicros: -5 }],
    ['', () => knock(NOW - 601 * SECOND), { maxAgeMicros: 602 * SECOND }],
    ['', () => knock(NOW + 600 * SECOND), {}],
  ])('case %# is rejected with reason "%s" (accepted if empty)', async (reason, frame, opener) => {
    const opened = await openSealedKnock(await frame(), openerOf(boris, opener))
    expect(opened).toMatchObject(reason ? { ok: false, reason } : { ok: true })
  })

  it('cannot be decrypted by anyone but its recipient', async () => {
    const opened = await openSealedKnock(await knock(), openerOf(eve))
    expect(opened).toEqual({ ok: false, reason: 'not_for_me' })
  })
})

describe('a forged knock', () => {
  /**
   * Builds a modified knock and signs it again, so that only the changed field can cause the
   * rejection.
   */
  const forged = async (change: (knock: KnockEnvelope) => object, signer = anna) => {
    // Must be the same key as in `openerOf(boris)`, or the addressing check would reject the knock
    // before the sender is checked.
    const to = boris.hot.publicKey
    // The old signature is taken out because it must not be part of the text that is signed again.
    const { sig: _, ...signed } = await signKnockEnvelope(senderOf(anna), MESSAGE, NOW, MAILBOX, to)
    const record = { ...signed, ...change(signed as KnockEnvelope) }
    // Signs the same canonical form that `openSealedKnock` rebuilds. With no change and Anna as
    // signer, the result would be a valid knock.
    const sig = await signText(canonicalJson(record), signer.hot.privateKey)
    return JSON.stringify({ ...record, sig })
  }

  // The `bad_proof` case puts in Eve's hot key and signs with it, so the signature fits but Anna's
  // cold key never vouched for that key. The last two cases edit the text after signing: one
  // changes the message and the other adds an unknown field, which must fail too because the
  // signature covers all fields except `sig`.
  it.each<[string, () => string | Promise<string>]>([
    ['malformed', () => 'no JSON'],
    ['malformed', () => 'null'],
    ['malformed', () => '[]'],
    ['malformed', () => '['.repeat(100_000)],
    ['malformed', () => forged(() => ({ T: 'M' }))],
    ['malformed', () => forged(() => ({ ts: String(NOW) }))],
    ['malformed', () => forged(() => ({ m: null }))],
    ['malformed', () => forged(() => ({ cps: '' }))],
    ['did_mismatch', () => forged(() => ({ S: eve.did }))],
    ['did_mismatch', () => forged(() => ({ cpk: eve.cold.publicKey }))],
    ['bad_proof', () => forged(() => ({ pk: eve.hot.publicKey }), eve)],
    ['bad_signature', () => forged(() => ({}), eve)],
    ['bad_signature', async () => (await forged(() => ({}))).replace('Чай?', 'Кофе?')],
    ['bad_signature', async () => (await forged(() => ({}))).replace('"m":', '"more":1,"m":')],
  ])('case %# is rejected with reason %s', async (reason, text) => {
    const e = await sealToPublicKey(await text(), boris.hot.publicKey)
    // `c` and `ts` repeat the values signed in `forged`, so the frame itself gives no cause for
    // rejection.
    const frame = { v: 3, id: '1', c: MAILBOX, ts: NOW, route: 'knock', e } as const
    expect(await openSealedKnock(frame, openerOf(boris))).toEqual({ ok: false, reason })
  })
})

describe('knocking at a relay that requires proof of work', () => {
  let relay: Relay
  afterEach(() => relay.stop())

  it('accepts a knock with proof of work and rejects one without', async () => {
    relay = await startRelay()
    relay.set({ difficulty: 8 })
    const visitor = await new RawClient(new WebSocket(relay.url)).opened()
    visitor.send('knock_probe', { chatId: MAILBOX })
    // The proof must be computed for the epoch and difficulty that the relay announces in reply to
    // the probe.
    const { epoch, difficulty = 0 } = await visitor.payload('knock_terms')

    // No `ts` is given, so these knocks carry the current time instead of `NOW`.
    const order = {
      sender: senderOf(anna),
      content: MESSAGE,
      lobbyChatId: MAILBOX,
      recipientHotPublicKey: boris.hot.publicKey,
    }
    // A solver that returns null yields a frame without `pow`.
    const unpaid = await buildSealedKnock({ ...order, solvePow: async () => null })
    visitor.sendText(JSON.stringify(unpaid))
    expect(await visitor.payload('error')).toMatchObject({ code: 'knock_underpaid', id: unpaid.id })

    // The proof is tied to the mailbox, the epoch and the hash of the ciphertext. It can therefore
    // be computed only after sealing, which is why the builder takes a callback and not a finished
    // proof.
    const solvePow = async (frameHash: string) => {
      const payload = knockPowPayload(MAILBOX, epoch, frameHash)
      return { epoch, nonce: await solveProofOfWork(POW_KNOCK_CONTEXT, payload, difficulty) }
    }
    const paid = await buildSealedKnock({ ...order, solvePow })
    visitor.sendText(JSON.stringify(paid))
    expect(await visitor.payload('ack')).toMatchObject({ eventId: paid.id, chatId: MAILBOX })
    visitor.close()
  })
})
