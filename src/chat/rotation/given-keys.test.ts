import { expect, it } from 'vitest'
import type { ChatClient } from '@test/support/chat/chat-client'
import { untilAllRead } from '@test/support/chat/group'
import { chatWithHostile, inject } from '@test/support/chat/hostile'
import { until } from '@test/support/until'
import { exportRawKey, generateChatKey } from '@/keys/epochs/chat-key-records'
import { buildChatKeyGive } from '@/protocol/contact/knock-messages'

const HOUR = 3_600_000

/** Hands a member a chat key that nobody else has, as if she had requested it. */
async function giveMadeUpKey(chat: string, from: string, to: ChatClient, version: number) {
  const key = async (type: 'meta' | 'content') =>
    exportRawKey(await generateChatKey(), chat, version, type)
  const give = buildChatKeyGive(chat, await key('meta'), await key('content'))
  expect(await to.service.chatKeyAsk()!.onGive(from, give)).toBe('taken')
}

const currentVersion = async ({ service }: ChatClient, chat: string) =>
  (await service.keys.chatKeys.getCurrentMetaKey(chat))!.version

it.each([
  ['a newer', () => Date.now() + HOUR],
  ['an older', () => 2],
  ['the same', (own: number) => own],
])('neither writes under a made-up key of %s epoch, nor keeps guests out for it', async (_, of) => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  await anna.service.rotateChatKey(chat, 'test')
  await until(async () =>
    expect(await currentVersion(boris, chat)).toBe(await currentVersion(anna, chat)),
  )
  const { chatKeys } = boris.service.keys
  const epoch = await chatKeys.currentEpochForAnswer(chat)
  // Of two keys with one version, the one with the greater id used to be preferred.
  for (let count = 0; count < 5; count++)
    await giveMadeUpKey(chat, mallory.did, boris, of(epochVersion(epoch!.meta)))
  expect(await chatKeys.currentEpochForAnswer(chat)).toEqual(epoch)
  expect(await boris.service.chatKeyAsk()!.deps.mayGive(chat, anna.did, epoch!)).toBe(true)
  await boris.say(chat, 'Hello')
  await untilAllRead(chat, [anna, boris], ['Hello'])
})

const epochVersion = (text: string) => (JSON.parse(text) as { version: number }).version

it('stops writing under a given key once the member who announced it is removed', async () => {
  const { chat, anna, boris, mallory } = await chatWithHostile()
  const version = Date.now() + HOUR
  await giveMadeUpKey(chat, mallory.did, boris, version)
  // She leaves all others out, so nobody finds the key in her announcement.
  await inject(boris, await mallory.seal({ T: 'CK', S: mallory.did, nv: version }))
  expect(await currentVersion(boris, chat)).toBe(version)

  await anna.service.removeParticipant(chat, mallory.did)
  await until(async () =>
    expect(await currentVersion(boris, chat)).toBe(await currentVersion(anna, chat)),
  )
  await boris.say(chat, 'Alone')
  await untilAllRead(chat, [anna, boris], ['Alone'])
})
