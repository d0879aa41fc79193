/*
 * Checks that the members of a chat come to the same collections, whatever order, age or origin
 * the records have. Most tests write through the service or through contract commands, and then
 * wait until the clients agree on values and digests. Others build events by hand and give them to
 * a client, which lets them choose the sender, time, id and fields freely. Where the cost counts,
 * a spy on the database is set after the preparation, so that only the step under test is
 * measured.
 */
import { expect, test, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { contractDeps } from '@test/support/chat/contract'
import { chatWithHostile, inject } from '@test/support/chat/hostile'
import { Writer } from '@test/support/chat/writer'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import { twoMembers } from '@test/support/files/file-members'
import { until } from '@test/support/until'
import { CollectionsClient } from '@/client/collections-client'
import { LocalClient } from '@/client/local/local-client'
import { builtinDescription } from '@/collections/rules/kinds'
import { DAY_MICROS } from '@/collections/rules/records'
import { opaqueId } from '@/protocol/encoding'
import { buildDeclarationEvent, buildValueEvent } from '@/protocol/events/collection-events'
import { bindEnvelope } from '@/protocol/events/envelope'
import { nowMicroseconds } from '@/protocol/time'

/**
 * The base for the declarations below, which take it as it is or change single fields of it.
 */
const PINS = builtinDescription('pins')!
/**
 * The number is carried in the state, where read finds it again: body(2) has the state { t: 2 }
 * and is read as 2.
 */
const body = (t: number) => ({ t: { y: 'message', i: 'm' }, s: { t } })

/** Writes a key of the owner's collection and sends it at once, or removes it without a number. */
const write = (
  by: ChatClient,
  chat: string,
  owner: string,
  key: string,
  t?: number,
  name = 'pins',
) => by.service.collections.write(chat, { owner, name, key, body: t ? body(t) : {} }, { now: true })

/**
 * Reduces a collection to its keys and numbers, so that a test can compare it with a plain object
 * such as { a: 1, b: 2 }. A removed key must be absent from it.
 */
async function read({ service }: ChatClient, chat: string, owner: string, name = 'pins') {
  const values = await service.collections.values(chat, owner, name)
  return Object.fromEntries(values.map(({ key, state }) => [key, state.t]))
}

/**
 * Waits until each client has exactly these values and the same digests as the first one. Equal
 * digests show that the clients also agree on the records behind the values.
 */
const untilAll = (
  clients: ChatClient[],
  chat: string,
  owner: string,
  values: object,
  name?: string,
) =>
  until(async () => {
    // Asked for again at each attempt, since the first client may itself still be receiving
    // records.
    const digests = await clients[0]!.service.collections.announce(chat)
    for (const client of clients) {
      expect(await read(client, chat, owner, name)).toEqual(values)
      expect(await client.service.collections.announce(chat)).toEqual(digests)
    }
  })

test.each(['basic', 'enhanced'] as const)(
  'members share a collection in a %s group',
  async (encryptionMode) => {
    // Only the basic group gets an invite mode. For the other one the spread of false adds
    // nothing.
    const { anna, boris, chat } = await twoMembers({
      encryptionMode,
      ...(encryptionMode === 'basic' && { inviteMode: 'open' }),
    })
    const heard = vi.fn()
    anna.service.collections.onValue(heard)
    // Both write at the same time into the collection that anna owns, so neither can have seen the
    // other's record.
    await Promise.all([write(anna, chat, anna.did, 'a', 1), write(boris, chat, anna.did, 'b', 2)])
    await untilAll([anna, boris], chat, anna.did, { a: 1, b: 2 })
    // Without a number the body is empty, which removes the key. It was written by anna, so this
    // also shows that a member may remove another's value.
    await write(boris, chat, anna.did, 'a')
    await untilAll([anna, boris], chat, anna.did, { b: 2 })
    // Listeners hear of a removal as well, as a value that is undefined.
    await until(() => expect(heard.mock.lastCall).toMatchObject([{ key: 'a', value: undefined }]))

    const contract = new LocalClient(contractDeps(anna.service, () => anna.avatar))
    const list = { chat, name: 'x.list' }
    // The contract takes pointer and state as separate fields, so the body is split here. The
    // state { t: 3 } is what read later returns as 3.
    const entry = { ...list, key: 'k', pointer: body(3).t, state: body(3).s, now: true }
    // The list has not been declared yet. The command answers with an error object, whereas the
    // service call further below rejects.
    expect(await contract.command('collection.write', entry)).toMatchObject({
      message: 'no_collection',
    })
    // Differs from the pins in one field. The owner can still write, as the next command shows,
    // but boris cannot.
    await contract.command('collection.declare', { ...list, description: { ...PINS, w: 'o' } })
    await contract.command('collection.write', entry)
    await untilAll([anna, boris], chat, anna.did, { k: 3 }, 'x.list')
    expect(await boris.service.collections.mayWrite(chat, anna.did, 'x.list')).toBe(false)
    await expect(write(boris, chat, anna.did, 'k', 4, 'x.list')).rejects.toThrow('not_allowed')
    // Deleting the list must empty it for both members, although nobody removes its key.
    await contract.command('collection.declare', { ...list, delete: true })
    await untilAll([anna, boris], chat, anna.did, {}, 'x.list')
  },
)

test('writes of one key within the window leave as one envelope', async () => {
  const { anna, boris, chat } = await twoMembers()
  const received = vi.spyOn(boris.service.collections.intake, 'receiveValue')
  // Written without the request to send at once, so the three values can wait together until the
  // flush.
  for (const t of [1, 2, 3])
    await anna.service.collections.write(chat, {
      owner: anna.did,
      name: 'pins',
      key: 'a',
      body: body(t),
    })
  await anna.service.collections.flush()
  await untilAll([anna, boris], chat, anna.did, { a: 3 })
  // Counts ids and not calls, because one envelope may be handed over more than once. Three
  // envelopes would give three ids.
  expect(new Set(received.mock.calls.map(([, { id }]) => id)).size).toBe(1)
})

test('a late member gets all records, also those of a member who left', async () => {
  const { relay, anna, boris, chat } = await twoMembers({
    encryptionMode: 'basic',
    inviteMode: 'open',
  })
  await write(anna, chat, anna.did, 'a', 1)
  await write(boris, chat, anna.did, 'b', 2)
  await untilAll([anna, boris], chat, anna.did, { a: 1, b: 2 })
  // The author of b is gone before clara comes, so she has to get his record from anna.
  await boris.service.sendLeaveEvent(chat)
  await until(async () =>
    expect(await anna.service.collections.mayWrite(chat, anna.did, 'pins')).toBe(true),
  )

  const clara = await ChatClient.named('clara', relay)
  const settled = vi.fn()
  // Registered before clara is admitted, so that the signal cannot be missed.
  clara.service.collections.onSettled(settled)
  await anna.admit(clara, chat)
  await untilAll([anna, clara], chat, anna.did, { a: 1, b: 2 })
  await until(() => expect(settled).toHaveBeenCalledWith(chat))
})

test('value listeners hear every record of a large sync answer', async () => {
  const { relay, anna, chat } = await twoMembers({ encryptionMode: 'basic', inviteMode: 'open' })
  // Each value is sent by itself and under its own key, which makes 60 records for the newcomer to
  // fetch.
  for (let at = 1; at <= 60; at++) await write(anna, chat, anna.did, `key ${at}`, at)
  const clara = await ChatClient.named('clara', relay)
  // A set, so that a key which is reported twice does not make up for one that is never reported.
  const heard = new Set<string>()
  clara.service.collections.onValue(({ key }) => heard.add(key))
  await anna.admit(clara, chat)
  await until(() => expect(heard.size).toBe(60))
})

test("a write into one chat keeps another chat's digests cached", async () => {
  const anna = await ChatClient.named('anna')
  const [quiet, busy] = [await anna.create(), await anna.create()]
  const { collections } = anna.service
  await write(anna, quiet, anna.did, 'a', 1)
  // Computes the digests of the quiet chat once, which gives the cache something to keep.
  const digests = await collections.announce(quiet)
  await write(anna, busy, anna.did, 'a', 1)
  // Placed after the write into the other chat, so that only the second request for digests is
  // watched.
  const reads = vi.spyOn(anna.db.collectionRecords, 'where')
  expect(await collections.announce(quiet)).toEqual(digests)
  // Equal digests alone could have been computed again. No query on the records shows that they
  // came from the cache.
  expect(reads).not.toHaveBeenCalled()
})

test('a record is dropped when the declaration that forbids it arrives later', async () => {
  const { anna, boris, mallory, chat } = await chatWithHostile()
  await write(anna, chat, anna.did, 'a', 1)
  await untilAll([anna, boris], chat, anna.did, { a: 1 })
  const event = buildValueEvent(mallory.did, {
    owner: anna.did,
    name: 'pins',
    key: 'a',
    body: body(9),
  })
  // Dated 60 seconds ahead (60e6 microseconds), so that it is newer than anna's value and takes
  // its place.
  const early = await mallory.seal(event, { ts: nowMicroseconds() + 60e6 })
  await inject(boris, early)
  // Accepted for now, because under the declaration in force any member may write to the pins.
  expect(await read(boris, chat, anna.did)).toEqual({ a: 9 })

  // From now on only the owner's records count. The value 9 must go although it was accepted
  // before, and the older 1 must come back at boris too.
  await anna.service.collections.declare(chat, { name: 'pins', description: { ...PINS, w: 'o' } })
  await untilAll([anna, boris], chat, anna.did, { a: 1 })
})

test('looks up no chunk that a peer only claims to know', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create()
  await write(anna, chat, anna.did, 'a', 1)
  const { collections } = anna.service
  // The only chunk that really exists in this chat, since one record was written.
  const [held] = Object.keys(await collections.announce(chat))
  const lookUps = vi.spyOn(anna.db.collectionRecords, 'where')
  // Well-formed names of chunks that nobody has, as a peer could list them.
  const names = Array.from({ length: 1000 }, (_, at) => `${anna.did}\0pins\0${at}`)
  const lists = await collections.partitionIds(chat, [...names, held!])
  // Only the held chunk yields an id: 1001 names go in and one record comes out.
  expect(Object.values(lists).flatMap((buckets) => Object.values(buckets).flat())).toHaveLength(1)
  // One query for each name would make about a thousand. The number must not grow with what a peer
  // claims.
  expect(lookUps.mock.calls.length).toBeLessThan(5)
})

test("a hostile member changes nobody else's value and blocks no key", async () => {
  const { anna, boris, mallory, chat } = await chatWithHostile()
  await write(anna, chat, anna.did, 'a', 1)
  await untilAll([anna, boris], chat, anna.did, { a: 1 })
  // Kept in order to reuse this id in one of the events below, and to check at the end that this
  // record is still the one stored.
  const { recordId } = (await boris.service.collections.value(chat, anna.did, 'pins', 'a'))!
  const event = buildValueEvent(mallory.did, {
    owner: anna.did,
    name: 'pins',
    key: 'a',
    body: body(9),
  })
  // Each event departs from a well-formed one in its time, its id or a few fields, so a single
  // missing check would let one through. The second time lies two days ahead, whereas the test
  // above has a record accepted that is 60 seconds ahead.
  const attacks = await Promise.all([
    mallory.seal(event, { ts: 1e300 }),
    mallory.seal(event, { ts: nowMicroseconds() + 2 * DAY_MICROS }),
    mallory.seal({ ...event, ck: 'b' }, { id: recordId }),
    mallory.seal({ ...event, vs: { t: 'soon' } }),
    mallory.seal({ ...event, vt: 5 }),
    mallory.seal({ ...event, ck: 7 }),
    mallory.seal({ ...event, co: `${anna.did}\0pins` }),
    mallory.seal({ ...event, cc: 'pinned', vt: { y: 'chat', i: 'c' } }),
    mallory.seal({ ...event, co: 'did:kiv:avatar-nobody' }),
  ])
  await inject(boris, ...attacks)
  // Compares the complete list of ids: the rejected events must not be stored either, not even
  // under other keys.
  expect(await boris.db.collectionRecords.toCollection().primaryKeys()).toEqual([recordId])
  // Names come from peers, so odd ones must give an empty result. In a plain object, '__proto__'
  // would reach the prototype instead of an entry.
  expect(
    await boris.service.collections.partitionIds(chat, ['', '__proto__', 'a\0b\0NaN']),
  ).toEqual({})
  // Had one of the far future times been stored, this ordinary write would count as older and lose
  // against it.
  await write(boris, chat, anna.did, 'a', 2)
  await untilAll([anna, boris], chat, anna.did, { a: 2 })
})

test('a removed admin cannot close the pins for those who stay', async () => {
  const { anna, boris, mallory, chat } = await chatWithHostile()
  const seat = { inviteeDid: mallory.did, role: 'admin' }
  await anna.service.announceInvitee(chat, seat)
  // The role has to be known at boris first, so that mallory really is an admin in his eyes before
  // the removal.
  await until(async () =>
    expect(await boris.members(chat)).toContainEqual(
      expect.objectContaining({ did: mallory.did, roles: ['admin'] }),
    ),
  )
  // Taken while mallory is still a member. They later date events into her stay that are sent only
  // after it.
  const [inHerStay, laterInHerStay] = [nowMicroseconds(), nowMicroseconds()]
  await anna.service.removeParticipant(chat, mallory.did)
  await until(async () => expect(await boris.members(chat)).toHaveLength(2))

  const pins = { owner: anna.did, name: 'pins' }
  const closing = buildDeclarationEvent(mallory.did, { ...pins, del: true })
  const narrowing = { ...pins, description: { ...PINS, w: 'o' } }
  const future = nowMicroseconds() + 70 * 365 * DAY_MICROS
  // The first event has a time 70 years ahead and carries a number that leads back into her stay:
  // future - (future - inHerStay) = inHerStay. The other two are simply dated back.
  for (const event of [
    await mallory.seal({ ...closing, o: future - inHerStay }, { ts: future }),
    await mallory.seal(closing, { ts: inHerStay }),
    await mallory.seal(buildDeclarationEvent(mallory.did, narrowing), { ts: laterInHerStay }),
  ])
    for (const member of [anna, boris]) await inject(member, event)
  // Waits until boris has stored all three, or the write below could succeed merely because they
  // had not arrived. They are kept but must have no effect.
  await until(async () => expect(await boris.db.collectionDeclarations.count()).toBe(3))
  await write(boris, chat, anna.did, 'a', 1)
  await untilAll([anna, boris], chat, anna.did, { a: 1 })
})

test('a new member costs no transaction for each collection of the chat', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create()
  const { collections } = anna.service
  // Thirty collections with a record each, so that a cost per collection would stand out.
  for (let at = 0; at < 30; at++) {
    await collections.declare(chat, { name: `x.${at}`, description: PINS })
    await write(anna, chat, anna.did, 'a', 1, `x.${at}`)
  }
  // Done beforehand, so that the work of the first digests does not fall into the count.
  await collections.announce(chat)
  await anna.service.announceInvitee(chat, { inviteeDid: 'did:kiv:avatar-clara' })
  const transactions = vi.spyOn(anna.db, 'transaction')
  expect(await collections.intake.followRoles(chat)).toBe(true)
  // One transaction for each collection would make at least 30.
  expect(transactions.mock.calls.length).toBeLessThan(10)
})

test('a record encrypted for earlier members is kept and removes nothing', async () => {
  const { relay, anna, chat } = await twoMembers({ encryptionMode: 'enhanced' })
  await write(anna, chat, anna.did, 'a', 1)
  const clara = await ChatClient.named('clara', relay)
  await anna.admit(clara, chat)
  // The newcomer has no key for a record from before her time. She still stores it with its key
  // and marks it as closed, instead of dropping it or taking it for a removal.
  await until(async () =>
    expect(await clara.db.collectionRecords.toArray()).toMatchObject([{ key: 'a', closed: true }]),
  )
})

test('a flood of records takes few transactions, so that history sync can go on', async () => {
  const { anna, chat } = await twoMembers()
  const { intake } = anna.service.collections
  const transactions = vi.spyOn(anna.db, 'transaction')
  // Hands a record straight to the intake, without relay or encryption, so that the count holds
  // only the cost of receiving. The id and time must be the same in the event's binding and in the
  // envelope.
  const receive = (key: string) => {
    const [id, ts] = [opaqueId(), nowMicroseconds()]
    const fields = { owner: anna.did, name: 'pins', key, body: body(1) }
    const event = bindEnvelope(buildValueEvent(anna.did, fields), { chatId: chat, id, ts })
    return intake.receiveValue(chat, { v: 3, id, c: chat, ts, e: '' }, event)
  }
  // All calls start before any is awaited, which gives the intake the chance to store them in
  // groups.
  await Promise.all(Array.from({ length: 100 }, (_, n) => receive(`${n}`)))
  expect(Object.keys(await read(anna, chat, anna.did))).toHaveLength(100)
  // With fewer than 50 transactions for 100 records, more than two share one on average.
  expect(transactions.mock.calls.length).toBeLessThan(50)
})

test('a flood of declarations takes few transactions, and only the newest are kept', async () => {
  const { anna, boris, chat } = await twoMembers()
  const { collections } = boris.service
  const transactions = vi.spyOn(boris.db, 'transaction')
  const list = { owner: anna.did, name: 'x.list', description: PINS }
  const declare = (title: string) => {
    const binding = { chatId: chat, id: opaqueId(), ts: nowMicroseconds() }
    const event = bindEnvelope(buildDeclarationEvent(anna.did, { ...list, title }), binding)
    return collections.intake.receiveDeclaration(chat, binding.id, event)
  }
  // The calls start in order, so the titles 0 to 199 get their times in that order and 199 is the
  // newest.
  await Promise.all(Array.from({ length: 200 }, (_, n) => declare(`${n}`)))
  expect(transactions.mock.calls.length).toBeLessThan(50)
  // Of the 200 declarations of this one list 50 stay, so a member cannot fill the table by
  // declaring again and again.
  expect(await boris.db.collectionDeclarations.count()).toBe(50)
  expect(await collections.collection(chat, anna.did, 'x.list')).toMatchObject({ title: '199' })
})

test('declarations that arrive together are logged together', async () => {
  const { boris, mallory, chat } = await chatWithHostile()
  const list = { owner: mallory.did, name: 'x.list', description: PINS }
  const declare = (title: string) =>
    mallory.seal(buildDeclarationEvent(mallory.did, { ...list, title }))
  // Sealed in advance, so that the injections below can all start together.
  const flood = await Promise.all(Array.from({ length: 100 }, (_, n) => declare(`${n}`)))
  const transactions = vi.spyOn(boris.db, 'transaction')
  await Promise.all(flood.map((event) => inject(boris, event)))
  expect(transactions.mock.calls.length).toBeLessThan(50)
  await until(async () =>
    expect(await boris.service.collections.collection(chat, mallory.did, 'x.list')).toMatchObject({
      title: '99',
    }),
  )
  // In Dexie, bulkGet gives undefined for an id that it does not find. The check thus demands that
  // each of the 100 events was logged, also those that a newer title has replaced.
  expect(await boris.db.rawEvents.bulkGet(flood.map(({ id }) => id))).not.toContain(undefined)
})

test('renames and deletes a list that was last changed on a device with a fast clock', async () => {
  const anna = await ChatClient.named('anna')
  const chat = await anna.create()
  const lists = new CollectionsClient(
    new LocalClient(contractDeps(anna.service, () => anna.avatar)),
  )
  const list = await lists.create(chat, { kind: 'playlist', title: 'Road', w: 'm' })
  // Ten minutes in microseconds.
  const ahead = 600_000_000
  // Moves the stored time ahead, as if the list had been declared on a device whose clock runs
  // fast. A change made now would then look older than what it changes.
  await anna.db.collectionDeclarations.toCollection().modify(({ declaration }) => {
    declaration.sat! += ahead
  })
  await lists.rename(chat, list, 'Train')
  expect(await lists.lists(chat)).toMatchObject([{ title: 'Train' }])
  // The deletion has to prevail over the rename, which itself had to prevail over the time ahead.
  await lists.deleteList(chat, list)
  expect(await lists.lists(chat)).toEqual([])
})

test('members write into the collections of a creator whose join their history limit has erased', async () => {
  const { anna, boris, chat } = await twoMembers({ encryptionMode: 'basic', inviteMode: 'open' })
  // Takes away the messages from which boris could tell that anna ever joined.
  await boris.db.messagesView.clear()
  // The periods are cached, so without this step boris would go on using the join that has just
  // been erased.
  boris.service.state.membershipPeriods.invalidate(chat)
  // The owner of the collection is the member whose join is gone, and yet the write must be
  // accepted by both.
  await write(boris, chat, anna.did, 'a', 1)
  await untilAll([anna, boris], chat, anna.did, { a: 1 })
})

test('adds an item to a new list also if the user now speaks in the chat as another identity', async () => {
  const { service, avatar, addIdentity } = await Writer.named('anna')
  const creation = {
    encryptionMode: 'basic',
    inviteMode: 'open',
    creatorAvatarId: avatar.id,
  } as const
  const { chatId } = await service.createChatWithGenesis({
    chatName: 'Tea',
    chatType: 'group',
    ...creation,
  })
  const work = await addIdentity('work')
  // The second identity has to be a member of the chat before the user can speak as it there.
  await service.inviteOwnAvatar(chatId, work.id)
  await service.ensureIntroduced(work, chatId)
  // From here on the service acts as work, while the chat still has the first identity as its
  // creator.
  await switchIdentity(service, work)

  const lists = new CollectionsClient(new LocalClient(contractDeps(service, () => work)))
  const list = await lists.create(chatId, { kind: 'playlist', title: 'Road', w: 'm' })
  await lists.add(chatId, list, { y: 'file', i: 'song' })
  // The item must land in the list of the identity that made it. A mix-up of the two owners would
  // leave this list empty.
  expect(await lists.items(chatId, list)).toHaveLength(1)
})
