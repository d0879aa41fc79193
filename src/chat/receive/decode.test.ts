/*
 * Checks which incoming envelopes decoding passes on, drops or sets aside, and when an envelope
 * counts as a duplicate. Decryption is a mock whose answer a test sets in advance, so the sealed
 * text itself is never opened. Four neighbouring modules keep their real exports except for the
 * functions that read or fill one shared object, through which a test steers them and sees what
 * was asked of them. The setup before each test renews that object, the decryption answer and the
 * context, and a test then changes just what it needs.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Author, rawEventOf } from '@test/support/chat/chat'
import { sleep } from '@/base/sleep'
import { opaqueId } from '@/protocol/encoding'
import type { FrameClass, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { testContext } from '@test/support/chat/test-context'
import { fakeKnocks, fakeSync, type TestPorts, testPorts } from '@test/support/fakes/chat-ports'
import type { ChatContext } from '../chat-context'
import { chatPorts } from '../ports'
import { decodeTransport, checkDuplicate } from './decode'
import { QUARANTINE_PER_SENDER_LIMIT } from './quarantine'
import { resyncDropped } from './resync-dropped'

/**
 * Vitest moves the `vi.mock` calls above the imports, so the object that their factories use has
 * to be hoisted too. The replaced functions read its fields on each call, which lets a test change
 * them midway.
 */
const neighbours = vi.hoisted(() => ({
  mode: undefined as string | undefined,
  isTaken: true,
  held: [] as string[],
  asked: [] as string[],
}))
vi.mock('../send/encryption-mode', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  getChatEncryptionMode: async () => neighbours.mode,
}))
vi.mock('../membership/channels', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  acceptByChatForm: async () => neighbours.isTaken,
  acceptOpenChannelEnvelope: async () => neighbours.isTaken,
}))
vi.mock('../rotation/epochs', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  holdUntilEpochKey: async (_: unknown, { id }: TransportEnvelope) => neighbours.held.push(id),
}))
vi.mock('../rotation/key-requests', async (importOriginal) => ({
  ...(await importOriginal<object>()),
  askForChatKey: (_: unknown, chatId: string) => neighbours.asked.push(chatId),
}))

const CHAT = 'dev:tea:1'
const decryptBatch = vi.fn()
let context: ChatContext
beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  // Fills the same object again, because the mocks hold on to it. The two arrays are new ones, so
  // read them through `neighbours` after decoding.
  Object.assign(neighbours, { mode: 'basic', isTaken: true, held: [], asked: [] })
  // Resetting also removes the prepared answer, so the default one has to be set after this.
  decryptBatch.mockReset()
  opensAs({ T: 'M', S: 'anna' })
  const db = new ChatDatabase(`decode-${opaqueId()}`)
  context = testContext({ db, ports: chatPorts.create(testPorts(null)) })
  vi.spyOn(context.keys.envelopes, 'decryptBatch').mockImplementation(decryptBatch)
})

/**
 * The answer is a list with one result, as one envelope is decoded at a time. It holds for all
 * further calls until another is set.
 */
const opensAs = (metadata: ProtocolEvent, more = {}) =>
  decryptBatch.mockResolvedValue([{ metadata, content: null, contentBlind: false, ...more }])

const sealed = (more: Partial<TransportEnvelope> = {}): TransportEnvelope => ({
  v: 3,
  id: opaqueId(),
  c: CHAT,
  ts: 1,
  e: 'sealed',
  ...more,
})
const decode = (transport: TransportEnvelope) => decodeTransport(context, transport, 'live')
const fill = (ports: TestPorts) =>
  Object.assign(context, { ports: chatPorts.create(testPorts(null, ports)) })

it('drops unrequested sync responses and debug envelopes, and detects duplicates, without decrypting', async () => {
  const author = await Author.named('Anna')
  const logged = await author.say(CHAT, 1, 'Tea?')
  await context.db.saveRawEvent(rawEventOf(logged))
  const session = { tag: 'own', hasOpenRequest: true, busyReceiving: false }
  // The tag decides here: a response with `rt` 'other' is dropped, while 'own' matches the session
  // and gets decoded at the end.
  context.sync = fakeSync({ sessionOf: () => session })
  for (const unwanted of [sealed({ cl: 'r', rt: 'other' }), sealed({ c: 'a:__debug-b' })])
    expect(await decode(unwanted)).toBeUndefined()
  expect(await checkDuplicate(context, logged)).toBe(true)
  expect(await checkDuplicate(context, sealed())).toBe(false)
  expect(decryptBatch).not.toHaveBeenCalled()
  expect(await decode(sealed({ cl: 'r', rt: 'own' }))).toMatchObject({ needsDecryption: true })
})

it('does not take an event for a duplicate of a copy that sync has logged and then finds to be forged', async () => {
  const author = await Author.named('Anna')
  const genuine = await author.say(CHAT, 1, 'Tea?')
  // Same id as the genuine event but another envelope, so a look-up by id alone would find a
  // duplicate.
  const forged = { ...rawEventOf(genuine), envelope: 'forged' }
  await context.db.logRawEventIfAbsent(forged)
  const endBatch = context.state.historyBatches.enter(CHAT)
  const isDuplicate = checkDuplicate(context, genuine)
  // While the history batch is open, the check stays pending: the sleep wins the race and gives
  // undefined, whereas a finished check would give a boolean.
  expect(await Promise.race([isDuplicate, sleep(50)])).toBeUndefined()
  // Must come before the batch ends, because the waiting check then goes on and needs to know that
  // the logged copy is forged.
  context.db.unverifiedEvents.add(forged)
  endBatch()
  expect(await isDuplicate).toBe(false)
})

it('passes a knock to the mailbox without waiting for it to be handled', async () => {
  // This promise never settles, so the test would time out if decoding awaited the mailbox.
  const take = vi.fn(() => new Promise<void>(() => {}))
  fill({ knocks: fakeKnocks({ take }) })
  const knock = sealed({ route: 'knock' })
  expect(await decode(knock)).toBeUndefined()
  expect(take).toHaveBeenCalledExactlyOnceWith(knock)
})

it.each<[FrameClass | undefined, 'held' | 'asked']>([
  [undefined, 'held'],
  ['q', 'asked'],
  ['b', 'asked'],
])('handles an unknown key for frame class %s: %s', async (cl, what) => {
  decryptBatch.mockResolvedValue([{ metadata: {}, error: 'no key', epochKeyUnknown: true }])
  // Without a class the argument is undefined, so `sealed` falls back to its default and the
  // envelope has no `cl` at all.
  const transport = sealed(cl && { cl })
  expect(await decode(transport)).toBeUndefined()
  const { held, asked } = neighbours
  expect({ held, asked }).toEqual(
    what === 'held' ? { held: [transport.id], asked: [] } : { held: [], asked: [CHAT] },
  )
})

it('leaves most of a flood that it cannot decrypt to a later sync, but keeps new chat keys', async () => {
  decryptBatch.mockResolvedValue([{ error: 'no key', epochKeyUnknown: true }])
  const metadata = { T: '', S: '' }
  const reason = 'epoch-key'
  // Runs from 0 up to and including the limit, which makes one attempt more than the limit, all
  // with the same empty sender.
  for (let count = 0; count <= QUARANTINE_PER_SENDER_LIMIT; count++)
    await context.quarantine.hold({ transport: sealed(), metadata, content: null, reason })
  const rotation = sealed({ pm: 'sealed' })
  await Promise.all([sealed(), rotation, sealed({ c: 'dev:tea:2' })].map(decode))
  // Of the three envelopes, the plain one in the flooded chat is missing. The one with `pm` is
  // held despite the flood, and so is the one from the other chat.
  expect(neighbours.held).toEqual([rotation.id, expect.any(String)])

  const requestSync = vi.fn(async () => {})
  context.sync = fakeSync({ requestSync })
  resyncDropped(context, CHAT)
  expect(requestSync).toHaveBeenCalledWith(CHAT)
})

it('releases a quarantined typing event once it decrypts, but keeps a message for verification', async () => {
  for (const T of ['M', 'TY']) {
    const transport = sealed()
    const metadata = { T: '', S: '' }
    await context.quarantine.hold({ transport, metadata, content: null, reason: 'epoch-key' })
    opensAs({ T, S: 'anna' })
    expect((await decode(transport))?.metadata.T).toBe(T === 'M' ? 'M' : undefined)
    // An undefined result alone would look like any other drop, so this also checks that the
    // typing event has left quarantine while the message remains there.
    expect(context.quarantine.has(transport.id)).toBe(T === 'M')
  }
})

it('drops envelopes that come from a blocked sender, break the chat’s rules or cannot be decoded', async () => {
  opensAs({ T: 'M', S: 'anna' }, { senderBlocked: true })
  expect(await decode(sealed())).toBeUndefined()
  opensAs({ T: 'M', S: 'anna' })
  neighbours.isTaken = false
  expect(await decode(sealed())).toBeUndefined()
  decryptBatch.mockResolvedValue([{ metadata: {}, error: 'Content hash mismatch' }])
  expect(await decode(sealed())).toBeUndefined()
  neighbours.mode = 'none'
  expect(await decode(sealed())).toBeUndefined()
  expect(console.error).toHaveBeenCalledTimes(2)
})

it('infers encryption from the envelope while the chat’s encryption mode is unknown', async () => {
  neighbours.mode = undefined
  const author = await Author.named('Anna')
  const open = await author.say(CHAT, 1, 'Tea?')
  expect(await decode(open)).toMatchObject({ content: { m: 'Tea?' }, needsDecryption: false })
  expect(await decode(sealed())).toMatchObject({ needsDecryption: true })
  neighbours.mode = 'basic'
  // The same open envelope now counts as encrypted: a known mode takes precedence over what the
  // envelope looks like.
  expect(await decode(open)).toMatchObject({ needsDecryption: true })
})
