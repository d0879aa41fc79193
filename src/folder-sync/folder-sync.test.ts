import { expect, it } from 'vitest'
import { twoMembers } from '@test/support/files/file-members'
import { compareFolders, SyncedFolder } from '@test/support/folders/synced-folder'
import { until } from '@test/support/until'

it('brings a tree of files to another member', async () => {
  const { anna, boris, chat } = await twoMembers()
  const [from, to] = [await SyncedFolder.create(), await SyncedFolder.create()]
  await from.link(anna, chat)
  await to.link(boris, chat)
  await from.put('notes.txt', 'notes')
  await from.put('empty', '')
  await from.put('Фото/Лето 2024/пляж.txt', 'sand')
  await until(() => compareFolders(from, to))
  expect(await to.names()).toHaveLength(3)
})
