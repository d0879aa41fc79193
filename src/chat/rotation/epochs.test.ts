/*
 * Tests the exchange of chat keys between two in-memory members: Anna rotates the key and Boris
 * has to take it, recover older keys or ask for what he lacks. The setup gives both the same
 * starting keys and seats in each other's records, so each test begins with a readable chat. A
 * rotation then reaches Boris by one of two routes: take() hands it to applyChatKeyRotation
 * directly, while holdUntilEpochKey starts from an unreadable envelope and goes through quarantine
 * and key requests. Each writer keeps its own database and caches, so a change made for one is
 * unknown to the other until it is repeated there.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Writer } from '@test/support/chat/writer'
import {
  type ChatKeyRecord,
  exportRawKey,
  generateChatKey,
  serializeKey,
} from '@/keys/epochs/chat-key-records'
import { sealUnder } from '@/keys/epochs/epoch-seals'
import {
  CHATKEY_ASK_COOLDOWN_SECONDS,
  CHATKEY_EPOCH_MATERIAL_LIMIT,
} from '@/protocol/contact/knock-messages'
import type { EventContent } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { fakeKnocks } from '@test/support/fakes/chat-ports'
import type { ChatPorts } from '../ports'
import {
  applyChatKeyRotation,
  holdUntilEpochKey,
  importKeysOfOwnDevice,
  restoreKeyEpochs,
} from './epochs'
import { askForChatKey, chatKeyAsk } from './key-requests'
import { until } from '@test/support/until'
import { useVirtualTime } from '@test/support/virtual-time'
import { sleep } from '@/base/sleep'

let anna: Writer
let boris: Writer
let chat: string

/** A fake knocks port that delivers knocks straight to the peer, unencrypted. */
const knocksTo = (peer: () => Writer): Partial<ChatPorts> => ({
  mailbox: {
    ensureMailboxPool: async () => null,
    mailboxKey: async ({ did }) => `mailbox of ${did}`,
  },
  knocks: fakeKnocks({
    async seal({ did }, _, message) {
      const ask = chatKeyAsk(peer().service)!
      // Requests and answers travel through the same port. A message is first tried as a request,
      // and if it is malformed as one, it is taken as an answer carrying keys.
      await ((await ask.onAsk(did, message)) === 'malformed' && ask.onGive(did, message))
      return true
    },
  }),
})

beforeEach(async () => {
  // The peer is passed as a function because boris is not yet assigned here; it is read when a
  // knock is sealed.
  anna = await Writer.named('anna', { ports: knocksTo(() => boris) })
  boris = await Writer.named('boris', { ports: knocksTo(() => anna) })
  chat = await anna.chat('basic')
  const keys = await anna.service.keys.chatKeys.exportDualKeys(chat, { purpose: 'own-copy' })
  await boris.chat('basic')
  // Drops the keys that Boris got with his own copy of the chat, so that he starts with exactly
  // Anna's pair. Deleting the rows has to be followed by invalidateChat, since the key service is
  // not told of the deletion.
  await boris.db.chatKeys.clear()
  boris.service.keys.chatKeys.invalidateChat(chat)
  await boris.service.keys.chatKeys.importDualKeys(chat, keys.metaKey, keys.contentKey)
  const reachable = { mailboxPublicKey: 'mailbox' }
  for (const each of [anna, boris])
    for (const member of [anna, boris]) await each.seat(chat, member, reachable)
})

/** Rotates the chat's key and returns the rotation envelope. */
async function rotate(): Promise<TransportEnvelope> {
  // Has to be the last thing Anna sends before the next line, which takes her newest sent envelope
  // to be the rotation.
  await anna.service.rotateChatKey(chat, 'test')
  return anna.relay.sent.at(-1)!
}

/**
 * Applies a rotation on Boris's side without the rest of the receiving path. A given keyEpoch
 * replaces the keys in the payload, while the version, rotator and time stay those of the real
 * rotation.
 */
async function take(transport: TransportEnvelope, keyEpoch?: object) {
  const { ke, ...metadata } = await anna.opened(transport, boris)
  const content = { ke: keyEpoch ? JSON.stringify(keyEpoch) : ke }
  return applyChatKeyRotation(boris.service, chat, metadata, content, transport.ts)
}

/**
 * Pairs of key type and version in chain order, so comparing two results also compares the order
 * of the keys.
 */
const versions = async ({ service }: Writer) =>
  (await service.keys.chatKeys.getChatKeyChain(chat)).map((key) => [key.keyType, key.version])

const say = async (text: string) => {
  await anna.service.sendMessage(text, chat)
  return anna.relay.sent.at(-1)!
}

it('distributes a new key to members, and recovers older keys from the newest one', async () => {
  const old = await say('old')
  const change = await rotate()
  // Envelope times are in microseconds and keyEpochAt is in milliseconds, hence the division by
  // 1000.
  expect((await anna.db.chats.get(chat))?.keyEpochAt).toBe(Math.floor(change.ts / 1000))
  expect(await take(change)).toEqual({ accepted: true })
  expect(await versions(boris)).toEqual(await versions(anna))
  expect(await boris.opened(await say('new'))).toMatchObject({ m: 'new' })

  const { chatKeys } = boris.service.keys
  const newest = await chatKeys.exportDualKeys(chat, { purpose: 'own-copy' })
  // Leaves Boris with the newest pair alone. The old message then fails to open, which shows that
  // its later success comes from the recovery.
  await boris.db.chatKeys.clear()
  chatKeys.invalidateChat(chat)
  await chatKeys.importDualKeys(chat, newest.metaKey, newest.contentKey)
  await expect(boris.opened(old)).rejects.toThrow()
  // Recovery reads the links to the previous keys from logged rotation events, and take() does not
  // log the event.
  await boris.db.saveRawEvent((await anna.db.rawEvents.get(change.id))!)
  const read = vi.spyOn(boris.db, 'eventsOfTypes')
  // One rotation links back to two keys, the previous meta key and the previous content key, so
  // the count is 2.
  expect(await restoreKeyEpochs(boris.service, chat)).toBe(2)
  expect(await boris.opened(old)).toMatchObject({ m: 'old' })
  // Neither the key chain nor the number of logged events has changed since the last call, so it
  // returns 0 before reading the rotations again. That is why the spy sees a single read.
  expect(await restoreKeyEpochs(boris.service, chat)).toBe(0)
  expect(read).toHaveBeenCalledTimes(1)
})

it('recovers older keys although a member has linked made-up ones to their epoch', async () => {
  const old = await say('old')
  const rotation = (await anna.db.rawEvents.get((await rotate()).id))!
  const { chatKeys } = boris.service.keys
  const newest = (await anna.service.keys.chatKeys.getSendingPair(chat))!
  const [meta, content] = await Promise.all([newest.meta, newest.content].map(serializeKey))
  await boris.db.chatKeys.clear()
  chatKeys.invalidateChat(chat)
  await chatKeys.importDualKeys(chat, meta!, content)

  // Seals a freshly generated key under the genuine newest key. The link opens properly, so
  // opening it does not reveal that the key inside is made up.
  const linkFrom = async ({ key, keyType }: ChatKeyRecord) =>
    sealUnder(key, await exportRawKey(await generateChatKey(), chat, 1, keyType))
  // Adds as many false links as the material limit, so they could use up all the room before the
  // genuine link is reached.
  for (let count = 1; count <= CHATKEY_EPOCH_MATERIAL_LIMIT; count++) {
    const links = { pm: await linkFrom(newest.meta), pc: await linkFrom(newest.content) }
    const envelope = JSON.stringify({ ...JSON.parse(rotation.envelope), ...links })
    // The links of the greatest ids are followed first.
    await boris.db.saveRawEvent({ ...rotation, id: `~${count}`, envelope })
  }
  await boris.db.saveRawEvent(rotation)
  await restoreKeyEpochs(boris.service, chat)
  expect(await boris.opened(old)).toMatchObject({ m: 'old' })
})

it('never reports a message as corrupt while a new key is being stored', async () => {
  const [change, said] = [await rotate(), await say('new')]
  const { chatKeys } = boris.service.keys
  // Bound before the spy replaces the method, so the mock can still store the key for real.
  const store = chatKeys.importChatKey.bind(chatKeys)
  const answers: unknown[] = []
  // Tries to open the message after each stored key and records either its text or the name of the
  // error.
  vi.spyOn(chatKeys, 'importChatKey').mockImplementation(async (...key) => {
    const stored = await store(...key)
    const opened = boris.opened(said)
    answers.push(
      await opened.then(
        ({ m }) => m,
        ({ name }: Error) => name,
      ),
    )
    return stored
  })
  await take(change)
  // After the content key alone, the metadata is still unreadable, so the message counts as
  // waiting for a key. After the meta key it opens. In the reverse order the first attempt would
  // have readable metadata and unreadable content, which is treated as corrupt.
  expect(answers).toEqual(['EpochKeyUnknownError', 'new'])
})

it('ignores offered keys that are for another chat, future-dated, malformed or over the limit', async () => {
  const change = await rotate()
  const exported = async (chatId: string, version: number) =>
    exportRawKey(await generateChatKey(), chatId, version, 'meta')
  const before = await versions(boris)
  vi.spyOn(console, 'info').mockReturnValue()
  const refused = [
    await exported('dev:tea:other', 5),
    await exported(chat, Date.now() + 2 * 86_400_000),
    '{}',
    'key',
  ]
  // An unusable key does not make the rotation itself fail: the event is accepted and the key left
  // out. The samples are a key of another chat, one dated two days ahead, and two malformed texts.
  for (const nm of refused) expect(await take(change, { nm })).toEqual({ accepted: true })
  expect(await versions(boris)).toEqual(before)
  expect(await boris.db.chatKeys.where({ chatId: 'dev:tea:other' }).count()).toBe(0)

  // Nine different keys claim the same version 5. Eight are stored and the ninth is refused, so
  // the chain grows by 8.
  for (let count = 0; count < 9; count++) await take(change, { nm: await exported(chat, 5) })
  expect(await versions(boris)).toHaveLength(before.length + 8)
})

it('defers a rotation until its sender has an active seat', async () => {
  const change = await rotate()
  await boris.seat(chat, anna, { isActive: false })
  boris.service.permissions.clearCache()
  // Boris does not hold the new key yet, so the rotation is not a replaced epoch either, and it is
  // put off for a retry instead of being refused.
  expect(await take(change)).toMatchObject({ accepted: false, retryable: true })
  // Boris has an active seat in his own records, so the missing version is what causes the
  // refusal. It is checked before any rights, and the result is not marked as retryable.
  const noVersion: ProtocolEvent = { T: 'CK', S: boris.avatar.did }
  const content: EventContent = {}
  expect(await applyChatKeyRotation(boris.service, chat, noVersion, content, 1)).toEqual({
    accepted: false,
    reason: 'CK без версии эпохи',
  })
})

it('quarantines an undecryptable envelope, requests the key from a member and retries', async () => {
  await rotate()
  const envelope = await say('new')
  // Stubbed so that the retry can be observed without the envelope being processed again.
  const ingest = vi.spyOn(boris.service.receiveIntake, 'admit').mockResolvedValue()
  await holdUntilEpochKey(boris.service, envelope)
  expect(boris.service.quarantine.has(envelope.id)).toBe(true)
  // The request and its answer run in the background after holdUntilEpochKey returns, so the retry
  // has to be waited for.
  await until(() => expect(ingest).toHaveBeenCalledWith(envelope, 'quarantine'))
  expect(await boris.opened(envelope)).toMatchObject({ m: 'new' })
})

it('answers a key request with the keys that decrypt the envelope, even if its content is wrapped per reader', async () => {
  const answer = (id: string) => chatKeyAsk(anna.service)!.deps.epochOfEnvelope(chat, id)
  const keyOf = async (type: 'meta' | 'content') =>
    (await anna.service.keys.chatKeys.getCurrentKeyByType(chat, type))!
  const text = async (type: 'meta' | 'content') =>
    anna.service.keys.chatKeys.serializeKey(await keyOf(type))
  // Must be read before the rotation, because keyOf returns whichever key is current at the time.
  const first = [await text('meta'), await text('content')]
  const { id } = await say('old')
  const rotation = await rotate()
  // The rotation envelope is expected to need the old keys too: it is sealed under the epoch it
  // replaces, so that members can read it.
  for (const envelopeId of [id, rotation.id]) {
    const { meta, content } = (await answer(envelopeId))!
    const materials = [meta, content, ...first].map((key) => (JSON.parse(key) as { id: string }).id)
    // The first two ids come from the answer and the last two from the keys saved before the
    // rotation, each as meta, then content.
    expect(materials.slice(0, 2)).toEqual(materials.slice(2))
  }
  expect(await answer('unknown')).toBeNull()
})

it('repeats a key request that was refused because its sender had not joined yet', async () => {
  await rotate()
  const envelope = await say('new')
  const ingest = vi.spyOn(boris.service.receiveIntake, 'admit').mockResolvedValue()
  await anna.seat(chat, boris, { isActive: false })
  anna.service.permissions.clearCache()
  const requests = chatKeyAsk(boris.service)!
  // The outcome says that the request went out, not that Anna granted it; her records show Boris's
  // seat as inactive.
  expect(await requests.ask(chat)).toMatchObject({ outcome: 'asked' })

  await anna.seat(chat, boris, { mailboxPublicKey: 'mailbox' })
  anna.service.permissions.clearCache()
  // The second request comes within the cooldown, which then ends.
  vi.spyOn(requests, 'cooldownLeft')
    .mockReturnValueOnce(1)
    .mockReturnValueOnce(1)
    .mockReturnValue(0)
  await holdUntilEpochKey(boris.service, envelope)
  await until(() => expect(ingest).toHaveBeenCalledWith(envelope, 'quarantine'))
})

/** Boris asks for a key that he lacks, but Anna does not count him as a member. */
async function askWhileOutside() {
  // Has to come before the request, so that its repeat timers run on virtual time and an hour
  // passes at once.
  useVirtualTime()
  await rotate()
  await anna.seat(chat, boris, { isActive: false })
  anna.service.permissions.clearCache()
  const { keylessChats } = boris.service.state
  keylessChats.set(chat, 1)
  // Not awaited: the repeated requests go on in the background, and the tests watch the returned
  // map for the chat's entry to disappear.
  askForChatKey(boris.service, chat)
  return keylessChats
}

it('asks again for the key while the user waits to be let in, even if nobody writes', async () => {
  const keylessChats = await askWhileOutside()
  await sleep(1000)
  await anna.seat(chat, boris, { mailboxPublicKey: 'mailbox' })
  anna.service.permissions.clearCache()
  // Confirms that the earlier request was in vain, so the key can only come from a later one. No
  // envelope arrives in this test to prompt it.
  expect(keylessChats.has(chat)).toBe(true)
  await until(() => expect(keylessChats.has(chat)).toBe(false))
})

it('asks again soon when a member is heard, even after asking in vain for long', async () => {
  const keylessChats = await askWhileOutside()
  await sleep(3600_000)
  await chatKeyAsk(boris.service)!.ask(chat)
  await anna.seat(chat, boris, { mailboxPublicKey: 'mailbox' })
  anna.service.permissions.clearCache()
  // An envelope not yet in quarantine ends the long pause between requests, so the key should
  // arrive just after one cooldown.
  await holdUntilEpochKey(boris.service, await rotate())
  await sleep(CHATKEY_ASK_COOLDOWN_SECONDS * 1000 + 100)
  expect(keylessChats.has(chat)).toBe(false)
})

it('no longer waits for a key that has come from another device of the user', async () => {
  const { keylessChats } = boris.service.state
  keylessChats.set(chat, 1)
  const exportKeys = () => anna.service.keys.chatKeys.exportDualKeys(chat, { purpose: 'own-copy' })
  // In the first pass Anna's keys are ones Boris already has, so nothing is imported and he keeps
  // waiting. The rotation at the end of that pass makes the second import bring new keys, which
  // clears the mark.
  for (const isWaiting of [true, false]) {
    const { metaKey, contentKey } = await exportKeys()
    await importKeysOfOwnDevice(boris.service, chat, metaKey, contentKey)
    expect(keylessChats.has(chat)).toBe(isWaiting)
    await rotate()
  }
})
