import { localStorageKeys } from '@/platform/local-storage'
import { takePageNote } from '@/platform/tabs/page-notes'
import { isRecord } from '@/protocol/encoding'
import type { ChatContext } from '../chat-context'
import { requireFileService, UNFINISHED_BATCH_PREFIX, whenKeysOpen } from './files'

/**
 * Deletes the files that closed pages had announced, but not yet named in a message. The user is told
 * that the batch was not sent, while the other members would find these files among the chat's media.
 */
export async function deleteUnfinishedBatches(context: ChatContext): Promise<void> {
  for (const key of localStorageKeys(UNFINISHED_BATCH_PREFIX)) {
    const note = await takePageNote(key)
    if (!isRecord(note) || !Array.isArray(note.ids)) continue
    const chatId = String(note.chatId)
    await whenKeysOpen(context, chatId)
    for (const id of note.ids) await requireFileService(context).sendFileDeleted(String(id), chatId)
  }
}
