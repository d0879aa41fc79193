/*
 * Sends knocks sealed by one identity to an inbox opened for another, over real signatures and
 * encryption, and checks what is stored, dropped or passed on. A frame is built by `knock`, goes
 * through `accept`, and ends as a returned row or null. The tests share one inbox variable, which
 * gets a fresh database before each test. Calling `openInbox` again swaps the rules of that same
 * inbox, while the rows stored so far stay.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { newIdentity, type TestIdentity } from '@test/support/identity'
import { CARD_PASS_TEXT } from '@/protocol/contact/cards'
import { buildChatKeyAsk, buildDirectRequest } from '@/protocol/contact/knock-messages'
import { buildSealedKnock, type KnockMessage } from '@/protocol/contact/knocks'
import { openWithPrivateKey } from '@/protocol/crypto/boxes'
import { signText } from '@/protocol/crypto/ecdsa'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { opaqueId } from '@/protocol/encoding'
import type { TransportEnvelope } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { KnockInbox, type KnockInboxDeps } from './knock-inbox'

/**
 * Has to come from the same string as `mailboxPublicKey` in `openInbox`. Otherwise the frames
 * carry another chat id, and `accept` returns null before opening them.
 */
const MAILBOX = computeMailboxChatId('mailbox')

let anna: TestIdentity
let boris: TestIdentity
let db: ChatDatabase
let inbox: KnockInbox

beforeAll(async () => {
  ;[anna, boris] = await Promise.all([newIdentity(), newIdentity()])
})

beforeEach(() => {
  // A new random name gives each test an empty database, so that rows of one test cannot count in
  // another.
  db = new ChatDatabase(opaqueId())
  inbox = new KnockInbox(db)
  openInbox()
})

/**
 * `configure` replaces the whole set of rules, so an override from an earlier call is back to its
 * default here unless it is passed again.
 */
const openInbox = (rules: Partial<KnockInboxDeps> = {}) =>
  inbox.configure({
    mailboxPublicKey: 'mailbox',
    hotPublicKey: boris.hot.publicKey,
    decrypt: (sealed) => openWithPrivateKey(sealed, boris.hot.privateKey),
    strangersMayKnock: () => true,
    isKnown: async () => false,
    ...rules,
  })

const request = (note: string) =>
  buildDirectRequest({
    invite: {
      chatId: 'tea',
      chatName: 'Tea',
      metaKey: 'm',
      contentKey: 'c',
      inviteToken: 't',
      encryptionMode: 'enhanced',
    },
    name: 'Ann\u202Ea',
    note,
    replyTo: 'mailbox of anna',
  })

/**
 * `ts` is in microseconds, hence the factor of 1000.
 */
const knock = (content: KnockMessage, ts = Date.now() * 1000): Promise<TransportEnvelope> =>
  buildSealedKnock({
    sender: {
      did: anna.did,
      hotPublicKey: anna.hot.publicKey,
      proof: anna.proof,
      sign: (text) => signText(text, anna.hot.privateKey),
    },
    content,
    ts,
    lobbyChatId: MAILBOX,
    recipientHotPublicKey: boris.hot.publicKey,
  })

it('stores a valid knock once, even if copies arrive together', async () => {
  const frame = await knock(request('Hello'))
  // Both calls can pass the checks before either has written. The transaction in `storeKnock`
  // decides: the second one finds the id, which is made from the signature, and returns null.
  const taken = await Promise.all([inbox.accept(frame), inbox.accept(frame)])
  expect(taken.filter(Boolean)).toHaveLength(1)
  expect(await inbox.accept(frame)).toBeNull()
  expect(await db.knocks.toArray()).toMatchObject([
    { senderDid: anna.did, kind: 'direct.request', status: 'pending', content: { note: 'Hello' } },
  ])
  // A direction mark would turn the names that follow it.
  expect(taken.find(Boolean)).toMatchObject({ senderName: 'Anna' })
})

it('stores a knock at another identity of the user, but refuses nobody in its name', async () => {
  const work = await newIdentity()
  const { publicKey: hotPublicKey, privateKey } = work.hot
  const key = {
    hotPublicKey: boris.hot.publicKey,
    decrypt: (sealed: string) => openWithPrivateKey(sealed, boris.hot.privateKey),
  }
  const rules = {
    hotPublicKey,
    decrypt: (sealed: string) => openWithPrivateKey(sealed, privateKey),
    otherKeys: async () => [key],
  }
  // Boris's key is now only among the other keys. The inbox tries the key of `work` first, and
  // asks for the others once that attempt ends with `not_for_me`.
  openInbox(rules)
  expect(await inbox.accept(await knock(request('Hello')))).toMatchObject({
    recipientHotPublicKey: boris.hot.publicKey,
  })
  const refuseBlocked = vi.fn<() => Promise<void>>()
  openInbox({ ...rules, isPersonBlocked: async () => true, refuseBlocked })
  // The knock is addressed to Boris's key, not to the current `hotPublicKey`, so it is dropped
  // without a refusal.
  expect(await inbox.accept(await knock(request('Again')))).toBeNull()
  expect(refuseBlocked).not.toHaveBeenCalled()
})

// The old frame is dated 601 seconds back. The padding counts in bytes: 2048 letters of two bytes
// each make 4096 in UTF-8, before the rest of the content.
it.each<[string, () => Promise<TransportEnvelope>]>([
  ['an old one', () => knock(request('Hello'), (Date.now() - 601_000) * 1000)],
  ['one for another mailbox', async () => ({ ...(await knock(request(''))), c: 'other' })],
  ['a forged one', async () => ({ ...(await knock(request(''))), e: 'x' })],
  [
    'one with a large message',
    () => knock({ ...request(''), padding: 'я'.repeat(2048) } as KnockMessage),
  ],
  ['one that is no knock', async () => ({ ...(await knock(request(''))), route: 'chat' })],
])('stores nothing of %s', async (_, frame) => {
  expect(await inbox.accept(await frame())).toBeNull()
  expect(await db.knocks.count()).toBe(0)
})

it('never decrypts a large knock', async () => {
  const decrypt = vi.fn(async () => '')
  openInbox({ decrypt })
  const frame = await knock(request(''))
  // One character above the limit is dropped unopened, while exactly 16,384 still reach `decrypt`.
  // Both edges matter, as the check is a strict comparison.
  await inbox.accept({ ...frame, e: 'a'.repeat(16_385) })
  expect(decrypt).not.toHaveBeenCalled()
  await inbox.accept({ ...frame, e: 'a'.repeat(16_384) })
  expect(decrypt).toHaveBeenCalledOnce()
})

it('drops requests of strangers if the user wants none, and refuses blocked people', async () => {
  openInbox({ strangersMayKnock: () => false })
  await inbox.accept(await knock(request('')))
  // A refusal that cannot be sent must not make `accept` reject, so this one throws on purpose.
  const refuseBlocked = vi.fn(async () => {
    throw new Error('no relay')
  })
  openInbox({ isPersonBlocked: async (did) => did === anna.did, refuseBlocked })
  await inbox.accept(await knock(request('')))
  expect(refuseBlocked).toHaveBeenCalledWith(anna.did, 'mailbox of anna', anna.hot.publicKey)
  expect(await db.knocks.count()).toBe(0)

  // Being known is enough here, although strangers may not knock.
  openInbox({ strangersMayKnock: () => false, isKnown: async () => true })
  expect(await inbox.accept(await knock(request('')))).toMatchObject({ status: 'pending' })
})

it('lets in a stranger who was given the link, and nobody with another pass', async () => {
  openInbox({ strangersMayKnock: () => false })
  // A pass must be signed with the recipient's key. The first one has the right text but the
  // sender's signature.
  const passes = [signText(CARD_PASS_TEXT, anna.hot.privateKey), signText('', boris.hot.privateKey)]
  for (const pass of [...(await Promise.all(passes)), '%', { length: 1 }])
    expect(await inbox.accept(await knock({ ...request(''), pass } as KnockMessage))).toBeNull()
  const pass = await signText(CARD_PASS_TEXT, boris.hot.privateKey)
  const passing = await knock({ ...request(''), pass } as KnockMessage)
  // The block is checked before the pass, so a valid pass does not help a blocked person.
  openInbox({ strangersMayKnock: () => false, isPersonBlocked: async () => true })
  expect(await inbox.accept(passing)).toBeNull()
  openInbox({ strangersMayKnock: () => false })
  // The same frame can be taken now, because a dropped knock leaves no row that would make it a
  // duplicate.
  expect(await inbox.accept(passing)).toMatchObject({ status: 'pending' })
})

it('hands key requests to the engine, and keeps them if there is none yet', async () => {
  const onProtocolKnock = vi.fn(async () => true)
  openInbox({ onProtocolKnock })
  const ask = buildChatKeyAsk('tea')
  // Null means handled here: the callback returned true, so no row is needed.
  expect(await inbox.accept(await knock(ask))).toBeNull()
  expect(onProtocolKnock).toHaveBeenCalledWith('chatkey.ask', anna.did, ask)
  openInbox()
  expect(await inbox.accept(await knock(ask))).toMatchObject({ kind: 'chatkey.ask' })
})
