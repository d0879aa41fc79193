import type { ChatRow } from '@/client/contract/types'
import { translate } from '@/locales'
import { normalizeChatType } from '@/protocol/codes'
import type { OpenChat } from './types'

const CHAT_TYPES: readonly unknown[] = ['direct', 'group', 'channel']

/** The chat fields available from either a chat list row or a stored chat record. */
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

/** Whether the user still takes part in the chat: they have neither left it nor been removed. */
export const isMemberOf = ({ leftAt, isRemoved }: Pick<ChatRow, 'leftAt' | 'isRemoved'>): boolean =>
  !leftAt && !isRemoved

/** Whether earlier messages of the chat may still arrive on this device. */
export const awaitsHistory = (
  row: Pick<ChatRow, 'assemblyMissing' | 'isRestoring' | 'awaitsMessages' | 'restoredAt'> = {},
): boolean =>
  Boolean(row.assemblyMissing || row.isRestoring || row.awaitsMessages || row.restoredAt)

/** Whether the chat's type (direct, group or channel) is known for certain. */
export const chatClassConfirmed = (row: ChatFacts | undefined): boolean =>
  row?.classKnown ?? CHAT_TYPES.includes(row?.type)

export function toOpenChat(id: string, row: ChatFacts, name?: string): OpenChat {
  const { avatar, pictureFile, encryptionMode, inviteMode, type } = row
  return {
    id,
    name: row.title || row.name || name || translate('search.unknown_chat'),
    type: normalizeChatType(type),
    formKnown: chatClassConfirmed(row),
    avatar,
    pictureFile,
    encryptionMode,
    inviteMode,
  }
}

/** Whether the row differs from what the open chat currently shows. */
export function openChatChanged(open: OpenChat, row: ChatFacts): boolean {
  const next = toOpenChat(open.id, row, open.name)
  return (Object.keys(next) as (keyof OpenChat)[]).some((name) => next[name] !== open[name])
}
