import { expect, it, vi } from 'vitest'
import { ChatClient } from '../../../test/chat-client'
import { testRelay } from '../../../test/relay-client'

/** Waits until all show the same messages, so many of them. */
const agree = (chat: string, clients: readonly ChatClient[], count: number) =>
  vi.waitFor(
    async () => {
      const lists = await Promise.all(clients.map((client) => client.messages(chat)))
      for (const list of lists) expect(list.map(({ text }) => text)).toHaveLength(count)
      for (const list of lists) expect(list).toEqual(lists[0])
    },
    { timeout: 20_000, interval: 100 },
  )

it('a gap in a quiet chat closes by itself', { timeout: 60_000 }, async () => {
  const relay = await testRelay()
  const names = ['anna', 'boris', 'vera']
  const all = await Promise.all(names.map((name) => ChatClient.named(name, relay)))
  const [anna, boris, vera] = all as [ChatClient, ChatClient, ChatClient]
  const chat = await anna.create({ encryptionMode: 'basic', inviteMode: 'closed' })
  await anna.say(chat, 'before you came')
  for (const guest of [boris, vera]) await anna.admit(guest, chat)
  await agree(chat, all, 1)

  relay.client('vera').cut({ abrupt: true, outMs: 1500 })
  await anna.say(chat, 'one')
  await boris.say(chat, 'two')
  await agree(chat, all, 3)
})
