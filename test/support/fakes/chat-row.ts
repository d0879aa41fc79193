import type { ChatRow } from '@/client/contract/types'

/** A row of the chat list: a chat that nobody has written in yet, unless `facts` say otherwise. */
export const fakeChatRow = (
  { id, title }: Pick<ChatRow, 'id' | 'title'>,
  facts: Partial<ChatRow> = {},
): ChatRow => ({
  id,
  chatId: id,
  title,
  name: title,
  lastMessagePreview: '',
  unreadCount: 0,
  mutedUntil: 0,
  isPinned: false,
  isStickerPack: false,
  ...facts,
})
