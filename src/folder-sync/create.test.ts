/*
 * Runs whole folder syncs, from a linked folder to the chat's log or the files on disk, against
 * simulated chats and folders. Most tests link a picked folder through `linkPicked`, change files
 * or links, and then wait with `until`, because passes go on after the call that caused them has
 * resolved. Where a test awaits `runAll` itself, it can check the outcome directly. The recorded
 * shell calls show when a folder is watched, released or forgotten.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createPhoneFolders, folderUriOf } from '@dev/shell/phone-folders'
import { randomUuid } from '@/base/uuid'
import { ChatDatabase } from '@/storage/database'
import { SharedFiles } from '@test/support/folders/shared-files'
import { SyncedFolder } from '@test/support/folders/synced-folder'
import { until } from '@test/support/until'
import { androidFolderAccess } from './access/android-folder-access'
import type { FolderAccess } from './access/folder-access'
import { createFolderSync } from './create'
import type { FolderSyncDeps } from './ports'

const text = (content: string, name: string) => new File([content], name, { type: 'text/plain' })

async function folderSync(deps: FolderSyncDeps, folder: SyncedFolder, access?: FolderAccess) {
  const sync = createFolderSync({
    db: new ChatDatabase(`test-${randomUuid()}`),
    deps,
    access: access ?? folder.access,
  })!
  // Registered before the start, so the sync is also stopped if starting it or the test itself
  // fails.
  onTestFinished(() => sync.stop())
  await sync.start()
  const methods = () => folder.folders.calls.map(({ method }) => method)
  return { sync, methods, picked: { uri: folder.path, label: 'Shared' } }
}

it('leaves what a new folder holds, until the rules for sending change', async () => {
  const [chat, folder] = [new SharedFiles(), await SyncedFolder.create()]
  const { sync, picked } = await folderSync(chat.seenBy('anna'), folder)
  await folder.put('old.txt', 'old')
  // `sendExisting` is not set, so old.txt is recorded as already present and only files that come
  // later are sent.
  await sync.linkPicked('chat', picked, { direction: 'toChat' })
  await folder.put('new.txt', 'new')
  await until(() => expect(chat.log).toEqual(['anna sends new.txt']))

  const [link] = await sync.links.all()
  // Rules for the other direction do not touch that record, so old.txt must still stay unsent
  // after a full run.
  await sync.setRules(link!.id, 'toFolder', { maxSizeBytes: 1 })
  await sync.service.runAll()
  expect(chat.log).toHaveLength(1)
  // New rules for sending drop the record, and old.txt now counts as a file to send. The pass runs
  // in the background, hence the wait.
  await sync.setRules(link!.id, 'toChat', { onlyKinds: ['document'] })
  await until(() => expect(chat.log).toEqual(['anna sends new.txt', 'anna sends old.txt']))
})

it('watches a folder as long as a running link uses it, and then gives up the permission', async () => {
  const [chat, folder] = [new SharedFiles(), await SyncedFolder.create()]
  const { sync, methods, picked } = await folderSync(chat.seenBy('anna'), folder)
  await sync.linkPicked('one', picked, { direction: 'both' })
  await sync.linkPicked('two', picked, { direction: 'both' })
  await until(() => expect(methods()).toContain('watch'))
  const [one, two] = await sync.links.all()
  await sync.unlink(one!.id)
  // The second link still needs the folder. `unlink` awaits the update of the watches, so this can
  // be checked at once.
  expect(methods()).not.toContain('unwatch')
  await sync.setEnabled(two!.id, false)
  await until(() => expect(methods()).toContain('unwatch'))
  // A disabled link ends the watch but keeps the permission, because the link still exists and can
  // be enabled again.
  expect(methods()).not.toContain('forget')
  await sync.unlink(two!.id)
  expect(methods()).toContain('forget')
  // The two links share one watch, and the updates in between must not have started another.
  expect(methods().filter((method) => method === 'watch')).toHaveLength(1)
})

it('sends each file once if a folder is linked to the same chat twice', async () => {
  const [chat, folder] = [new SharedFiles(), await SyncedFolder.create()]
  const { sync, picked } = await folderSync(chat.seenBy('anna'), folder)
  // The links differ in id and direction but share chat and folder, so two passes could find the
  // same new file.
  for (const direction of ['both', 'toChat'] as const)
    await sync.linkPicked('chat', picked, { direction })
  await folder.put('new.txt', 'new')
  await sync.service.runAll()
  expect(chat.log).toEqual(['anna sends new.txt'])
})

it('shows a withdrawn permission, and repairs it when the folder is chosen again', async () => {
  const [chat, folder] = [new SharedFiles(), await SyncedFolder.create()]
  const { sync, picked } = await folderSync(chat.seenBy('anna'), folder)
  await sync.linkPicked('chat', picked, { direction: 'both' })
  // Takes the permission away behind the app's back. The sync learns of it only when it compares
  // its links with the granted folders.
  folder.folders.granted.clear()
  await sync.refreshAccess()
  const [link] = await sync.links.all()
  expect(link).toMatchObject({ accessLost: true })
  folder.folders.setPick(folder.path)
  // The same folder is picked again, which must clear the mark and let files flow without a new
  // link.
  await sync.relink(link!.id)
  expect((await sync.links.get(link!.id))!.accessLost).toBeUndefined()
  await folder.put('new.txt', 'new')
  await until(() => expect(chat.log).toEqual(['anna sends new.txt']))
})

it('gives each folder of a phone its own bytes when two get a file of the same name', async () => {
  const folder = await SyncedFolder.create()
  const { plugin } = createPhoneFolders(folder.disk, folder.folders)
  const chats = new Map([
    ['1', new SharedFiles()],
    ['2', new SharedFiles()],
  ])
  const seen = (chatId: string) => chats.get(chatId)!.seenBy('anna')
  // The two file calls go to the chat that is asked about. Everything else is answered by the
  // first chat.
  const deps: FolderSyncDeps = {
    ...seen('1'),
    getChatFiles: (chatId) => seen(chatId).getChatFiles(chatId),
    downloadFile: (fileId, chatId) => seen(chatId).downloadFile(fileId, chatId),
  }
  const { sync } = await folderSync(deps, folder, androidFolderAccess(plugin))
  // The two files have the same name and length but differ in every byte, so any mixing of their
  // contents shows.
  const contentOf = (digit: string) => digit.repeat(3_000_000)
  for (const [chatId, chat] of chats) {
    await chat.send('boris', text(contentOf(chatId), 'film.txt'))
    const path = await folder.folders.create(chatId)
    folder.folders.granted.add(path)
    // Stores the links directly, without `linkPicked`, so nothing is seeded and no first pass is
    // started there. The permission that a pick would bring is therefore added by hand above.
    await sync.links.add({ id: chatId, chatId, folderUri: folderUriOf(path), folderLabel: chatId })
  }
  await sync.service.runAll()
  for (const chatId of chats.keys()) {
    // Asking for a folder of the same name again gives the path of the one made above.
    const film = join(await folder.folders.create(chatId), 'film.txt')
    expect(await readFile(film, 'utf8')).toBe(contentOf(chatId))
  }
})
