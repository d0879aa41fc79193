/*
 * Compares each chat list with what it remembers per chat, and shows a notice when the unread
 * count has grown because of a newer message. The first list only sets the baseline. Memory is
 * updated before any check can return, so messages of muted or left chats are not announced later.
 */
import { translate } from '@/locales'
import { isMuteActive } from '@/protocol/time'
import { lastMessageText } from '@/text/previews'
import type { ChatRow, StopWatch } from '../../contract/types'

const DISPLAYABLE: readonly unknown[] = ['text', 'image', 'file', 'voice', 'forward', 'sticker']

export interface NodeNotice {
  chatId: string
  chatName: string
  senderName: string
  preview: string
  /** Identifies the message. */
  key: string
}

export interface NodeInAppNoticeDeps {
  watchChats: (onRows: (rows: readonly ChatRow[]) => void) => StopWatch
  /** Shows the notice if the settings and what is on screen allow it. Returns whether it was shown. */
  show: (notice: NodeNotice, chat: ChatRow) => boolean
  now?: () => number
}

/** Announces new messages of a local node, which the page learns of from its chat list. */
export function startNodeInAppNotice(deps: NodeInAppNoticeDeps): StopWatch {
  const { watchChats, show, now = Date.now } = deps
  // Message times are in microseconds, the clock in milliseconds.
  const startedAt = now() * 1000
  const unread = new Map<string, number>()
  const latest = new Map<string, number>()
  const announced = new Map<string, string>()
  let isFirst = true

  function take(row: ChatRow): void {
    const { id, unreadCount, lastMessage } = row
    const grew = unreadCount > (unread.get(id) ?? 0)
    unread.set(id, unreadCount)
    // A chat first seen in a later list is measured against the start, so its older messages stay
    // quiet.
    const before = latest.get(id) ?? startedAt
    const at = lastMessage?.ts
    latest.set(id, Math.max(before, at ?? 0))
    // Without a message id, the chat and its count stand in, as in 'tea:4'.
    const key = lastMessage?.id ?? `${id}:${unreadCount}`
    if (isFirst || !grew || (at !== undefined && at <= before) || announced.get(id) === key) return
    const kind = lastMessage?.kind ?? 'text'
    if (!DISPLAYABLE.includes(kind) || row.leftAt || isMuteActive(row.mutedUntil, now())) return
    const notice = {
      chatId: id,
      chatName: row.title ?? '',
      senderName: lastMessage?.author ?? row.lastMessageSenderName ?? '',
      preview: lastMessageText(row, translate),
      key,
    }
    // A notice that was not shown is not marked as announced.
    if (show(notice, row)) announced.set(id, key)
  }

  return watchChats((rows) => {
    for (const row of rows) take(row)
    isFirst = false
  })
}
