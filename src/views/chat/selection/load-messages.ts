import type { MessageRow } from '@/chat/lists/chat-message-cache'
import type { ContractClient } from '@/client/contract/types'
import { sortByOrderKey } from '@/storage/messages/order'
import { loadedMessage } from '@/stores/chat/loaded-messages'
import { messageById } from '../../messages/parts/reply-text'
import { isSelectable } from '../../messages/rules/message-kinds'

/**
 * Returns messages by id in timeline order, fetching those that have left the loaded window.
 * Missing and deleted messages are left out.
 */
export async function loadMessages(
  facade: Pick<ContractClient, 'watch'>,
  chatId: string,
  ids: readonly string[],
): Promise<MessageRow[]> {
  const messages: MessageRow[] = []
  for (const id of ids) {
    const message = loadedMessage(chatId, id) ?? (await messageById(facade, chatId, id))
    if (message && isSelectable(message)) messages.push(message)
  }
  sortByOrderKey(messages)
  return messages
}
