import { chatsOf, linkForPasses } from '@test/support/folders/folder-passes'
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
    const run = await linkForPasses(service, chats, folder.bridge, { id, chatId })
    return { ...folder, chatId, run }
  }
  return { db, service, avatar, chats, linkFolder }
}
