/*
 * Checks what an honest client keeps when a relay or a fellow member hands it damaged, forged or
 * repeated envelopes, often under the id of a real event. In many scenes Anna writes real events
 * while Boris is cut off by `withhold`, so the test decides what reaches him through `inject` and
 * in which order. The expectations then read his timeline, members, key version or event log. Work
 * that goes on in the background, such as sync, is polled with `until`, whereas checks placed
 * directly after `inject` rely on the envelope having been handled once that call resolves.
 */
import { describe, expect, it, vi } from 'vitest'
import { Author, rawEventOf } from '@test/support/chat/chat'
import { ChatClient } from '@test/support/chat/chat-client'
import {
  chatWithHostile,
  HostileMember,
  inject,
  loggedEnvelope,
  withhold,
} from '@test/support/chat/hostile'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { sealUnder } from '@/keys/epochs/epoch-seals'
import { computeBlindKid, unwrapMessageKey } from '@/protocol/crypto/boxes'
import { opaqueId } from '@/protocol/encoding'
import * as build from '@/protocol/events/builders'
import { readWrappedKeys } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import { toSyncEvent } from '@/sync/wire/wire-chunks'

/**
 * Tests compare the whole array, so an extra, missing or misplaced message fails them.
 */
const texts = async (client: ChatClient, chat: string) =>
  (await client.messages(chat)).map(({ text }) => text)
/**
 * Sorted, so that a comparison does not depend on the order in which members joined.
 */
const names = async (client: ChatClient, chat: string) =>
  (await client.members(chat)).map(({ name }) => name).sort()
/**
 * Stands for the key by its version number, which is what the tests compare between clients. A
 * chat without a current key makes this throw.
 */
const keyOf = async ({ service }: ChatClient, chat: string) =>
  (await service.keys.chatKeys.getCurrentMetaKey(chat))!.version
const sync = ({ service }: ChatClient, chat: string) =>
  service.syncCoordinator!.initiateSync(chat, undefined, { byHand: true })
/**
 * Reads the event log and not the timeline, so it can also return rows that are logged but not
 * materialized.
 */
const loggedOfType = ({ db }: ChatClient, chat: string, ...types: string[]) =>
  db.eventsOfTypes(chat, types)

/** Replaces an enhanced envelope's content as one of its readers can, keeping the signed part. */
async function resealed(reader: ChatClient, envelope: TransportEnvelope, change: object) {
  const { did, avatar, service } = reader
  const { envelopes, hotKeys } = service.keys
  const { id, c: chat } = envelope
  // Decrypts as the reader herself, with her own hot key, because a change to the content needs
  // the original fields to start from.
  const { metadata, content } = await envelopes.decryptEnvelope(envelope, chat, {
    did,
    open: (requests) => hotKeys.openContent(avatar.id, did, requests),
  })
  // Entries in the envelope are labelled with blinded ids, so the reader's own one is found by
  // deriving the label from her DID and the envelope id.
  const entry = readWrappedKeys(metadata).find(({ d }) => d === computeBlindKid(did, id))!
  const key = await unwrapMessageKey(entry, did, await hotKeys.ecdhHandle(avatar.id), id)
  // The same message key seals the new content, so other readers can still open it. The merge is
  // shallow: `{ q: 'Sell the house?' }` replaces the quote and leaves the text as it was.
  return { ...envelope, p: await sealUnder(key, JSON.stringify({ ...content, ...change })) }
}

function damaged(envelope: TransportEnvelope): TransportEnvelope {
  const p = envelope.p!
  // Swaps the character at index 20 for a different one: an 'a' becomes 'b', anything else becomes
  // 'a'. The length and the other envelope fields stay the same.
  return { ...envelope, p: p.slice(0, 20) + (p[20] === 'a' ? 'b' : 'a') + p.slice(21) }
}

describe('the content of an enhanced chat', () => {
  it('is refused when a reader changes a field that the content signature omits', async () => {
    const { relay, chat, anna, boris, mallory } = await chatWithHostile({
      encryptionMode: 'enhanced',
    })
    const question = await anna.say(chat, 'Tea?')
    // The question must have arrived before Boris is cut off, because the reply is later looked up
    // at index 1.
    await until(async () => expect(await texts(boris, chat)).toEqual(['Tea?']))
    withhold(relay, 'boris')
    const id = await anna.service.sendMessage('Yes', chat, question, undefined, 'Tea?')
    const original = await loggedEnvelope(anna, id)

    // The altered copy goes first under the same id, so the test fails both if its quote is shown
    // and if it keeps the original from being accepted.
    await inject(
      boris,
      await resealed(mallory.client, original, { q: 'Sell the house?' }),
      original,
    )
    expect((await boris.messages(chat))[1]).toMatchObject({ text: 'Yes', quote: 'Tea?' })
  })

  it("is ignored if a member swaps her own key into another member's key rotation", async () => {
    const { relay, chat, anna, boris, mallory } = await chatWithHostile()
    withhold(relay, 'boris')
    await anna.service.rotateChatKey(chat, 'manual')
    const [change] = await loggedOfType(anna, chat, 'CK')
    const { chatKeys } = mallory.client.service.keys
    // Mallory prepares a key of her own and exports it, so that the altered rotation holds a
    // usable key rather than garbage that would be refused for its form.
    const own = await chatKeys.prepareEpoch(chat)
    const nm = await chatKeys.exportRawKey(own.meta, chat, own.version, 'meta')
    const before = await keyOf(boris, chat)

    const original = await loggedEnvelope(anna, change!.id)
    // Boris gets the altered copy alone. Anna's signed part still announces a rotation, but the
    // key inside is Mallory's, so his version must stay where it was.
    await inject(boris, await resealed(mallory.client, original, { ke: JSON.stringify({ nm }) }))
    expect(await keyOf(boris, chat)).toBe(before)
  })

  it('is not logged when the relay damages it, so that sync brings the original', async () => {
    const { relay, chat, anna, boris } = await chatWithHostile({ encryptionMode: 'enhanced' })
    const first = await anna.say(chat, 'Tea?')
    await until(async () => expect(await texts(boris, chat)).toEqual(['Tea?']))
    const resume = withhold(relay, 'boris')
    await anna.service.editMessage(first, 'Coffee?')
    await anna.say(chat, 'Now')
    await anna.service.rotateChatKey(chat, 'manual')
    // The types cover the first message too, so Boris gets four damaged envelopes: 'Tea?', which
    // he already has, its edit, 'Now' and the key rotation.
    for (const { id } of await loggedOfType(anna, chat, 'E', 'M', 'CK'))
      await inject(boris, damaged(await loggedEnvelope(anna, id)))
    expect(await texts(boris, chat)).toEqual(['Tea?'])
    // An unset epoch time shows that the damaged rotation was not applied.
    expect((await boris.db.chats.get(chat))!.keyEpochAt).toBeUndefined()

    // The intact rotation goes in before sync, since Anna's frames are under the new key by now
    // and Boris could not read them without it.
    const [change] = await loggedOfType(anna, chat, 'CK')
    await inject(boris, await loggedEnvelope(anna, change!.id))
    resume()
    await sync(boris, chat)
    // Both effects are needed: the edit turns 'Tea?' into 'Coffee?', and 'Now' appears as a second
    // message. A damaged copy left in the log under either id could block them.
    await until(async () => expect(await texts(boris, chat)).toEqual(['Coffee?', 'Now']))
  })
})

describe('junk under the id of a real event', () => {
  type Scene = Awaited<ReturnType<typeof chatWithHostile>>
  // The label completes the test title, and the function builds an envelope that carries the given
  // real id. `plant` uses the first entry by default.
  const junks: [string, (scene: Scene, id: string) => Promise<TransportEnvelope>][] = [
    ['no key opens', async ({ chat }, id) => ({ v: 3, id, c: chat, ts: 1, e: 'A'.repeat(64) })],
    [
      'has a false signature',
      ({ mallory, anna }, id) => mallory.seal(build.buildLeaveEnvelope(anna.did), { id }),
    ],
    [
      'names an unknown sender',
      ({ mallory }, id) => mallory.sealUnsigned({ T: 'M', S: 'did:nobody', sig: 'AA' }, id),
    ],
    [
      'repeats the genesis',
      async ({ anna, chat }, id) => {
        // The founding event is genuine and its signature is not tied to an id, so the copy has to
        // be refused because the chat already has a genesis.
        const [genesis] = await loggedOfType(anna, chat, 'G')
        return { ...(await loggedEnvelope(anna, genesis!.id)), id }
      },
    ],
  ]

  /** Makes Boris log junk in place of `rows`, and waits until he has tried to apply it. */
  async function plant(scene: Scene, rows: RawEventRow[], junk = junks[0]![1]) {
    const { boris, mallory } = scene
    // The other fields of the sync event come from the real row, so the entry differs from the
    // true one in its envelope alone.
    const events = await Promise.all(
      rows.map(async (row) => ({
        ...toSyncEvent(row),
        env: JSON.stringify(await junk(scene, row.id)),
      })),
    )
    // `handleSyncedEvents` calls `finishArrivals` in its `finally` block, so a resolved call means
    // that the attempt is over, even if nothing could be applied. The spy has to be in place
    // before the injection, or the call could be missed.
    const applying = vi.spyOn(boris.db, 'finishArrivals')
    await inject(boris, await mallory.respond({ events }))
    await until(() => expect(applying).toHaveResolved())
  }

  it.each(junks)('hides no message, removal or key when it %s', async (_, junk) => {
    const scene = await chatWithHostile()
    const { relay, chat, anna, boris, mallory } = scene
    // Mallory is cut off before her removal, so her client does not get the new key and can still
    // serve history under the old one.
    withhold(relay, 'mallory')
    const resume = withhold(relay, 'boris')
    await anna.say(chat, 'Tea?')
    await anna.service.removeParticipant(chat, mallory.did)
    const hidden = await loggedOfType(anna, chat, 'M', 'R', 'CK')
    await plant(scene, hidden, junk)

    // Anna's own frames are under the new key by now, so a member without it serves the events.
    const events = hidden.map(toSyncEvent)
    await inject(boris, await mallory.respond({ events }))
    resume()
    // Three events have to survive the junk: the message, the removal of Mallory and the key
    // rotation that followed it.
    await until(async () => {
      expect(await texts(boris, chat)).toEqual(['Tea?'])
      expect(await names(boris, chat)).toEqual(['anna', 'boris'])
      expect(await keyOf(boris, chat)).toBe(await keyOf(anna, chat))
    })
  })

  it.each(['J', 'CM'])(
    'hides no post of a public channel as the own %s of a stranger',
    async (T) => {
      const relay = await testRelay()
      const [anna, boris] = await Promise.all([
        ChatClient.named('anna', relay),
        ChatClient.named('boris', relay),
      ])
      const chat = await anna.create({
        chatType: 'channel',
        encryptionMode: 'none',
        inviteMode: 'open',
      })
      await anna.admit(boris, chat)
      await until(async () => expect(await names(boris, chat)).toContain('anna'))
      withhold(relay, 'boris')
      const id = await anna.say(chat, 'News')

      const stranger = await Author.named('stranger')
      const didProof = await stranger.vouchFor(stranger.hot)
      const join = build.buildJoinEnvelope(stranger.did, stranger.hot.publicKey, 'x', { didProof })
      // The stranger vouches for a key of their own, so the signature can be checked without
      // knowing them. Replacing `T` gives the same declaration as either type, under the id of
      // Anna's post.
      const junk = await stranger.write(chat, 1, { ...join, T, ct: 'channel' }, { id })
      await inject(boris, junk)
      const row = { ...rawEventOf(junk), syncedAt: new Date() }
      // The junk is offered a second time as a synced row, so both the live path and the history
      // path have to refuse it before the real post arrives.
      await boris.service.handleSyncedEvents(chat, await boris.db.logRawEventsIfAbsent([row]))

      await inject(boris, await loggedEnvelope(anna, id))
      expect(await texts(boris, chat)).toEqual(['News'])
    },
  )

  it('does not stop the real event from arriving, live or through sync', async () => {
    const scene = await chatWithHostile()
    const { relay, chat, anna, boris } = scene
    const resume = withhold(relay, 'boris')
    await anna.say(chat, 'Tea?')
    const late = await anna.say(chat, 'Now')
    // A later event that he did receive, so that only the digests can reveal the gap.
    await inject(boris, await loggedEnvelope(anna, await anna.say(chat, 'Well?')))
    // Junk is planted under the ids of all three messages, including 'Well?', which Boris already
    // holds and must keep.
    await plant(scene, await loggedOfType(anna, chat, 'M'))

    await inject(boris, await loggedEnvelope(anna, late))
    // The live copy of 'Now' gets through despite the junk under its id, while 'Tea?' is still
    // missing and is left for sync to bring.
    expect(await texts(boris, chat)).toEqual(['Now', 'Well?'])
    resume()
    await anna.say(chat, 'Hello?')
    await sync(boris, chat)
    // The four are 'Tea?', 'Now', 'Well?' and 'Hello?'.
    await until(async () => expect(await texts(boris, chat)).toHaveLength(4))
  })

  it('does not make a client fetch again and again what truly waits for a key', async () => {
    const { relay, chat, anna, boris, mallory } = await chatWithHostile()
    withhold(relay, 'mallory')
    const id = await anna.say(chat, 'Tea?')
    const envelope = JSON.stringify({ v: 3, id: 'sealed', c: chat, ts: 1, e: 'A'.repeat(64) })
    const row = { ...(await anna.db.rawEvents.get(id))!, id: 'sealed', envelope }
    // Anna stores the unreadable event as already materialized, so that her log offers it to Boris
    // like an event she has applied.
    await anna.db.saveRawEvent({ ...row, materialized: true })
    const applying = vi.spyOn(boris.db, 'finishArrivals')

    await sync(boris, chat)
    // After the first delivery the event counts as missing, since an envelope that cannot be
    // opened may be junk in place of a real one.
    await until(() => expect(boris.db.unverifiedEvents.missingIn(chat).size).toBe(1))
    // Whether Anna answers his second request depends on timing, so another member does.
    await inject(boris, await mallory.respond({ events: [toSyncEvent(row)] }))
    // A second member serving the same envelope settles the doubt, and the id leaves the missing
    // set.
    await until(() => expect(boris.db.unverifiedEvents.missingIn(chat).size).toBe(0))
    await sleep(500)
    // The half-second pause gives a fetch loop time to show itself. The limit of eight leaves room
    // for the ordinary rounds, whose exact number depends on timing.
    expect(applying.mock.calls.length).toBeLessThan(8)
    // The event stays in the log unapplied, so it can still be opened if its key arrives.
    expect(await boris.db.rawEvents.get('sealed')).toMatchObject({ materialized: false })
  })
})

describe("a member's own signed event under the id of another's", () => {
  const mine = ({ did }: HostileMember) => build.buildMessageEnvelope(did, 'Mine')

  it.each(['live', 'in a history response'])(
    'hides no message, reaction, removal or key when it arrives first, %s',
    async (arrival) => {
      const { relay, chat, anna, boris, mallory } = await chatWithHostile()
      withhold(relay, 'mallory')
      withhold(relay, 'boris')
      await anna.service.reactionService.addReaction(chat, await anna.say(chat, 'Tea?'), '🍵')
      await anna.service.removeParticipant(chat, mallory.did)
      // Four rows: one message, one reaction, one removal and one key rotation.
      const hidden = await loggedOfType(anna, chat, 'M', 'RC', 'R', 'CK')
      const applying = vi.spyOn(boris.db, 'finishArrivals')
      for (const row of hidden) {
        const own = await mallory.seal(mine(mallory), { id: row.id, ts: row.timestamp })
        // In the history case every planted event travels in a response of its own, so four calls
        // of `finishArrivals` mark the end of all four attempts.
        const events = [{ ...toSyncEvent(row), env: JSON.stringify(own) }]
        await inject(boris, arrival === 'live' ? own : await mallory.respond({ events }))
      }
      if (arrival !== 'live') await until(() => expect(applying).toHaveResolvedTimes(4))
      // Mallory's envelopes are properly signed by a member, yet 'Mine' must not appear under an
      // id that belongs to another event.
      expect(await texts(boris, chat)).toEqual([])

      await inject(boris, await mallory.respond({ events: hidden.map(toSyncEvent) }))
      await until(async () => {
        expect(await texts(boris, chat)).toEqual(['Tea?'])
        expect(await boris.db.getReactionsForChat(chat)).toHaveLength(1)
        expect(await names(boris, chat)).toEqual(['anna', 'boris'])
        expect(await keyOf(boris, chat)).toBe(await keyOf(anna, chat))
      })
    },
  )

  it.each([{ encryptionMode: 'basic' }, { encryptionMode: 'none', chatType: 'channel' }] as const)(
    'hides no message when she sends it in a chat of her own: %o',
    async (creation) => {
      const { relay, chat, anna, boris, mallory } = await chatWithHostile()
      const other = await mallory.client.create({ ...creation, inviteMode: 'open' })
      await mallory.client.admit(boris, other)
      await until(async () => expect(await names(boris, other)).toContain('mallory'))
      withhold(relay, 'boris')
      const original = await loggedEnvelope(anna, await anna.say(chat, 'Tea?'))

      // Passing the original as the options gives her message its id, while the seal belongs to
      // the other chat. Boris is in both chats, so he can accept her event there, and this must
      // not use up the id here.
      const own = await new HostileMember(mallory.client, other).seal(mine(mallory), original)
      await inject(boris, own, original)
      expect(await texts(boris, chat)).toEqual(['Tea?'])
    },
  )
})

it('logs no event whose id or target is too long for a database key', async () => {
  const { chat, boris, mallory } = await chatWithHostile()
  const id = 'x'.repeat(1000)
  const named = await mallory.seal(build.buildMessageEnvelope(mallory.did, 'Tea?'), { id })
  // Two separate cases: the first envelope has the long id itself, the second has an ordinary id
  // but names the long one as the message to delete.
  await inject(boris, named, await mallory.seal(build.buildDeleteEnvelope(mallory.did, id)))
  expect(await loggedOfType(boris, chat, 'M', 'D')).toEqual([])
})

it('stores only the start of a read receipt that lists thousands of messages', async () => {
  const { boris, mallory } = await chatWithHostile()
  const rids = Array.from({ length: 3000 }, (_, at) => `message-${at}`)
  const receipt = { ...build.buildReadReceiptEnvelope(mallory.did), rids }
  await inject(boris, await mallory.seal(receipt))
  // One row is stored per listed message, so 3000 ids leave 1000 rows.
  expect(await boris.db.readReceiptsView.count()).toBe(1000)
})

it('does not keep writing under a key that a removed member slipped to one member', async () => {
  const { relay, chat, anna, boris, mallory } = await chatWithHostile()
  const { chatKeys } = mallory.client.service.keys
  const { meta, content } = await chatKeys.prepareEpoch(chat)
  // A version from the near future outranks the key that will follow her removal.
  const nv = Date.now() + 3_600_000
  const { key } = (await chatKeys.getCurrentContentKey(chat))!
  const nm = await chatKeys.exportRawKey(meta, chat, nv, 'meta')
  // The content key is sealed under the chat's current one, which Boris holds, so he can open the
  // rotation and adopt it.
  const nc = await sealUnder(key, await chatKeys.exportRawKey(content, chat, nv, 'content'))
  withhold(relay, 'mallory')
  const rotation = { T: 'CK', S: mallory.did, nv, ke: JSON.stringify({ nm, nc }) }
  await inject(boris, await mallory.seal(rotation))
  // Confirms that Boris really took the key. Without this the rest of the test would pass for the
  // wrong reason.
  expect(await keyOf(boris, chat)).toBe(nv)

  await anna.service.removeParticipant(chat, mallory.did)
  // Anna's new key has a lower version than the one Boris holds, so picking the highest number is
  // not enough: the removal must make him drop Mallory's key.
  await until(async () => expect(await keyOf(boris, chat)).toBe(await keyOf(anna, chat)))
  await boris.say(chat, 'Among us')
  // Anna never received Mallory's key, so reading the message proves that Boris wrote under the
  // shared one.
  await until(async () => expect(await texts(anna, chat)).toEqual(['Among us']))
})

it('lets a guest in by a new link although a member has announced a key that nobody has', async () => {
  const { relay, chat, anna, boris, mallory } = await chatWithHostile()
  const rotation = { T: 'CK', S: mallory.did, nv: Date.now(), ke: 'nothing' }
  // Both get both. What only one member has can take two minutes to reach a newcomer.
  const sealed = [await mallory.seal(rotation), await mallory.seal(rotation)]
  for (const member of [anna, boris]) await inject(member, ...sealed)
  const clara = await ChatClient.named('clara', relay)
  await anna.admit(clara, chat)
  // Waits until Clara has processed both unusable rotations, so that the check of the members
  // comes after they could have done harm.
  await until(async () => {
    const rotations = await loggedOfType(clara, chat, 'CK')
    expect(rotations.filter(({ materialized }) => materialized)).toHaveLength(2)
  })
  // Leaves time for a delayed reaction to the unusable keys, such as losing her seat, before the
  // members are compared.
  await sleep(1000)
  expect(await names(clara, chat)).toEqual(['anna', 'boris', 'clara', 'mallory'])
})

it.each([{ cl: 'q' }, { sy: 'a' }, { b: 'AA' }] as const)(
  'keeps a logged deletion when another event takes its id and claims %o',
  async (claim) => {
    const { chat, anna, boris, mallory } = await chatWithHostile()
    await anna.service.deleteMessage(await anna.say(chat, 'Secret'))
    const [{ id }] = (await loggedOfType(anna, chat, 'D')) as [RawEventRow]
    // The deletion must be applied at Boris's before the other event claims its id, as this test
    // is about replacing a finished row.
    await until(async () => expect((await boris.db.rawEvents.get(id))?.materialized).toBe(true))

    const own = await mallory.seal(build.buildMessageEnvelope(mallory.did, 'Mine'), { id })
    // The claim is added after sealing, so it sits on the outer envelope, outside what Mallory
    // signed.
    await boris.service.ingestTransport({ ...own, ...claim }, 'history')
    // Comparing whole envelopes shows that the stored deletion was not overwritten, which a check
    // of the timeline alone could miss.
    expect(await loggedEnvelope(boris, id)).toEqual(await loggedEnvelope(anna, id))
    expect(await texts(boris, chat)).not.toContain('Mine')
  },
)

it('keeps a logged event when a quarantined one with the same id is released', async () => {
  const { relay, chat, anna, boris, mallory } = await chatWithHostile()
  withhold(relay, 'boris')
  await anna.service.deleteMessage(await anna.say(chat, 'Secret'))
  const [deletion] = await loggedOfType(anna, chat, 'D')
  const { id } = deletion!
  await inject(boris, await loggedEnvelope(anna, id))

  const transport = await mallory.seal(build.buildMessageEnvelope(mallory.did, 'Mine'), { id })
  const { metadata, content } = await boris.service.keys.envelopes.decryptEnvelope(transport, chat)
  // Puts the event into quarantine directly, with its decrypted parts, so the test does not depend
  // on how an event gets there. The deletion with the same id is already logged.
  await boris.service.quarantine.hold({ transport, metadata, content, reason: 'not-member' })
  // Waking the chat's waiting events releases the held one, which then meets the logged deletion.
  await boris.service.seatWaits.wake(chat)
  expect(await loggedEnvelope(boris, id)).toEqual(await loggedEnvelope(anna, id))
})

it('shows one founding row when the relay repeats the genesis under new ids', async () => {
  const { chat, anna, boris } = await chatWithHostile()
  const [row] = await loggedOfType(anna, chat, 'G')
  const genesis = await loggedEnvelope(anna, row!.id)
  // The copies arrive at the same time, so a check for an existing genesis also has to hold while
  // others are being handled.
  await Promise.all([1, 2, 3].map(() => inject(boris, { ...genesis, id: opaqueId() })))
  expect(await boris.db.messagesView.where({ chatId: chat, type: 'genesis' }).count()).toBe(1)
  // The log is checked as well as the timeline, because repeated events could pile up there
  // without showing.
  expect(await loggedOfType(boris, chat, 'G')).toHaveLength(1)
})
