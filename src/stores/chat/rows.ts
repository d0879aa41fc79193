import type { ChatRow } from '@/client/contract/types'
import { normalizeChatType } from '@/protocol/codes'
import type { OpenChat } from './context'

const CHAT_TYPES: readonly unknown[] = ['direct', 'group', 'channel']

/** What is known of a chat before and after the list tells of it. */
type ChatFacts = Partial<
  Pick<
    ChatRow,
    | 'title'
    | 'name'
    | 'type'
    | 'classKnown'
    | 'avatar'
    | 'pictureFile'
    | 'encryptionMode'
    | 'inviteMode'
  >
>

export const openChatRow = (rows: readonly ChatRow[], id: string): ChatRow | undefined =>
  rows.find((row) => row.id === id)

/** Whether the form of the chat is certain. */
export const chatClassConfirmed = (row: ChatFacts | undefined): boolean =>
  row?.classKnown ?? CHAT_TYPES.includes(row?.type)

export function openChatOf(id: string, row: ChatFacts, name = 'Chat'): OpenChat {
  const { avatar, pictureFile, encryptionMode, inviteMode, type } = row
  return {
    id,
    name: row.title || row.name || name,
    type: normalizeChatType(type),
    formKnown: chatClassConfirmed(row),
    avatar,
    pictureFile,
    encryptionMode,
    inviteMode,
  }
}

/** Whether the row says something else than the open chat shows. */
export function openChatChanged(open: OpenChat, row: ChatFacts): boolean {
  const next = openChatOf(open.id, row, open.name)
  return (Object.keys(next) as (keyof OpenChat)[]).some((name) => next[name] !== open[name])
}
