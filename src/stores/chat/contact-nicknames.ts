import type { ChatRow } from '@/client/contract/types'
import type { Nicknames } from '../contacts'

/** The copies made for each set of nicknames, so that an unchanged row keeps its identity. */
const copies = new WeakMap<Nicknames, WeakMap<ChatRow, ChatRow>>()

/** Puts contacts' nicknames into the titles of direct chats and the senders of last messages. */
export function withNicknames(rows: readonly ChatRow[], nicknames: Nicknames): readonly ChatRow[] {
  if (!nicknames.size) return rows
  const known = copies.get(nicknames) ?? new WeakMap<ChatRow, ChatRow>()
  copies.set(nicknames, known)
  return rows.map((row) => {
    const copy = known.get(row) ?? withNickname(row, nicknames)
    known.set(row, copy)
    return copy
  })
}

function withNickname(row: ChatRow, nicknames: Nicknames): ChatRow {
  const { type, peer = '', lastMessage } = row
  const title = type === 'direct' && nicknames.get(peer)
  const author = nicknames.get(lastMessage?.authorId ?? '')
  if (!title && !author) return row
  return {
    ...row,
    ...(title && { title }),
    ...(author && { lastMessageSenderName: author, lastMessage: { ...lastMessage, author } }),
  }
}
