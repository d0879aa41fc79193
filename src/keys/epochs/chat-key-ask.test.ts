/*
 * Runs the exchange of missing chat keys between in-memory members, each with a real
 * `ChatKeyManager` and its own database. `newChat` wires their `ChatKeyAsk` objects together, so
 * that sealing a message calls the receiver's handler directly and records its outcome. A request,
 * the replies to it and the resulting imports have therefore all finished when `ask` resolves.
 * Tests that need only one side replace `seal` or `peers` with a spy. Time comes from `chat.now`,
 * which moves only when a test changes it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { buildChatKeyAsk, buildChatKeyGive } from '@/protocol/contact/knock-messages'
import { ChatDatabase } from '@/storage/database'
import { ChatKeyAsk, type ChatKeyAskDeps, type ChatKeyPeer, isFutureEpoch } from './chat-key-ask'
import { ChatKeyManager } from './chat-key-manager'
import { exportRawKey, generateChatKey } from './chat-key-records'
import { sealUnder } from './epoch-seals'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const DAY = 86_400_000

interface Envelope {
  id: string
  sealed: string
  payload: string
}

/**
 * Numbers the databases, so that members with the same name in different tests do not share stored
 * keys.
 */
let people = 0

/** Creates members of one chat whose knocks are delivered to each other immediately. */
function newChat(names: string[]) {
  const members = new Map(names.map((did) => [did, new Member(did)]))
  const chat = { members, now: Date.now(), outcomes: [] as string[], woken: [] as string[] }
  const peerOf = (did: string): ChatKeyPeer => ({
    did,
    mailboxPublicKey: `mailbox of ${did}`,
    hotPublicKey: `hot key of ${did}`,
  })

  // The dependencies read `members` at call time, so deleting an entry later takes away that
  // member's seat as well as their place among the peers.
  for (const member of members.values()) {
    const { did, keys } = member
    const deps: ChatKeyAskDeps = {
      fingerprints: (chatId) => keys.askFingerprints(chatId),
      blindEnvelopes: async () => member.held.map(({ id }) => id),
      myMailbox: async () => `mailbox of ${did}`,
      peers: async () => [...members.keys()].filter((other) => other !== did).map(peerOf),
      // The handler runs inside the sender's own call, so outcomes are recorded from the inside
      // out: the 'taken' of a reply comes before the 'given' of the request that caused it.
      async seal(peer, message) {
        const { ask } = members.get(peer.did)!
        const isAsk = message.kind === 'chatkey.ask'
        chat.outcomes.push(await (isAsk ? ask.onAsk(did, message) : ask.onGive(did, message)))
        return true
      },
      currentEpoch: (chatId) => keys.currentEpochForAnswer(chatId),
      async epochOfEnvelope(chatId, id) {
        // An id that is not in the log makes this destructuring throw. `serveBlind` treats that as
        // an epoch it cannot supply and goes on to the next id.
        const { sealed, payload } = member.log.find((each) => each.id === id)!
        const meta = await keys.openUnderAnyEpoch(chatId, 'meta', sealed)
        const content = await keys.openUnderAnyEpoch(chatId, 'content', payload)
        if (!meta) return null
        // Per-recipient content cannot be decrypted with any epoch key.
        if (!content) return keys.epochExportOfVersion(chatId, meta.key.version)
        return keys.exportEpoch(meta.key, content.key)
      },
      seatPeer: async (_, other) => (members.has(other) ? peerOf(other) : null),
      seatActive: async (_, other) => members.has(other),
      mySeatActive: async () => members.has(did),
      mayGive: async () => true,
      importEpoch: (chatId, text) => keys.importChatKey(chatId, text),
      epochMaterials: (chatId, text) => keys.epochMaterials(chatId, text),
      opensBlind: (_, text) => keys.materialOpensAny(text, member.held),
      wake: async () => void chat.woken.push(did),
      now: () => chat.now,
    }
    member.ask = new ChatKeyAsk(deps)
  }
  return chat
}

class Member {
  readonly keys = new ChatKeyManager(new ChatDatabase(`asks-${people++}`))
  readonly held: Envelope[] = []
  readonly log: Envelope[] = []
  /**
   * Assigned by `newChat`, because the dependencies refer to the finished member. `declare` keeps
   * the class from initializing the field.
   */
  declare ask: ChatKeyAsk

  constructor(readonly did: string) {}

  /**
   * A wrapped envelope gets a one-off content key that is then dropped, so an epoch's meta key
   * opens `sealed` but no epoch key opens `payload`.
   */
  async write(id: string, isWrapped = false): Promise<Envelope> {
    const { meta, content } = (await this.keys.getSendingPair(CHAT))!
    const contentKey = isWrapped ? await generateChatKey() : content.key
    return {
      id,
      sealed: await sealUnder(meta.key, 'who'),
      payload: await sealUnder(contentKey, 'what'),
    }
  }
}

async function rotate({ keys }: Member): Promise<void> {
  await keys.commitEpoch(CHAT, await keys.prepareEpoch(CHAT))
}

/**
 * Copies keys directly, without the ask and give messages, to set up who knows which epoch before
 * a test starts.
 */
async function handOver(from: Member, to: Member): Promise<void> {
  const { metaKey, contentKey } = await from.keys.exportDualKeys(CHAT, { purpose: 'own-copy' })
  await to.keys.importDualKeys(CHAT, metaKey, contentKey)
}

beforeEach(() => void vi.spyOn(console, 'info').mockReturnValue())

test.each(['shared', 'wrapped'])(
  'a member with missing keys gets them from at most three peers (%s content)',
  async (content) => {
    const chat = newChat(['anna', 'boris', 'clara', 'dmitri', 'eva'])
    const [anna, boris, clara, dmitri, eva] = [...chat.members.values()] as [Member, ...Member[]]
    await anna.keys.generateDualKeys(CHAT)
    await handOver(anna, eva!)

    // Eva misses two key rotations, with one message in each epoch.
    for (const id of ['first', 'second']) {
      await rotate(anna)
      const envelope = await anna.write(id, content === 'wrapped')
      for (const other of [boris!, clara!, dmitri!]) {
        await handOver(anna, other)
        other.log.push(envelope)
      }
      anna.log.push(envelope)
      eva!.held.push(envelope)
    }

    // Eva has four peers, but asking stops after three successful sends, so dmitri is not
    // contacted even though he holds both missing epochs.
    expect(await eva!.ask.ask(CHAT)).toEqual({ asked: 3, outcome: 'asked' })
    expect(chat.outcomes.filter((outcome) => outcome === 'given')).toHaveLength(3)
    // Several peers offer the same epochs, because the request lists what Eva had before the first
    // reply. A repeated offer skips the import but still returns 'taken'.
    expect(new Set(chat.outcomes)).toEqual(new Set(['taken', 'given']))
    expect(chat.woken).toContain('eva')
    for (const { sealed, payload } of eva!.held) {
      const opened = await eva!.keys.openUnderAnyEpoch(CHAT, 'meta', sealed)
      expect(opened?.text).toBe('who')
      const shared = await eva!.keys.openUnderAnyContent(CHAT, payload)
      expect(shared).toBe(content === 'shared' ? 'what' : null)
    }
    const current = await anna.keys.getCurrentMetaKey(CHAT)
    expect((await eva!.keys.getCurrentMetaKey(CHAT))?.id).toBe(current?.id)
  },
)

test('waits 30 seconds between key requests, unless the last one reached nobody', async () => {
  const chat = newChat(['anna', 'boris'])
  const { ask } = chat.members.get('anna')!
  // A rejected `seal` counts as a peer not reached. With nobody reached, `ask` deletes its
  // timestamp, so the second call is not held back by the cooldown.
  const seal = vi.spyOn(ask.deps, 'seal').mockRejectedValue(new Error('offline'))
  const outcome = async () => (await ask.ask(CHAT)).outcome

  expect([await outcome(), await outcome()]).toEqual(['nobody-to-ask', 'nobody-to-ask'])
  seal.mockResolvedValue(true)
  // `ask` stores its timestamp before its first await, so of two simultaneous calls the second
  // already finds the cooldown running.
  expect(await Promise.all([outcome(), outcome()])).toEqual(['asked', 'cooldown'])
  // At 29,999 ms one millisecond is left. The refused call does not restart the wait, so one more
  // millisecond is enough.
  chat.now += 29_999
  expect(await outcome()).toBe('cooldown')
  chat.now += 1
  expect(await outcome()).toBe('asked')
  expect(await ask.ask('')).toEqual({ asked: 0, outcome: 'nobody-to-ask' })
})

test('answers key requests from members only, and only with the epochs they lack', async () => {
  const chat = newChat(['anna', 'boris'])
  const anna = chat.members.get('anna')!
  const { ask, keys } = anna
  const seal = vi.spyOn(ask.deps, 'seal').mockResolvedValue(true)
  const asks = (...parts: [string[]?, string[]?, string?]) => buildChatKeyAsk(CHAT, ...parts)

  expect(await ask.onAsk('boris', { ...asks(), v: 2 })).toBe('malformed')
  expect(await ask.onAsk('mallory', asks())).toBe('no-seat')
  expect(await ask.onAsk('boris', asks())).toBe('no-epoch')

  await keys.generateDualKeys(CHAT)
  anna.log.push(await anna.write('v1'), await anna.write('v1 too'))
  for (const id of ['v2', 'v3']) {
    await rotate(anna)
    anna.log.push(await anna.write(id))
  }
  const have = await keys.askFingerprints(CHAT)
  // The unknown id yields no epoch and `have` covers both current fingerprints, so nothing is
  // sent.
  expect(await ask.onAsk('boris', asks(have, ['unknown']))).toBe('already-has')
  expect(seal).not.toHaveBeenCalled()

  // Each epoch is sent once, and at most two are sent.
  expect(await ask.onAsk('boris', asks(have, ['v1', 'v1 too', 'v2', 'v3']))).toBe('given')
  expect(seal).toHaveBeenCalledTimes(2)

  // The request may supply the mailbox key, but never the key that the reply is encrypted to.
  vi.spyOn(ask.deps, 'peers').mockResolvedValue([])
  expect(await ask.onAsk('boris', asks())).toBe('nobody-to-ask')
  expect(await ask.onAsk('boris', asks([], [], 'told'))).toBe('given')
  expect(seal.mock.lastCall?.[0]).toEqual({
    did: 'boris',
    hotPublicKey: 'hot key of boris',
    mailboxPublicKey: 'told',
  })
})

test('imports an offered epoch only as a complete pair, from a member, and within the key limit', async () => {
  const chat = newChat(['anna', 'boris'])
  const { ask, keys, held } = chat.members.get('anna')!
  const onGive = (message: unknown) => ask.onGive('boris', message)
  // `contentChat` can differ from the chat of the meta key, which gives a pair whose halves name
  // different chats.
  const epoch = async (version: number, contentChat = CHAT) => {
    const [meta, content] = [await generateChatKey(), await generateChatKey()]
    const texts = [
      await exportRawKey(meta, CHAT, version, 'meta'),
      await exportRawKey(content, contentChat, version, 'content'),
    ] as const
    return { meta, content, message: buildChatKeyGive(CHAT, ...texts) }
  }
  const give = async (...parts: Parameters<typeof epoch>) => (await epoch(...parts)).message

  expect(await onGive({ ...(await give(1)), meta: '' })).toBe('malformed')
  expect(await ask.onGive('mallory', await give(1))).toBe('not-member')
  expect(await onGive(await give(1, 'dev:wine:9hTnPq4mWxYz'))).toBe('malformed')
  expect(await onGive(await give(chat.now + DAY + 1))).toBe('future-epoch')
  // A version written as a string is not caught as a future epoch, which tests numbers only, so
  // the error comes from reading the key's materials. The meta key has passed its checks by then.
  const written = (await give(1)).content.replace('"version":1', '"version":"1"')
  await expect(onGive({ ...(await give(1)), content: written })).rejects.toThrow('номера эпохи')
  // Both keys are checked before either is imported, so a bad content key does not leave its valid
  // meta key behind.
  expect(await keys.getChatKeyChain(CHAT)).toEqual([])

  // Every call creates new keys for version 1, so eight pairs fill the epoch and the ninth is
  // refused.
  for (let count = 0; count < 8; count++) expect(await onGive(await give(1))).toBe('taken')
  const ninth = await epoch(1)
  expect(await onGive(ninth.message)).toBe('over-limit')
  // Each key of the pair must open something waiting on its own: the meta key opens `sealed` and
  // the content key opens `payload`. That lets the same ninth pair in despite the limit.
  held.push({
    id: 'blind',
    sealed: await sealUnder(ninth.meta, 'who'),
    payload: await sealUnder(ninth.content, 'what'),
  })
  expect(await onGive(ninth.message)).toBe('taken')

  // Receiving the current keys again with an expiry date must not expire them.
  const newest = await give(chat.now + DAY - 1)
  expect(await onGive(newest)).toBe('taken')
  const closed = (text: string) => JSON.stringify({ ...JSON.parse(text), validTo: new Date(0) })
  const { meta, content } = newest
  // The material is already stored, so the import is skipped and the past `validTo` never reaches
  // the keyring. The result is 'taken' either way, so the sending pair is checked too.
  expect(await onGive({ ...newest, meta: closed(meta), content: closed(content) })).toBe('taken')
  expect((await keys.getSendingPair(CHAT))?.meta.version).toBe(chat.now + DAY - 1)

  // Boris keeps his seat, so the sender check passes and the refusal comes from the receiver's own
  // missing seat.
  chat.members.delete('anna')
  expect(await onGive(newest)).toBe('no-seat-of-mine')
})

test('isFutureEpoch is true for a version more than a day ahead', () => {
  const now = 1_700_000_000_000
  const of = (version: unknown) => isFutureEpoch(JSON.stringify({ version }), now)
  // The limit is exclusive: exactly one day ahead is accepted, one millisecond more is not. The
  // string version is far ahead but is not a number, so the result is false.
  expect([1, now + DAY, now + DAY + 1, `${now * 2}`].map(of)).toEqual([false, false, true, false])
  // 1e999 parses to Infinity, which exceeds any limit. It is written as raw text because
  // `JSON.stringify` would turn Infinity into null. Text that is not JSON has no version and gives
  // false.
  expect([isFutureEpoch('{"version":1e999}', now), isFutureEpoch('?', now)]).toEqual([true, false])
})
