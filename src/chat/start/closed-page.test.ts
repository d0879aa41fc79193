import { expect, it } from 'vitest'
import type { Relay } from '@dev/relay/relay'
import { ChatClient } from '@test/support/chat/chat-client'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'

const texts = async (client: ChatClient, chat: string) =>
  (await client.messages(chat)).map(({ text, status }) => status ?? text)

/** What a client is about to do, and the checks for after it was closed midway and restarted. */
interface Story {
  client: ChatClient
  act: () => Promise<unknown>
  expectSound: (restarted: ChatClient) => Promise<void>
}

/**
 * Plays a story once for every write of its action, closing the client just before that write.
 * Returns the number of writes.
 */
async function closeAtEveryWrite(tell: (relay: Relay) => Promise<Story>): Promise<number> {
  for (let write = 1; ; write++) {
    const relay = await testRelay()
    const { client, act, expectSound } = await tell(relay)
    client.fuse.blowAtWrite(write)
    await Promise.race([act(), client.fuse.blown])
    const isPastLastWrite = !client.fuse.isBlown
    await expectSound(await client.restart()).catch((cause: unknown) => {
      throw new Error(`Unsound after closing at write ${write}`, { cause })
    })
    if (isPastLastWrite) return write - 1
  }
}

it('delivers a message once, wherever its sender is closed', async () => {
  const writes = await closeAtEveryWrite(async (relay) => {
    const anna = await ChatClient.named('anna', relay)
    const boris = await ChatClient.named('boris', relay)
    const chat = await anna.create()
    await anna.admit(boris, chat)
    await until(async () =>
      expect(await anna.db.getJoinedIntroduction(chat, '', boris.did)).toBeDefined(),
    )
    return {
      client: anna,
      act: () => anna.say(chat, 'Tea?'),
      async expectSound(restarted) {
        for (const each of [restarted, boris])
          await until(async () => expect(await texts(each, chat)).toEqual(['Tea?']))
      },
    }
  })
  expect(writes).toBeGreaterThan(1)
})
