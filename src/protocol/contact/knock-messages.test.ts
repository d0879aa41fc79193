/*
 * Checks the builders, type guards and grant sealing of the knock messages. One table runs each
 * type guard against a valid message and against copies with a single field spoiled, so a
 * rejection can be put down to that field. The grant tests share one keeper identity, created
 * before they run. They seal grants to its hot key, open them again, and tamper with the outer
 * message or the encrypted content to reach each error.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { newIdentity, type TestIdentity } from '@test/support/identity'
import {
  buildBuddyGrant,
  buildBuddyRequest,
  buildChatKeyAsk,
  buildChatKeyGive,
  buildDirectRefused,
  buildDirectRequest,
  type DirectInvite,
  isBuddyGrant,
  isBuddyGrantMessage,
  isBuddyRequestKnock,
  isChatKeyAskKnock,
  isChatKeyGiveKnock,
  isDirectRefusedKnock,
  isDirectRequestKnock,
  openBuddyGrant,
  sealBuddyGrant,
} from './knock-messages'
import { sealToPublicKey } from '../crypto/boxes'

const access = {
  chatId: 'dev:tea:1',
  chatName: 'Чай',
  metaKey: 'm',
  contentKey: 'c',
  inviteToken: 't',
}
const vaultPool = { poolId: 'vlt:1', privateKey: 'p' }
const card = { did: 'd', coldPublicKey: 'c', hotPublicKey: 'h', proof: 'p', mailboxPublicKey: 'm' }
const invite: DirectInvite = { ...access, encryptionMode: 'enhanced' }
const grant = buildBuddyGrant({ syncChat: access, vaultPool })
const request = buildDirectRequest({ invite })
const ask = buildChatKeyAsk('dev:tea:1')

// Each row holds a label, the guard, a valid message, and the flaws to spread over it one at a
// time. The key ask flaws sit just past the limits: 21 `have` entries against 20, 9 `blind`
// entries against 8, 65 characters against 64, and 257 against 256 for `mb`.
it.each<[string, (message: unknown) => boolean, object, object[]]>([
  ['a keeper request', isBuddyRequestKnock, buildBuddyRequest({ card }), [{ card: {} }]],
  ['a grant', isBuddyGrant, grant, [{ syncChat: null }, { vaultPool: { poolId: 'x' } }]],
  [
    'a direct request',
    isDirectRequestKnock,
    request,
    [{ invite: { ...invite, encryptionMode: 'none' } }, { note: 5 }, { invite: access }],
  ],
  ['a refusal', isDirectRefusedKnock, buildDirectRefused('blocked'), [{ reason: '' }]],
  [
    'a key ask',
    isChatKeyAskKnock,
    ask,
    [
      { chatId: '' },
      { have: Array.from({ length: 21 }, () => 'x') },
      { have: ['x'.repeat(65)] },
      { have: { length: 1 } },
      { blind: [''] },
      { blind: Array.from({ length: 9 }, () => 'x') },
      { mb: '' },
      { mb: 'x'.repeat(257) },
    ],
  ],
  ['a key answer', isChatKeyGiveKnock, buildChatKeyGive('c', 'm', 'c'), [{ meta: undefined }]],
])(
  'the type guard for %s accepts a valid message and rejects malformed ones',
  (_, fits, message, flaws) => {
    // The JSON round trip gives the guard what a recipient would parse.
    expect(fits(JSON.parse(JSON.stringify(message)))).toBe(true)
    // A wrong kind and a wrong version must fail for every guard, so they are added here, not in
    // the table.
    for (const flaw of [{ kind: 'constructor' }, { v: 99 }, ...flaws])
      expect(fits({ ...message, ...flaw })).toBe(false)
    for (const hostile of [null, 5, 'toString', [], {}]) expect(fits(hostile)).toBe(false)
  },
)

it('builders truncate long fields and omit empty ones', () => {
  // An empty name leaves no `name` key at all, and the note is cut from 300 characters to 280.
  const long = buildDirectRequest({ invite, name: '', note: 'я'.repeat(300), replyTo: 'key' })
  expect(long).toEqual({ ...request, note: 'я'.repeat(280), replyTo: 'key' })

  const ids = Array.from({ length: 25 }, (_, index) => String(index))
  expect(ask).toEqual({ kind: 'chatkey.ask', v: 1, chatId: 'dev:tea:1' })
  // The lists keep their last entries: of the ids 0 to 24, `have` keeps the last 20 (from 5) and
  // `blind` the last 8 (from 17).
  const full = buildChatKeyAsk('dev:tea:1', ids, ids, 'mailbox')
  expect(full).toEqual({ ...ask, mb: 'mailbox', have: ids.slice(5), blind: ids.slice(17) })
  // An empty string is allowed in `have`, whereas the table above shows it rejected in `blind`.
  expect(isChatKeyAskKnock({ ...full, have: [''] })).toBe(true)
})

describe('a sealed keeper grant', () => {
  let keeper: TestIdentity
  beforeAll(async () => {
    keeper = await newIdentity()
  })

  const open = (message: unknown) =>
    openBuddyGrant(JSON.stringify(message), {
      selfDid: keeper.did,
      hotPrivateKey: keeper.hot.privateKey,
    })
  // Changing `keeperDid` changes both addresses but not the encryption key, so this keeper can
  // still decrypt a grant made out to someone else.
  const seal = (keeperDid = keeper.did) =>
    sealBuddyGrant(grant, { keeperDid, keeperHotPublicKey: keeper.hot.publicKey })

  it('can be decrypted by the keeper it is addressed to', async () => {
    const sealed = await seal()
    expect(sealed).toMatchObject({ kind: 'buddy.grant', v: 2, to: keeper.did })
    expect(await open(sealed)).toEqual(grant)
  })

  it('is rejected with a specific error for each defect', async () => {
    const sealed = await seal()
    // Swaps only the ciphertext and keeps the valid outer fields, so that opening gets as far as
    // the checks on the decrypted content.
    const around = async (inner: unknown) => ({
      ...sealed,
      sealed: await sealToPublicKey(JSON.stringify(inner), keeper.hot.publicKey),
    })
    // The invite token is left out on purpose: a grant without one must still open.
    const { inviteToken: _, ...keys } = access
    const whole = { to: keeper.did, syncChat: keys, vaultPool }
    expect(await open(await around(whole))).toEqual({ syncChat: keys, vaultPool })

    // The cases follow the order of the checks in `openBuddyGrant`, and each message passes all
    // checks before the one it is meant to fail.
    const cases: [unknown, string][] = [
      [null, 'грант: не грант'],
      [grant, 'грант: версия 1 не адресная'],
      [await seal('did:kiv:avatar-other'), 'грант: адресован не мне'],
      [{ ...sealed, sealed: '' }, 'грант: нет печати'],
      [
        { ...(await seal('did:kiv:avatar-other')), to: keeper.did },
        'грант: адресат внутри печати не тот, что снаружи',
      ],
      [await around({ ...whole, syncChat: { ...keys, metaKey: '' } }), 'грант: нет metaKey'],
      [await around({ ...whole, vaultPool: {} }), 'грант: нет доступа к vault-пулу'],
    ]
    for (const [message, error] of cases) await expect(open(message)).rejects.toThrow(error)
  })

  // Only the kind counts, so the first text passes without a `sealed` field. A leading space fails
  // because the text must begin with the brace.
  it.each([
    ['{"kind":"buddy.grant","v":2}', true],
    ['{"kind":"buddy.request"}', false],
    ['{ not JSON', false],
    [' {"kind":"buddy.grant"}', false],
    ['', false],
  ])('isBuddyGrantMessage(%j) is %s', (text, expected) => {
    expect(isBuddyGrantMessage(text)).toBe(expected)
  })
})
