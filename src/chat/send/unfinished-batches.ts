import { localStorageKeys, readLocalStorageJson } from '@/platform/local-storage'
import { awaitPageNote } from '@/platform/tabs/page-notes'
import { isRecord } from '@/protocol/encoding'
import type { ChatContext } from '../chat-context'
import { UNFINISHED_BATCH_PREFIX } from './files'
import { whenKeysOpen } from './when-keys-open'

/**
 * Deletes the files that closed pages had announced, but not yet named in a message, and those of
 * messages that were deleted there. The user is told that the batch was not sent or that the message is
 * gone, while the other members would find these files among the chat's media.
 */
export async function deleteUnfinishedBatches(context: ChatContext): Promise<void> {
  const batches = localStorageKeys(UNFINISHED_BATCH_PREFIX)
  await Promise.all(batches.map((key) => deleteUnfinishedBatch(context, key)))
}

async function deleteUnfinishedBatch(context: ChatContext, key: string): Promise<void> {
  const batch = readLocalStorageJson(key)
  if (!isRecord(batch) || !Array.isArray(batch.ids)) return
  const chatId = String(batch.chatId)
  const service = await context.fileServiceReady.when()
  // Before the note is taken, because this page may be closed while the keys are locked.
  await whenKeysOpen(context, chatId)
  if (!(await awaitPageNote(key))) return
  for (const id of batch.ids) await service.sendFileDeleted(String(id), chatId)
}
