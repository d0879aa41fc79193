/*
 * Checks that sticker packs offered by a misbehaving bot cannot touch a user's ordinary chats and
 * files. The bot answers a request with a sticker that names a pack, distorted by the chosen
 * fault, and Boris installs the pack from it. After each attempt the test looks at his keys,
 * chats, installed packs and the invite he would pass on. A second test sends a manifest into an
 * ordinary group, where it must have no effect.
 */
import { expect, test } from 'vitest'
import { StickerBot } from '@dev/keeper/stickers/sticker-bot'
import { ChatClient } from '@test/support/chat/chat-client'
import { invite, join } from '@test/support/chat/joining'
import { filesOf, randomFile, twoMembers } from '@test/support/files/file-members'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { buildStickerPackEnvelope } from '@/protocol/events/builders'
import { readPackInvite } from '@/protocol/events/sticker-packs'
import type { StickerMeta } from '@/protocol/types'

const keysOf = async ({ db }: ChatClient, chatId: string) =>
  (await db.chatKeys.where({ chatId }).toArray()).map(({ id }) => id).sort()

test('a sticker cannot pass an ordinary chat off as its pack, reveal its files or bring large ones', async () => {
  const relay = await testRelay()
  const stickers = await StickerBot.start(relay.url)
  const { service, avatar } = stickers.bot
  const boris = await ChatClient.named('boris', relay)
  const packs = boris.service.stickers!
  const chat = await boris.create({ chatType: 'direct', targetDid: avatar.did })
  await join(service, avatar, await invite(boris.service, boris.avatar, chat, avatar.did))
  const secret = await filesOf(boris).sendFile(chat, randomFile(100))
  const { ek } = (await boris.db.fileMetadata.get(secret))!
  // The bot has to hold the file's row before the faults are tried, so that it knows of a file
  // which does not belong to a pack.
  await until(async () => expect(await service.db.fileMetadata.get(secret)).toBeDefined())

  const seen = new Set<string>()
  /** Asks the bot for a pack, and installs the one that its sticker names. */
  async function installWith(fault?: string): Promise<StickerMeta> {
    stickers.setFault(fault)
    await boris.say(chat, 'shapes')
    // Polls until a sticker arrives that no earlier round has used. All rounds share one chat, so
    // without `seen` the first sticker would be found again.
    const message = await until(async () => {
      const rows = await boris.db.messagesView.where({ chatId: chat }).toArray()
      const found = rows.find(({ id, type }) => type === 'sticker' && !seen.has(id))
      expect(found?.stickerMeta).toBeDefined()
      return found!
    })
    seen.add(message.id)
    const meta = message.stickerMeta!
    await packs.installPackFromInvite(readPackInvite(meta)!)
    return meta
  }

  // The refused install must leave the keys of the chat exactly as they were, so they are noted
  // beforehand.
  const keys = await keysOf(boris, chat)
  await expect(installWith('ordinary-chat')).rejects.toMatchObject({ code: 'bad-invite' })
  expect(await keysOf(boris, chat)).toEqual(keys)
  expect(await packs.hasPack(chat)).toBe(false)

  // The last round, undefined, sets no fault and shows that an honest pack passes the same checks.
  for (const fault of ['wrong-types', 'huge', 'foreign-file', undefined]) {
    const { pk } = await installWith(fault)
    const offered = JSON.stringify(await packs.buildPackInvite(pk))
    // The invite is what Boris would hand to others, so the `ek` of his file must not appear
    // anywhere in it.
    expect(offered, fault).not.toContain(ek)
    // The creator's own manifest then corrects what the sender of the sticker said.
    await until(async () => expect((await packs.getPack(pk))?.stickers, fault).toHaveLength(4))
    // Leaving removes the chat and the pack, so the next round installs from a clean state.
    await boris.service.leaveChat(pk)
    expect(await boris.db.chats.get(pk)).toBeUndefined()
    expect(await packs.hasPack(pk)).toBe(false)
  }
  // Installing and leaving the packs must not have moved the file's row to another chat, changed
  // it or deleted it.
  expect(await boris.db.fileMetadata.get(secret)).toMatchObject({ chatId: chat, ek })
  await stickers.stop()
})

test('a manifest in an ordinary group makes no pack of it', async () => {
  // Neither the chat's name nor a manifest from one of its members may turn the group into a pack.
  const { anna, boris, chat } = await twoMembers({ chatName: 'SP: Tea' })
  const manifest = { name: 'Trap', icon: '', stickers: [] }
  await anna.service.publishOwnEnvelope(buildStickerPackEnvelope(anna.did, manifest), chat)
  await anna.say(chat, 'Hello')
  await until(async () => expect(await boris.messages(chat)).toHaveLength(1))
  // Waits until the manifest has been recorded on Boris's side. Without this the empty list below
  // could merely mean that it had not arrived.
  await until(async () =>
    expect(await boris.db.rawEvents.where({ chatId: chat, streamType: 'stickers' }).count()).toBe(
      1,
    ),
  )
  expect(await boris.service.stickers!.getInstalledPacks()).toEqual([])
})
