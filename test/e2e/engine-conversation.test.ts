import { expect } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { type Client, test, until } from './support/engines'

/** Waits until all see the same messages, each once and none still to be sent. */
async function agreed(chatId: string, clients: readonly Client[], withinMs?: number) {
  let lists: Awaited<ReturnType<Client['messages']>>[] = []
  await until(async () => {
    lists = await Promise.all(clients.map((each) => each.messages(chatId)))
    for (const list of lists) expect(list).toEqual(lists[0])
    const ids = lists[0]!.map(({ id, status }) => status ?? id)
    expect(new Set(ids).size).toBe(ids.length)
    expect(ids).not.toContain('pending')
  }, withinMs)
  return lists[0]!
}

/** The kinds of events that the relay took from a client, in their order. */
async function sentKinds(relay: Relay, chatId: string, client: Client): Promise<string[]> {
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

/** All texts in a frame, also those that are only encoded. */
function readable(text: string): string {
  const decoded = [...text.matchAll(/[\w+/]{8,}={0,2}/g)].map(([part]) =>
    Buffer.from(part, 'base64').toString(),
  )
  return [text, ...decoded].join('\n')
}

test('people talk', async ({ relay, client }) => {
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
  const [, second, third] = await Promise.all([
    anna.say(chat, 'plain text'),
    boris.say(chat, 'С лимоном', { to: first, quote: 'Чаю?' }),
    boris.say(chat, 'и с сахаром'),
    anna.say(chat, 'one more'),
  ])
  const talk = await agreed(chat, [anna, boris])
  expect(talk).toHaveLength(5)
  expect(talk).toContainEqual({ id: second, from: boris.did, text: 'С лимоном', quote: 'Чаю?' })

  // Boris changes his mind.
  await boris.do(([id]) => engine.service.editMessage(id!, 'С мятой'), [second])
  await boris.do(([id]) => engine.service.deleteMessage(id!), [third])
  await until(async () => {
    const seen = await anna.messages(chat)
    expect(seen).toHaveLength(4)
    expect(seen).toContainEqual(expect.objectContaining({ text: 'С мятой', isEdited: true }))
  })
  const reactions = (each: Client) =>
    each.do(async (id) => (await engine.db.getReactionsForChat(id)).map(({ emoji }) => emoji), chat)
  const react = (verb: 'addReaction' | 'removeReaction') =>
    boris.do(([how, chatId, id]) => engine.service.reactionService[how](chatId, id, '🦊'), [
      verb,
      chat,
      first,
    ] as const)
  await react('addReaction')
  await until(async () => expect(await reactions(anna)).toEqual(['🦊']))
  await react('removeReaction')
  await until(async () => expect(await reactions(anna)).toEqual([]))
  const beforeReload = await agreed(chat, [anna, boris])
  await Promise.all([anna.open(), boris.open()])
  expect(await agreed(chat, [anna, boris])).toEqual(beforeReload)

  // The relay learns nothing of it.
  const frames = relay.frames.map(({ text }) => readable(text)).join('\n')
  for (const secret of ['Чай', 'Чаю', 'лимоном', 'мятой', 'Ёлкина', 'plain text', '🦊'])
    expect(frames.includes(secret), secret).toBe(false)

  // Somebody comes and is removed again.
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
  await until(async () => {
    const kinds = await sentKinds(relay, chat, anna)
    expect(kinds.slice(-2)).toEqual(['R', 'CK'])
  })
  const secret = await anna.say(chat, 'Now we are alone')
  expect((await agreed(chat, [anna, boris])).at(-1)).toMatchObject({ id: secret })
  const { text } = await relay.seen({ client: 'vera', dir: 'out', id: secret })
  const opened = await vera.do(
    ([envelope, chatId]) =>
      engine.service.keys.envelopes.opensMetadata(JSON.parse(envelope), chatId),
    [text, chat] as const,
  )
  expect(opened).toBe(false)
  await vera.say(chat, 'I am still here')
  await anna.say(chat, 'Are we?')
  const without = await agreed(chat, [anna, boris])
  expect(without.at(-1)).toMatchObject({ text: 'Are we?' })
  expect(without.filter(({ text: words }) => words === 'I am still here')).toEqual([])

  // Boris loses the relay for a while, and both go on writing.
  relay.client('boris').cut({ abrupt: true, outMs: 5000 })
  const offline: string[] = []
  for (const words of ['one', 'two', 'three'])
    offline.push(await boris.say(chat, `offline ${words}`))
  await boris.do(([id]) => engine.service.editMessage(id!, 'offline 2'), [offline[1]])
  await boris.do(([id]) => engine.service.deleteMessage(id!), [offline[2]])
  for (let each = 1; each <= 5; each++) await anna.say(chat, `online ${each}`)
  const after = await agreed(chat, [anna, boris], 20_000)
  expect(after).toHaveLength(without.length + 7)
  expect(after).toContainEqual(expect.objectContaining({ id: offline[1], text: 'offline 2' }))

  // He writes without a relay, closes the page and opens it again.
  relay.client('boris').cut({ abrupt: true, outMs: 3000 })
  const kept = [await boris.say(chat, 'kept one'), await boris.say(chat, 'kept two')]
  await boris.do(([id]) => engine.service.editMessage(id!, 'changed without a relay'), [second])
  await react('addReaction')
  await boris.page.goto('about:blank')
  const missed = await anna.say(chat, 'while you were away')
  await boris.open()
  const all = await agreed(chat, [anna, boris], 20_000)
  expect(all.map(({ id }) => id)).toEqual(expect.arrayContaining([...kept, missed]))
  const changed = { id: second, text: 'changed without a relay' }
  expect(all).toContainEqual(expect.objectContaining(changed))
  await until(async () => expect(await reactions(anna)).toEqual(['🦊']))

  // A whole conversation comes out of order, and then once more.
  const shuffled = relay.rule({ client: 'boris', type: 'envelope' }, { delay: [0, 500] })
  const words = await Promise.all(
    Array.from({ length: 12 }, (_, at) => anna.say(chat, `shuffled ${at}`)),
  )
  await anna.do(([id]) => engine.service.editMessage(id!, 'edited at once'), [words[3]])
  await anna.do(([id]) => engine.service.deleteMessage(id!), [words[5]])
  await agreed(chat, [anna, boris])
  relay.client('boris').cut()
  await new Promise((later) => setTimeout(later, 3000))
  const last = await agreed(chat, [anna, boris], 20_000)
  shuffled()
  expect(last).toHaveLength(all.length + 11)
  expect(last).toContainEqual(expect.objectContaining({ text: 'edited at once', isEdited: true }))
  expect([...anna.complaints, ...boris.complaints]).toEqual([])
})
