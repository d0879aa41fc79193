/*
 * Drives one long chat between browser clients through a relay, and checks after each disturbance
 * that the remaining members settle on one message list. The phases share the chat and build on
 * each other: later steps reuse message ids from earlier ones and count from lists captured
 * before, so they cannot be reordered alone. Evidence comes from two sides, the clients' own state
 * read in their pages and the frames that the relay recorded. Callbacks passed to `do` run in the
 * page against its global `engine`, so outer values reach them as arguments.
 */
import { expect } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { sleep } from '@/base/sleep'
import { type EngineClient, test, until } from './support/engines'

/** Waits until all clients list the same messages, with no duplicates and none pending. */
async function agreed(chatId: string, clients: readonly EngineClient[]) {
  let lists: Awaited<ReturnType<EngineClient['messages']>>[] = []
  await until(async () => {
    lists = await Promise.all(clients.map((each) => each.messages(chatId)))
    for (const list of lists) expect(list).toEqual(lists[0])
    // A message with a status is represented by that status instead of its id. For example, one
    // settled message and two pending ones give a set of 2 for 3 entries, so the attempt already
    // fails on size.
    const ids = lists[0]!.map(({ id, status }) => status ?? id)
    expect(new Set(ids).size).toBe(ids.length)
    expect(ids).not.toContain('pending')
  })
  return lists[0]!
}

/** Returns the types of the events that a client sent to the relay, in order. */
async function sentKinds(relay: Relay, chatId: string, client: EngineClient): Promise<string[]> {
  // The relay's record supplies the ids and their order, and the client's own database supplies
  // the types. `bulkGet` answers in the order of its keys, and `flatMap` drops ids that have no
  // row.
  const ids = relay.frames
    .filter(({ dir, chat, type, client: name }) =>
      Boolean(dir === 'in' && chat === chatId && type === 'envelope' && name === client.name),
    )
    .map(({ id }) => id)
  return client.do(
    async (sent) =>
      (await engine.db.rawEvents.bulkGet(sent)).flatMap((row) => row?.envelopeType ?? []),
    ids,
  )
}

/** Returns a frame's text together with the decoded form of any base64 in it. */
function readable(text: string): string {
  // Runs of eight or more characters count as base64, so long ordinary words are decoded too. That
  // only adds noise to the search. "plain text" would travel as "cGxhaW4gdGV4dA==", which the bare
  // frame text would not reveal.
  const decoded = [...text.matchAll(/[\w+/]{8,}={0,2}/g)].map(([part]) =>
    Buffer.from(part, 'base64').toString(),
  )
  return [text, ...decoded].join('\n')
}

test('clients stay in sync through edits, a removal, disconnects and reordered delivery', async ({
  relay,
  client,
}) => {
  const [anna, boris] = [await client('anna'), await client('boris')]

  // Anna creates a group, Boris joins.
  const chat = await anna.create({
    chatName: 'Чай',
    chatType: 'group',
    encryptionMode: 'enhanced',
  })
  await until(async () => expect(await sentKinds(relay, chat, anna)).toEqual(['G', 'J']))
  expect(await anna.members(chat)).toMatchObject([{ did: anna.did, isCreator: true }])
  await anna.admit(boris, chat)
  await until(async () => {
    const members = await anna.members(chat)
    expect(members).toHaveLength(2)
    expect(await boris.members(chat)).toEqual(members)
    const row = await boris.do((id) => engine.db.chats.get(id), chat)
    expect(row).toMatchObject({ name: 'Чай', encryptionMode: 'enhanced' })
    expect(row).not.toHaveProperty('assemblyMissing')
  })

  // Both write at once.
  const first = await anna.say(chat, 'Чаю? 🫖')
  await agreed(chat, [anna, boris])
  // `Promise.all` returns the ids by position, whichever message is sent first. The order in the
  // chat is not fixed, so the checks below use the count (1 + 4 = 5) and membership.
  const [, second, third] = await Promise.all([
    anna.say(chat, 'plain text'),
    boris.say(chat, 'С лимоном', { to: first, quote: 'Чаю?' }),
    boris.say(chat, 'и с сахаром'),
    anna.say(chat, 'one more'),
  ])
  const talk = await agreed(chat, [anna, boris])
  expect(talk).toHaveLength(5)
  expect(talk).toContainEqual({ id: second, from: boris.did, text: 'С лимоном', quote: 'Чаю?' })

  // Boris edits, deletes and reacts.
  await boris.do(([id]) => engine.service.editMessage(id!, 'С мятой'), [second])
  await boris.do(([id]) => engine.service.deleteMessage(id!), [third])
  // The edit replaces a text and the deletion takes one message out of the list, so 5 becomes 4.
  await until(async () => {
    const seen = await anna.messages(chat)
    expect(seen).toHaveLength(4)
    expect(seen).toContainEqual(expect.objectContaining({ text: 'С мятой', isEdited: true }))
  })
  const reactions = (each: EngineClient) =>
    each.do(async (id) => (await engine.db.getReactionsForChat(id)).map(({ emoji }) => emoji), chat)
  const react = (verb: 'addReaction' | 'removeReaction') =>
    boris.do(([how, chatId, id]) => engine.service.reactionService[how](chatId, id, '🦊'), [
      verb,
      chat,
      first,
    ] as const)
  await react('addReaction')
  // The reaction must have reached Anna before it is removed. Otherwise the wait for an empty list
  // could pass before anything had arrived.
  await until(async () => expect(await reactions(anna)).toEqual(['🦊']))
  await react('removeReaction')
  await until(async () => expect(await reactions(anna)).toEqual([]))
  const beforeReload = await agreed(chat, [anna, boris])
  await Promise.all([anna.open(), boris.open()])
  expect(await agreed(chat, [anna, boris])).toEqual(beforeReload)

  // No plaintext reaches the relay.
  const frames = relay.frames.map(({ text }) => readable(text)).join('\n')
  for (const secret of ['Чай', 'Чаю', 'лимоном', 'мятой', 'Ёлкина', 'plain text', '🦊'])
    expect(frames.includes(secret), secret).toBe(false)

  // Vera joins and is then removed.
  const vera = await client('vera')
  await anna.admit(vera, chat)
  for (const each of [boris, vera])
    await until(async () => expect(await each.members(chat)).toHaveLength(3))
  const hello = await vera.say(chat, 'Hello from Vera')
  await until(async () => expect((await vera.messages(chat)).at(-1)).toMatchObject({ id: hello }))
  await agreed(chat, [anna, boris])
  await anna.do(([chatId, did]) => engine.service.removeParticipant(chatId, did), [
    chat,
    vera.did,
  ] as const)
  // The next message must not be written until both events of the removal have gone out, because
  // the check below depends on Vera being unable to open it.
  await until(async () => {
    const kinds = await sentKinds(relay, chat, anna)
    expect(kinds.slice(-2)).toEqual(['R', 'CK'])
  })
  const secret = await anna.say(chat, 'Now we are alone')
  expect((await agreed(chat, [anna, boris])).at(-1)).toMatchObject({ id: secret })
  // Waiting for the frame on its way to Vera gives the `false` below its meaning: the envelope was
  // delivered to her, and her keys did not open it.
  const { text } = await relay.seen({ client: 'vera', dir: 'out', id: secret })
  const opened = await vera.do(
    ([envelope, chatId]) =>
      engine.service.keys.envelopes.opensMetadata(JSON.parse(envelope), chatId),
    [text, chat] as const,
  )
  expect(opened).toBe(false)
  await vera.say(chat, 'I am still here')
  // Absence alone would hold before anything was delivered. Anna's later message gives the check a
  // point in the chat to wait for.
  await anna.say(chat, 'Are we?')
  const without = await agreed(chat, [anna, boris])
  expect(without.at(-1)).toMatchObject({ text: 'Are we?' })
  expect(without.filter(({ text: words }) => words === 'I am still here')).toEqual([])

  // Boris is disconnected for a while, and both keep writing.
  relay.client('boris').cut({ abrupt: true, outMs: 5000 })
  const offline: string[] = []
  for (const words of ['one', 'two', 'three'])
    offline.push(await boris.say(chat, `offline ${words}`))
  // Both changes target messages written during the cut, so they have to take effect along with
  // messages that were themselves held up.
  await boris.do(([id]) => engine.service.editMessage(id!, 'offline 2'), [offline[1]])
  await boris.do(([id]) => engine.service.deleteMessage(id!), [offline[2]])
  for (let each = 1; each <= 5; each++) await anna.say(chat, `online ${each}`)
  const after = await agreed(chat, [anna, boris])
  // Three offline messages less the deleted one, plus five online, make 7.
  expect(after).toHaveLength(without.length + 7)
  expect(after).toContainEqual(expect.objectContaining({ id: offline[1], text: 'offline 2' }))

  // Boris writes while offline, closes the page and reopens it.
  relay.client('boris').cut({ abrupt: true, outMs: 3000 })
  const kept = [await boris.say(chat, 'kept one'), await boris.say(chat, 'kept two')]
  await boris.do(([id]) => engine.service.editMessage(id!, 'changed without a relay'), [second])
  await react('addReaction')
  // Leaving the page discards what it held in memory, so the messages, the edit and the reaction
  // made during the cut have to survive in storage.
  await boris.page.goto('about:blank')
  const missed = await anna.say(chat, 'while you were away')
  await boris.open()
  const all = await agreed(chat, [anna, boris])
  expect(all.map(({ id }) => id)).toEqual(expect.arrayContaining([...kept, missed]))
  const changed = { id: second, text: 'changed without a relay' }
  expect(all).toContainEqual(expect.objectContaining(changed))
  await until(async () => expect(await reactions(anna)).toEqual(['🦊']))

  // Messages arrive out of order, and then again after a reconnect.
  relay.set({ replayMs: 600_000 })
  // Each envelope to Boris gets a delay of up to 500 ms, so a later one can overtake an earlier
  // one, and an edit can arrive before its message. The returned function lifts the rule.
  const shuffled = relay.rule({ client: 'boris', type: 'envelope' }, { delay: [0, 500] })
  const words = await Promise.all(
    Array.from({ length: 12 }, (_, at) => anna.say(chat, `shuffled ${at}`)),
  )
  await anna.do(([id]) => engine.service.editMessage(id!, 'edited at once'), [words[3]])
  await anna.do(([id]) => engine.service.deleteMessage(id!), [words[5]])
  await agreed(chat, [anna, boris])
  // Only frames recorded after this point can prove the repeat, since the same message already
  // went out to Boris once.
  const beforeReplay = relay.frames.length
  relay.client('boris').cut()
  const replayed = expect.objectContaining({ client: 'boris', dir: 'out', id: words.at(-1) })
  await until(() => expect(relay.frames.slice(beforeReplay)).toContainEqual(replayed))
  // The lists agree already, so the next check could pass at once. The pause gives the rest of the
  // repeated, delayed frames time to arrive and show any duplicates.
  await sleep(3000)
  const last = await agreed(chat, [anna, boris])
  shuffled()
  // Twelve messages less the deleted one make 11. The repeated delivery must add nothing.
  expect(last).toHaveLength(all.length + 11)
  expect(last).toContainEqual(expect.objectContaining({ text: 'edited at once', isEdited: true }))
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})
