import { omitNullish } from '@/base/values'
import { opaqueId } from '@/protocol/encoding'
import type { MessageView } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { OutboxItem } from '@/storage/outbox'
import { noteStorageFull } from '@/storage/cleanup/quota'
import type { ChatContext } from '../chat-context'
import type { StoreEvent } from '../event-store'

type WritingContext = Pick<ChatContext, 'db' | 'state' | 'outbox'>

/**
 * Keeps the user's messages, edits and deletions in the outbox until the database has stored them.
 * Call it first: the user may write before anything else has started.
 */
export function setupOutbox(context: WritingContext): void {
  const { outbox } = context
  const { eventStore } = context.state
  outbox.setPersistHandler((item) => persist(context, item))
  eventStore.setOutboxEnqueueFn((event) => {
    const row = rowOf(event)
    if (row && !outbox.enqueue(row.id, 'message', row)) void persistNow(context, row)
  })
  // The relay's acknowledgement may arrive before the database write.
  eventStore.on('MESSAGE_SENT', ({ payload: { messageId } }) => {
    const waiting = outbox.get(messageId)
    if (waiting?.type === 'message')
      outbox.enqueue(messageId, 'message', { ...waiting.payload, status: 'sent' })
  })
}

/** Stores an item of the outbox. An error makes the outbox try again later. */
async function persist({ db, outbox, state }: WritingContext, item: OutboxItem): Promise<void> {
  if (item.type === 'raw_event') return db.saveRawEvent(item.payload)
  const { targetMessageId: target } = item.payload
  // An edit or a deletion must not be stored before the message that it changes.
  if (target && outbox.has(target)) throw new Error(`Message ${target} is not stored yet`)
  const { localOps } = state
  const isUnsent = localOps.isPending(item.id) && !localOps.getEnvelopeState(item.id)
  await db.persistMessage(item.payload, { source: 'local', isUnsent })
}

/** Stores a message directly when the outbox is unavailable. There is no retry. */
async function persistNow({ db, state }: WritingContext, row: MessageView): Promise<void> {
  try {
    await db.persistMessage(row, { source: 'local' })
    if (row.status === 'pending' && !state.localOps.isPending(row.id))
      await db.messagesView.update(row.id, { status: 'sent' })
  } catch (error) {
    noteStorageFull('own-persist', error)
    console.error('[Outbox] Own message is not stored:', row.id, error)
  }
}

/** Converts a created, edited or deleted event from the event store to the row to persist. */
function rowOf(event: StoreEvent): MessageView | undefined {
  if (event.type === 'MESSAGE_CREATED') return { ...event.payload, status: 'pending' }
  if (event.type === 'MESSAGE_EDITED') {
    const { messageId, newContent: content, editedAt, clockOffset, format } = event.payload
    const change = changeRow(event, 'message_edit', messageId, editedAt)
    return { ...change, content, ...omitNullish({ clockOffset, format }) }
  }
  if (event.type === 'MESSAGE_DELETED') {
    const { messageId, deletedAt, deletedBy } = event.payload
    const change = changeRow(event, 'message_delete', messageId, deletedAt)
    return { ...change, senderAvatarId: deletedBy || change.senderAvatarId }
  }
  return undefined
}

const changeRow = (
  { aggregateId: chatId, actorId: senderAvatarId }: StoreEvent,
  type: string,
  targetMessageId: string,
  createdAt: Date,
): MessageView => ({
  id: opaqueId(),
  chatId,
  senderAvatarId,
  type,
  content: '',
  createdAt,
  ts: createdAt.getTime() * 1000,
  ...omitNullish({ clockOffset: clockOffsets.peek(createdAt.getTime() * 1000, chatId) }),
  status: 'sent',
  encryptionLevel: 'none',
  targetMessageId,
})
