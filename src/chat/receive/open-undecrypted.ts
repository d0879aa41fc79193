import { parseTransport } from '@/protocol/events/envelope'
import type { StreamType } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { markUnapplied } from '../participation/mark-unapplied'
import { openSealed } from './decrypt'
import { splitIntoBatches, SYNC_SLICE_SIZE } from './slices'

type OpeningContext = Pick<ChatContext, 'db' | 'identities' | 'keys' | 'seatWaits'>

/** The streams in which an event without its content leaves too little or nothing behind. */
const CONTENT_STREAMS: readonly StreamType[] = [
  'messages',
  'media',
  'reactions',
  'receipts',
  'calls',
]

/**
 * Applies what could not be decrypted until now. Call this after one of the user's earlier hot keys has
 * been imported.
 */
export async function openUndecrypted(context: OpeningContext): Promise<void> {
  const { db, seatWaits } = context
  // Only these chats encrypt their content for hot keys.
  const chats = await db.chats
    .filter(({ encryptionMode }) => encryptionMode === 'enhanced')
    .toArray()
  for (const { id: chatId } of chats) {
    if (await opensAny(context, chatId))
      for (const stream of CONTENT_STREAMS) await markUnapplied(context, chatId, stream)
    // Recent events have waited for the key in the log.
    await seatWaits.applyLog(chatId)
  }
}

/**
 * Whether a message that could not be decrypted can be now. What was written before the user joined stays
 * closed, and must not cause all this work each time.
 */
async function opensAny(context: OpeningContext, chatId: string): Promise<boolean> {
  const { messagesView, rawEvents } = context.db
  const ids = await messagesView.where({ chatId }).primaryKeys()
  for (const batch of splitIntoBatches(ids, SYNC_SLICE_SIZE)) {
    const messages = await messagesView.bulkGet(batch)
    const closed = messages.flatMap((message) => (message?.undecrypted ? [message.id] : []))
    const rows = closed.length ? await rawEvents.bulkGet(closed) : []
    const transports = rows.flatMap((row) => (row && parseTransport(row.envelope)) ?? [])
    const opened = await openSealed(context, chatId, transports)
    if (opened.some(({ content }) => content)) return true
  }
  return false
}
