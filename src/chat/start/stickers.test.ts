/*
 * Tests sticker packs from end to end, with several clients that talk through one test relay. A
 * typical run creates a pack, sends one of its stickers to a shared chat, installs the pack from
 * the invite in that message, and then edits or uninstalls it. Since devices catch up in the
 * background, the helpers poll until the expected state is there instead of checking once. The
 * harder cases interrupt a step on purpose, by a failing write, a closed page or a stopped relay.
 */
import { randomBytes } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { AccountDevice } from '@test/support/chat/account-device'
import { ChatClient } from '@test/support/chat/chat-client'
import { chatOf, filesOf, sha256, twoMembers, untilRow } from '@test/support/files/file-members'
import { untilQuiet } from '@test/support/chat/group'
import { switchIdentity } from '@test/support/fakes/chat-ports'
import { makeIdentity } from '@test/support/identity'
import { until } from '@test/support/until'
import { buildStickerPackEnvelope } from '@/protocol/events/builders'
import { readPackInvite } from '@/protocol/events/sticker-packs'
import type { StickerMeta } from '@/protocol/types'
import { ensureLocalUser } from '@/storage/user/local-user'

/**
 * The bytes are random so that no two stickers share a content hash. Otherwise the count of stored
 * chunks could not be compared with the count of stickers.
 */
const picture = () => ({
  webpBlob: new Blob([randomBytes(2000)], { type: 'image/webp' }),
  thumbBase64: randomBytes(30).toString('base64'),
  width: 512,
  height: 256,
})

const packsOf = (client: ChatClient) => client.service.stickers!

const createPack = (client: ChatClient, name: string, count: number) =>
  packsOf(client).createPack({
    name,
    stickers: Array.from({ length: count }, picture),
    poolSlug: 'dev',
    creatorAvatarId: client.avatar.id,
  })

/** Waits for the newest sticker message of a chat. */
const untilSticker = (client: ChatClient, chatId: string) =>
  until(async () => {
    // A failed expectation makes the wait try again, so a chat without a sticker message is no
    // error yet.
    const message = (await client.db.messagesView.where({ chatId }).toArray()).findLast(
      ({ type }) => type === 'sticker',
    )
    expect(message?.stickerMeta).toBeDefined()
    return message as typeof message & { stickerMeta: StickerMeta; fileRefs: string[] }
  })

const install = async (client: ChatClient, meta: StickerMeta) =>
  packsOf(client).installPackFromInvite(readPackInvite(meta)!)

/**
 * Waits until the client has the pack under this name, with this many stickers and with their
 * pictures stored. The check expects one available chunk per sticker, which holds because the test
 * pictures are small.
 */
const untilPack = (client: ChatClient, chatId: string, name: string, count: number) =>
  until(async () => {
    const pack = await packsOf(client).getPack(chatId)
    expect({ name: pack?.name, count: pack?.stickers.length }).toEqual({ name, count })
    const hashes = pack!.stickers.flatMap(({ chunks }) => chunks)
    expect(await client.db.fileChunks.filterAvailable(hashes)).toHaveLength(count)
    return pack!
  })

// Boris gets the pack from Anna, follows her edit, and then passes it on to Clara while Anna is
// away.
test('a pack travels with its stickers, also from somebody who has only installed it', async () => {
  const { relay, anna, boris, chat } = await twoMembers()
  const { packChatId, pack } = await createPack(anna, 'Cats', 3)
  await anna.service.sendStickerMessage(packChatId, pack.stickers[1]!.id, chat)
  const { stickerMeta, fileRefs } = await untilSticker(boris, chat)
  // The picture can be downloaded from the chat alone, before the pack is installed.
  expect(await sha256(await filesOf(boris).downloadFile(fileRefs[0]!, chat))).toBeDefined()
  await untilRow(boris, fileRefs[0]!, { downloadStatus: 'complete' })

  await install(boris, stickerMeta)
  await untilPack(boris, packChatId, 'Cats', 3)

  // Of three stickers the last two are kept and two are added, which makes the four expected
  // below.
  await packsOf(anna).updatePack({
    packChatId,
    name: 'Wild cats',
    keepStickerIds: pack.stickers.slice(1).map(({ id }) => id),
    newStickers: [picture(), picture()],
  })
  await untilPack(boris, packChatId, 'Wild cats', 4)

  // An edit may arrive after a later one.
  const late = buildStickerPackEnvelope(anna.did, { name: 'Kittens', icon: '', stickers: [] })
  // The time 1 is older than that of any real edit, so this manifest must lose against the one
  // already applied.
  await packsOf(boris).handleStickerPackManifest(late, packChatId, 1)
  await untilPack(boris, packChatId, 'Wild cats', 4)

  // With Anna paused, Clara can get the keys, the manifest and the pictures only by way of Boris.
  relay.client('anna').pause()
  const clara = await ChatClient.named('clara', relay)
  const other = await chatOf([boris, clara], { encryptionMode: 'basic', inviteMode: 'open' })
  const known = await packsOf(boris).getPack(packChatId)
  // Index 3 exists only since the edit, as the pack began with three stickers. So the sticker that
  // Boris sends is one he received through the update.
  await boris.service.sendStickerMessage(packChatId, known!.stickers[3]!.id, other)
  await install(clara, (await untilSticker(clara, other)).stickerMeta)
  await untilPack(clara, packChatId, 'Wild cats', 4)
})

test('an edit is signed by the identity that made the pack, and a failed one changes nothing', async () => {
  const { anna } = await twoMembers()
  const { packChatId, pack } = await createPack(anna, 'Cats', 2)
  const work = await makeIdentity(anna.db, 'work', anna.service.keys.keyStore)
  // The current identity is now another one than the pack's creator, and the edit must go through
  // all the same.
  await switchIdentity(anna.service, work)
  const keepStickerIds = pack.stickers.slice(1).map(({ id }) => id)
  await packsOf(anna).updatePack({ packChatId, keepStickerIds, name: 'Dogs', newStickers: [] })
  await untilPack(anna, packChatId, 'Dogs', 1)

  // Only the next write fails. The edit must reject with that very error, and the pack must keep
  // its name and its single sticker instead of becoming 'Birds' with two.
  vi.spyOn(anna.service.collections, 'write').mockRejectedValueOnce(new Error('refused'))
  const edit = { packChatId, keepStickerIds, name: 'Birds', newStickers: [picture()] }
  await expect(packsOf(anna).updatePack(edit)).rejects.toThrow('refused')
  await untilPack(anna, packChatId, 'Dogs', 1)
})

test("an edit keeps what the user's other device has changed since it was begun", async () => {
  const { anna } = await twoMembers()
  const { packChatId, pack } = await createPack(anna, 'Cats', 2)
  const keepStickerIds = pack.stickers.map(({ id }) => id)
  // Plays the part of the other device, though it runs on the same client: it renames the pack and
  // raises it from two stickers to three.
  const elsewhere = { packChatId, keepStickerIds, name: 'Dogs', newStickers: [picture()] }
  await packsOf(anna).updatePack(elsewhere)

  // Passing the pack as it was when editing began lets the service tell changes from leftovers.
  // The name 'Cats' equals the old one, so it is no change and 'Dogs' stays. One old sticker is
  // dropped and one is added, while the sticker from elsewhere survives: 3 - 1 + 1 = 3.
  const edit = { packChatId, name: 'Cats', newStickers: [picture()], edited: pack }
  await packsOf(anna).updatePack({ ...edit, keepStickerIds: keepStickerIds.slice(1) })
  await untilPack(anna, packChatId, 'Dogs', 3)
})

test('an edit that a closed page has only begun is finished by the next one', async () => {
  const { anna, boris, chat } = await twoMembers()
  const { packChatId, pack } = await createPack(anna, 'Cats', 2)
  await anna.service.sendStickerMessage(packChatId, pack.stickers[1]!.id, chat)
  await install(boris, (await untilSticker(boris, chat)).stickerMeta)
  await untilPack(boris, packChatId, 'Cats', 2)

  const keepStickerIds = pack.stickers.slice(1).map(({ id }) => id)
  const edit = { packChatId, keepStickerIds, name: 'Dogs', newStickers: [picture(), picture()] }
  // The fuse blows in place of the collection write, which cuts the client off in the middle of
  // the edit.
  vi.spyOn(anna.service.collections, 'write').mockImplementation(async () => anna.fuse.blow())
  // Not awaited, because the edit is cut short. The blown fuse is the signal to go on.
  void packsOf(anna).updatePack(edit)
  await anna.fuse.blown
  // The restarted client has to finish the edit by itself, since nobody calls updatePack again:
  // one kept sticker and two new ones make three.
  await untilPack(await anna.restart(), packChatId, 'Dogs', 3)
  await untilPack(boris, packChatId, 'Dogs', 3)
})

test('an uninstalled pack stays away until it is installed again, and then has missed nothing', async () => {
  const { relay, anna, boris, chat } = await twoMembers()
  const { packChatId, pack } = await createPack(anna, 'Cats', 2)
  await anna.service.sendStickerMessage(packChatId, pack.stickers[0]!.id, chat)
  const { stickerMeta } = await untilSticker(boris, chat)
  await install(boris, stickerMeta)
  await untilPack(boris, packChatId, 'Cats', 2)

  await boris.service.leaveChat(packChatId)
  // The edit happens while Boris has no pack, so he must not get it now but has to find it after
  // reinstalling.
  const edit = { packChatId, keepStickerIds: pack.stickers.map(({ id }) => id) }
  await packsOf(anna).updatePack({ ...edit, name: 'Dogs', newStickers: [picture()] })
  const reloaded = await boris.restart()
  // Checking for absence makes sense only once traffic has settled. Before that, the pack could
  // still come back with a late packet.
  await untilQuiet(relay)
  expect(await packsOf(reloaded).getInstalledPacks()).toEqual([])
  expect(await reloaded.db.chats.get(packChatId)).toBeUndefined()

  // The old invite still works, and leads to the edited pack: two kept stickers and one new.
  await install(reloaded, stickerMeta)
  await untilPack(reloaded, packChatId, 'Dogs', 3)
  relay.client('boris').cut({ outMs: 1000 })
  // The kept ids are those of the two original stickers, so the one added for 'Dogs' goes and two
  // remain. The edit is made while Boris is cut off, and must reach him afterwards.
  await packsOf(anna).updatePack({ ...edit, name: 'Birds', newStickers: [] })
  await untilPack(reloaded, packChatId, 'Birds', 2)
})

test('a pack that is uninstalled while its manifest is being applied stays away', async () => {
  const { anna, boris, chat } = await twoMembers()
  const { packChatId, pack } = await createPack(anna, 'Cats', 2)
  await anna.service.sendStickerMessage(packChatId, pack.stickers[0]!.id, chat)
  await install(boris, (await untilSticker(boris, chat)).stickerMeta)
  await untilPack(boris, packChatId, 'Cats', 2)
  // The manifest below is made in Anna's name, so Boris should know her as the creator before it
  // is applied.
  await until(async () =>
    expect((await packsOf(boris).getPack(packChatId))?.creatorDid).toBe(anna.did),
  )

  // The unusual file id marks the manifest: the spy below recognizes the lookup that belongs to
  // it.
  const sticker = { ...pack.stickers[0]!, fileId: 'dog' }
  const manifest = buildStickerPackEnvelope(anna.did, {
    name: 'Dogs',
    icon: '',
    stickers: [sticker],
  })
  // Milliseconds times 1000 would be the present in microseconds. Twice that lies far ahead, so
  // the manifest cannot be dropped as outdated.
  const muchLater = Date.now() * 2000
  // Runs for the reader first and then for the creator, since leaving differs between them.
  for (const client of [boris, anna]) {
    const { db, service } = client
    const { fileMetadata } = db
    // The real method is bound before the spy replaces it. Looked up later, it would be the spy
    // itself and call itself forever.
    const bulkGet = fileMetadata.bulkGet.bind(fileMetadata) as (ids: string[]) => Promise<unknown>
    let hasLeft = false
    vi.spyOn(fileMetadata, 'bulkGet').mockImplementation((async (ids: string[]) => {
      // Background tasks look up files too.
      if (!ids.includes(sticker.fileId)) return bulkGet(ids)
      // Leaving here puts the uninstall between the start of the handling and its writes, which is
      // the moment under test.
      await service.leaveChat(packChatId)
      hasLeft = true
      return []
    }) as never)
    await packsOf(client).handleStickerPackManifest(manifest, packChatId, muchLater)
    // Proves that the manifest got as far as the lookup and the uninstall really happened in the
    // middle of it.
    expect(hasLeft).toBe(true)
    expect(await packsOf(client).hasPack(packChatId)).toBe(false)
  }
})

test('a pack made without a connection is published later, and can be uninstalled by its creator', async () => {
  const { relay, anna, boris, chat } = await twoMembers()
  // From here to the restart of the relay everything has to work from local storage: making the
  // pack, reading its stickers and sending one.
  await relay.stop()
  const { packChatId, pack } = await createPack(anna, 'Cats', 2)
  expect(pack.stickers).toHaveLength(2)
  await anna.service.sendStickerMessage(packChatId, pack.stickers[0]!.id, chat)
  await relay.start()
  const { stickerMeta } = await untilSticker(boris, chat)
  await install(boris, stickerMeta)
  await untilPack(boris, packChatId, 'Cats', 2)

  await anna.service.leaveChat(packChatId)
  expect(await packsOf(anna).getInstalledPacks()).toEqual([])
  // The creator comes back through the invite from her own message, the same one that Boris used.
  await install(anna, stickerMeta)
  await untilPack(anna, packChatId, 'Cats', 2)
  const [sticker] = pack.stickers
  const change = { packChatId, name: 'Dogs', keepStickerIds: [sticker!.id], newStickers: [] }
  // Being listed again is not enough for an edit: she has to be known as the creator first.
  await until(async () =>
    expect((await packsOf(anna).getPack(packChatId))?.creatorDid).toBe(anna.did),
  )
  await packsOf(anna).updatePack(change)
  await untilPack(boris, packChatId, 'Dogs', 1)
})

test('a pack whose pictures cannot be stored leaves no chat behind', async () => {
  const anna = await ChatClient.named('anna')
  // Every upload fails, so createPack cannot finish. The error must reach the caller, and no chat
  // row may remain from the attempt.
  vi.spyOn(filesOf(anna), 'sendFile').mockRejectedValue(new Error('The disk is full'))
  await expect(createPack(anna, 'Cats', 2)).rejects.toThrow('The disk is full')
  expect(await anna.db.chats.toArray()).toEqual([])
})

test("the account's other device gets the packs that were made or installed on the first", async () => {
  const { relay, anna, chat } = await twoMembers()
  const { packChatId, pack } = await createPack(anna, 'Cats', 2)
  await anna.service.sendStickerMessage(packChatId, pack.stickers[0]!.id, chat)
  // Phone and laptop are two devices of one account, while Anna is somebody else, whose pack the
  // phone installs.
  const phone = await AccountDevice.named('phone', relay)
  const laptop = await phone.device('laptop', relay)
  const own = await createPack(phone.client, 'Dogs', 1)
  await install(phone.client, (await untilSticker(anna, chat)).stickerMeta)
  // Pushes collection changes out every half second on both devices, so that the waits below do
  // not depend on the service's own timing.
  const flush = setInterval(() => {
    for (const { client } of [phone, laptop]) void client.service.collections.flush()
  }, 500)
  await untilPack(laptop.client, own.packChatId, 'Dogs', 1)
  await untilPack(laptop.client, packChatId, 'Cats', 2)
  // Goes the opposite way: the laptop edits a pack that was made on the phone, and the phone has
  // to follow.
  await packsOf(laptop.client).updatePack({
    packChatId: own.packChatId,
    name: 'Wolves',
    keepStickerIds: [own.pack.stickers[0]!.id],
    newStickers: [],
  })
  await untilPack(phone.client, own.packChatId, 'Wolves', 1)

  // The laptop keeps the pack for some seconds, and its snapshot lists the pack's chat.
  await phone.client.service.leaveChat(packChatId)
  const { db } = laptop.client
  // The language serves as a marker. Once the phone shows 'ru', it has taken in the laptop's
  // snapshot, and only then does the absence of the pack prove anything.
  await db.updateLocalUserSettings((await ensureLocalUser(db)).id, { language: 'ru' })
  await laptop.account.vault.saveVaultToAllBuddies()
  // The laptop must still have the pack after saving. Otherwise the snapshot might not have listed
  // it, and the test would show nothing.
  expect(await packsOf(laptop.client).hasPack(packChatId)).toBe(true)
  await until(async () => expect(await phone.settings()).toMatchObject({ language: 'ru' }))
  await untilQuiet(relay)
  expect(await packsOf(phone.client).hasPack(packChatId)).toBe(false)
  expect(await phone.client.db.chats.get(packChatId)).toBeUndefined()

  // Uninstalling an own pack closes the creator's seat in it, which is also the laptop's.
  await phone.client.service.leaveChat(own.packChatId)
  await until(async () => expect(await packsOf(laptop.client).hasPack(own.packChatId)).toBe(false))
  // Taking the seat again on the phone must bring the pack back on the laptop too, with the name
  // from the last edit.
  await phone.client.service.returnToChat(own.packChatId)
  await untilPack(laptop.client, own.packChatId, 'Wolves', 1)
  clearInterval(flush)
})
