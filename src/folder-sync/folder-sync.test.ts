/*
 * Checks folder sync from end to end with support clients and folders. The first test links the
 * folders of three members to one chat and compares what arrives in them. The second runs passes
 * by hand over a single folder, cuts the page off at a later write in each round, then restarts it
 * and checks that the chat, its collection and the folder agree.
 */
import { expect, it } from 'vitest'
import { ChatClient } from '@test/support/chat/chat-client'
import { filesOf, twoMembers } from '@test/support/files/file-members'
import { chatsOf, folderPasses } from '@test/support/folders/folder-passes'
import { compareFolders, SyncedFolder } from '@test/support/folders/synced-folder'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { FolderLinkTable } from './links/folder-link-table'

it('brings a tree of files to other members, also to one who joins later', async () => {
  // Only a basic chat shows its history to new members.
  const { relay, anna, boris, chat } = await twoMembers({
    encryptionMode: 'basic',
    inviteMode: 'closed',
  })
  const [from, to, late] = [
    await SyncedFolder.create(),
    await SyncedFolder.create(),
    await SyncedFolder.create(),
  ]
  await from.link(anna, chat)
  await to.link(boris, chat)
  await from.put('notes.txt', 'notes')
  await from.put('empty', '')
  await from.put('Фото/Лето 2024/пляж.txt', 'sand')
  await until(() => compareFolders(from, to))
  // The device opens a received file where it lies in the folder.
  await until(async () => {
    const copies = await boris.db.vaultFiles.toArray()
    const names = copies.map(({ path }) => path.slice(to.path.length + 1))
    expect(names.sort()).toEqual(await to.names())
  })

  // This file enters through the chat and not through a folder, so both linked folders have to
  // receive it. With the three files put earlier, it makes up the four names awaited below.
  await filesOf(boris).sendFile(chat, new File(['by hand'], 'letter.txt'))
  const carol = await ChatClient.named('carol', relay)
  await anna.admit(carol, chat)
  await late.link(carol, chat)
  for (const folder of [from, to, late])
    await until(async () => expect(await folder.names()).toHaveLength(4))
  await compareFolders(from, to)
  await compareFolders(from, late)
  expect(await late.read('letter.txt')).toBe('by hand')
})

it('sends and writes each file once, whenever the page is closed', async () => {
  // The loop has no upper bound of its own. Round 1 cuts the page off at the first write, round 2
  // at the second, and the first round whose fuse stays whole ends it.
  for (let write = 1; ; write++) {
    const folder = await SyncedFolder.create()
    const link = { id: 'link', folderUri: folder.path, folderLabel: 'shared' }
    const client = await ChatClient.named('anna')
    // Builds the passes anew for the given page, so that the run after the restart does not reuse
    // the objects of the interrupted one.
    const passesOf = (page: ChatClient) => {
      const chats = chatsOf(page.service, () => page.avatar)
      return folderPasses(page.service, chats, folder.bridgeFor(page))
    }
    const chatId = await client.create()
    await filesOf(client).sendFile(chatId, new File(['by hand'], 'letter.txt'))
    await client.db.fileMetadata.toCollection().modify({ createdAt: new Date(0) })
    await new FolderLinkTable(client.db).add({ ...link, chatId })
    await folder.put('notes.txt', 'notes')

    client.fuse.blowAtWrite(write)
    // An interrupted pass may never settle, so the race also ends when the fuse blows.
    await Promise.race([passesOf(client)('link'), client.fuse.blown])
    // Noted before the restart, so that it speaks of the first pass alone. The checks below still
    // run in the last round, where nothing was interrupted.
    const isPastLastWrite = !client.fuse.isBlown
    const restarted = await client.restart()
    const run = passesOf(restarted)
    // The first pass may find the letter too fresh to tell whether it is whole.
    for (let pass = 0; pass < 3; pass++) {
      // A pass with nothing to wait for gives no `dueAt`. The default of 0 then makes the delay
      // negative, so the next pass need not wait.
      const { dueAt = 0 } = await run('link')
      await sleep(dueAt - Date.now())
    }
    const names = ['letter.txt', 'notes.txt']
    const files = await filesOf(restarted).getChatFiles(chatId)
    const values = await restarted.db.collectionValues.toArray()
    const found = [
      files.map(({ name }) => name),
      values.map(({ key }) => key),
      await folder.names(),
    ]
    // Each list must hold exactly the two names: a file sent or written twice would show as an
    // additional entry, a lost one as a gap.
    expect(
      found.map((each) => each.sort()),
      `after write ${write}`,
    ).toEqual([names, names, names])
    if (isPastLastWrite) break
  }
})
