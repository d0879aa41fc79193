/*
 * Rotates Anna's hot key while two of her three chats fail to publish it, then rotates again
 * without the failure. After both rotations Boris must still read her in all three chats, and at
 * the end his copy of her key must match the current one.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '../../../test/chat-client'
import { testRelay } from '../../../test/relay-client'
import { until } from '../../../test/until'
import { rotateOwnHotKey } from '../../keys/hot-key-rotation'

it('chats that were not told of a new own key still hear its owner, and take the next one', async () => {
  const relay = await testRelay()
  const [anna, boris] = (await Promise.all(
    ['anna', 'boris'].map((name) => ChatClient.named(name, relay)),
  )) as [ChatClient, ChatClient]
  const chats: string[] = []
  for (const encryptionMode of ['basic', 'basic', 'enhanced'] as const) {
    const chat = await anna.create({ encryptionMode, inviteMode: 'closed' })
    await anna.admit(boris, chat)
    await until(async () => expect(await boris.members(chat)).toHaveLength(2))
    chats.push(chat)
  }

  const { service, avatar, db } = anna
  const { coldKeys: cold, hotKeys: hot, avatarKeys, hotKeyPending, keyStore } = service.keys
  const surroundings = { db, cold, hot, publicKeys: avatarKeys, pending: hotKeyPending }
  const personalState = () => ({ publishHotKey: async () => true })
  const rotate = () =>
    rotateOwnHotKey(avatar, service.publishHotKeyRotation, undefined, {
      ...surroundings,
      store: keyStore,
      personalState,
    })
  const expectHeard = async (text: string) => {
    for (const chat of chats) {
      await anna.say(chat, text)
      await until(async () => expect((await boris.messages(chat)).at(-1)).toMatchObject({ text }))
    }
  }

  // Taken before the spy replaces the method, so that the mock can still build the real event for
  // the first chat.
  const build = service.buildTransportAndRawEvent
  const building = vi.spyOn(service, 'buildTransportAndRawEvent')
  building.mockImplementation(async (message) => {
    if (message.chatId !== chats[0]) throw new Error('The page was closed')
    return build(message)
  })
  // The mock throws for the second and third chats, so one chat is published and two are refused.
  // The rotation itself must still resolve instead of failing as a whole.
  expect(await rotate()).toMatchObject({ published: [chats[0]], refused: [{}, {}] })
  building.mockRestore()
  await expectHeard('Tea?')

  expect(await rotate()).toMatchObject({ refused: [] })
  await expectHeard('Coffee?')
  // Read after the second rotation, so a chat that skipped the first key must have moved straight
  // on to this one.
  const key = await hot.publicKey(avatar.id)
  for (const chat of chats)
    await until(async () =>
      expect(await boris.service.verifier.getPublicKey(chat, anna.did)).toBe(key),
    )
})
