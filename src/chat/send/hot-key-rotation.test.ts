/*
 * Plays hot key rotation through with test clients on one relay, and judges it by what the other
 * side receives. The first test makes building fail for two of three chats, so that one identity
 * is known by different hot keys in different chats, then rotates again and expects a single key
 * everywhere. The second lets a tablet write while only the phone holds the new key, and hands the
 * key over afterwards.
 */
import { expect, it, vi } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { phoneTabletAndBoris } from '@test/support/chat/group'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { adoptHotKeys } from '@/keys/identity/hot-key-handoff'
import { followSeatHotKey } from '@/keys/identity/hot-key-lifecycle'
import type { HotKeyEntry } from '@/keys/ports'
import { buildTransportAndRawEvent } from './build-event'

vi.mock('./build-event', { spy: true })

it('keeps sending in chats that missed a hot key rotation, and completes the next rotation there', async () => {
  const relay = await testRelay()
  const [anna, boris] = (await Promise.all(
    ['anna', 'boris'].map((name) => ChatClient.named(name, relay)),
  )) as [ChatClient, ChatClient]
  // The order matters: chats[0] is the one whose rotation will succeed, while the other basic chat
  // and the enhanced one will miss it.
  const chats: string[] = []
  for (const encryptionMode of ['basic', 'basic', 'enhanced'] as const) {
    const chat = await anna.create({ encryptionMode, inviteMode: 'closed' })
    await anna.admit(boris, chat)
    await until(async () => expect(await boris.members(chat)).toHaveLength(2))
    chats.push(chat)
  }

  const { service, avatar } = anna
  const expectHeard = async (text: string) => {
    for (const chat of chats) {
      await anna.say(chat, text)
      await until(async () => expect((await boris.messages(chat)).at(-1)).toMatchObject({ text }))
    }
  }

  // The real builder is fetched past the mock, because calling the spied one from its own
  // replacement would recurse.
  const building = vi.mocked(buildTransportAndRawEvent)
  const { buildTransportAndRawEvent: build } =
    await vi.importActual<typeof import('./build-event')>('./build-event')
  building.mockImplementation(async (context, message) => {
    if (message.chatId !== chats[0]) throw new Error('The page was closed')
    return build(context, message)
  })
  // An empty object matches any refusal, but the array lengths must agree, so exactly two chats
  // have to be refused.
  expect(await anna.rotateHotKey()).toMatchObject({ published: [chats[0]], refused: [{}, {}] })
  building.mockRestore()
  // At this point chats[0] knows the new key and the other two still know the old one, yet all
  // three must deliver.
  await expectHeard('Tea?')

  expect(await anna.rotateHotKey()).toMatchObject({ refused: [] })
  await expectHeard('Coffee?')
  const key = await service.keys.hotKeys.publicKey(avatar.id)
  for (const chat of chats)
    await until(async () =>
      expect(await boris.service.verifier.getPublicKey(chat, anna.did)).toBe(key),
    )
})

it('holds messages on a second device until it receives the rotated hot key', async () => {
  const relay = await testRelay()
  const { phone, tablet, boris, chat } = await phoneTabletAndBoris(relay)

  // Passed to the rotation and later to the tablet's adoption, this array carries the keys between
  // the devices.
  const entries: HotKeyEntry[] = []
  await phone.rotateHotKey(entries)
  const key = await phone.service.keys.hotKeys.publicKey(phone.avatar.id)
  // Without this wait the tablet might write before it has heard of the rotation, and its message
  // would not depend on the missing key.
  await until(async () =>
    expect(await tablet.service.verifier.getPublicKey(chat, phone.did)).toBe(key),
  )
  await tablet.say(chat, 'Tea?')
  const { coldKeys: cold, keyStore: store, hotKeyPending: pending } = tablet.service.keys
  const dependencies = { db: tablet.db, cold, store, pending }
  await adoptHotKeys(dependencies, phone.avatar, entries)
  await followSeatHotKey(dependencies, phone.avatar)
  // The array must match in length too, so the held message has to arrive exactly once.
  await until(async () => expect(await boris.messages(chat)).toMatchObject([{ text: 'Tea?' }]))
})
