import { FolderLinkTable } from '@/folder-sync/links/folder-link-table'
import { chatsOf, folderPasses } from '@test/support/folders/folder-passes'
import { memoryFolder } from './memory-folder'
import { createGroup, offlineMember } from './offline-member'

/** Creates a user without a relay, who can link folders that live in the page. */
export async function folderOwner() {
  const anna = await offlineMember('anna')
  const { db, service, avatar } = anna
  const chats = chatsOf(service, () => avatar)

  /** Links an empty folder to a new chat. Its passes run only when asked. */
  async function linkFolder(id: string) {
    const chatId = await createGroup(anna, id)
    const folder = memoryFolder()
    await new FolderLinkTable(db).add({ id, chatId, folderUri: '/shared', folderLabel: id })
    const runLink = folderPasses(service, chats, folder.bridge)
    return { ...folder, chatId, run: () => runLink(id) }
  }
  return { db, service, avatar, chats, linkFolder }
}
