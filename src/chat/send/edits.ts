import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { keepPageNote } from '@/platform/tabs/page-notes'
import type { PermissionDecision } from '@/protocol/trust/permissions'
import type { MessageFormat, MessageView } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { ACCEPTED } from '../membership/membership-context'
import { didOrAvatarId } from '../own-identities'
import { markMessageSent } from '../receive/apply/mark-sent'
import { UNFINISHED_BATCH_PREFIX } from './files'
import { signedAfter } from './membership'
import { newOutgoingMessage } from './new-outgoing-message'
import { publishOwnEvent } from './publish'
import { withdrawEvent, withdrawFile } from './withdraw'

export async function editMessage(
  context: ChatContext,
  messageId: string,
  content: string,
  format?: MessageFormat,
): Promise<void> {
  const message = await requireMessage(context, messageId)
  const { chatId, isDeleted: deleted, fileRefs } = message
  const isUnsent = await isNotYetLogged(context, messageId)
  if (!isUnsent) {
    const { did, author } = await resolveActorAndAuthor(context, message)
    assertAllowed(await context.permissions.canEditMessage(chatId, did, author, { deleted }))
  }
  const text = content.trim() ? content : ''
  if (!text && !fileRefs?.length) throw new Error('Пустая правка — это удаление')

  const change = { type: 'message_edit', content: text, ...omitNullish({ format }) }
  // The later edit wins, and the last one may come from a device whose clock is ahead of ours.
  const edit = signedAfter(
    context,
    newChangeMessage(context, message, change),
    message.lastEditedAt,
  )
  const { createdAt: editedAt, clockOffset } = edit
  await publishChange(context, message, edit, isUnsent, () =>
    context.state.eventStore.emit('MESSAGE_EDITED', chatId, {
      messageId,
      newContent: text,
      editedAt,
      ...omitNullish({ clockOffset, format }),
    }),
  )
}

export async function deleteMessage(context: ChatContext, messageId: string): Promise<void> {
  const message = await requireMessage(context, messageId)
  const { chatId } = message
  const isUnsent = await isNotYetLogged(context, messageId)
  const { did, author } = await resolveActorAndAuthor(context, message)
  // Guests and removed members have no seat, but may take back what the others have not accepted.
  const stored = await context.db.getMessageView(messageId)
  const isOwnPending = stored?.status === 'pending' && did === author
  if (!isUnsent && !isOwnPending)
    assertAllowed(await context.permissions.canDeleteMessage(chatId, did, author))

  const deletion = newChangeMessage(context, message, { type: 'message_delete', content: '' })
  const payload = { messageId, deletedBy: did, deletedAt: deletion.createdAt }
  const ids = await findAttachedFiles(context, message, author)
  let endNote: (() => void) | undefined
  await publishChange(context, message, deletion, isUnsent, () => {
    // If the page is closed as soon as the message disappears, or this fails, the next one deletes the files.
    if (ids.length) endNote ??= keepPageNote(UNFINISHED_BATCH_PREFIX + messageId, { chatId, ids })
    return context.state.eventStore.emit('MESSAGE_DELETED', chatId, payload)
  })
  if (!ids.length) return
  const deletingFiles = deleteFiles(context, chatId, ids).then(
    () => endNote?.(),
    logError(`[ChatService] The files of the deleted message ${messageId} are still there:`),
  )
  // While the services start, the files have to wait, but the message is gone.
  if (context.fileService) await deletingFiles
}

/** Leaves out files that the message's author has not sent: they may be somebody else's. */
async function findAttachedFiles(
  { db }: Pick<ChatContext, 'db'>,
  { fileRefs = [] }: MessageView,
  author: string,
): Promise<string[]> {
  const rows = await db.fileMetadata.bulkGet([...fileRefs])
  return rows.flatMap((row) => (row?.senderDid === author ? row.id : []))
}

async function deleteFiles(
  { fileServiceReady }: Pick<ChatContext, 'fileServiceReady'>,
  chatId: string,
  ids: readonly string[],
): Promise<void> {
  const service = await fileServiceReady.when()
  for (const id of ids) await service.sendFileDeleted(id, chatId)
}

async function requireMessage({ db, state }: ChatContext, id: string): Promise<MessageView> {
  const message = state.messageListRegistry.findMessage(id) ?? (await db.getMessageView(id))
  if (!message) throw new Error('Message not found')
  return message
}

const newChangeMessage = (
  context: ChatContext,
  { id: targetMessageId, chatId }: MessageView,
  change: Pick<MessageView, 'type' | 'content' | 'format'>,
): MessageView =>
  newOutgoingMessage(context, chatId, {
    status: 'sent',
    encryptionLevel: 'none',
    targetMessageId,
    ...change,
  })

// ── Changing a message that has not been sent yet ──

const isLogged = async ({ db }: ChatContext, id: string): Promise<boolean> =>
  (await db.rawEvents.get(id)) !== undefined

/** Whether our message is still waiting to be encrypted and logged, so nobody else can have it. */
const isNotYetLogged = async (context: ChatContext, id: string): Promise<boolean> =>
  context.state.localOps.isPending(id) && !(await isLogged(context, id))

async function publishChange(
  context: ChatContext,
  message: MessageView,
  change: MessageView,
  isUnsent: boolean,
  show: () => unknown,
): Promise<void> {
  if (isUnsent) {
    show()
    // A send in progress either picks up the change, or has logged the old text by now and needs a
    // follow-up event.
    if (!(await isLogged(context, message.id))) return
  }
  await publishOwnEvent(context, change, async () => {
    show()
    if (change.type === 'message_delete') await withdrawMessage(context, message)
    context.state.unsentChanges.add(message.id, change.id)
    return ACCEPTED
  })
}

/**
 * Takes back a deleted message and its files if they are still waiting for a connection. From now on, only
 * their deletion is waiting to be sent.
 */
export async function withdrawMessage(
  context: ChatContext,
  { id, chatId, fileRefs = [] }: MessageView,
): Promise<void> {
  if (await withdrawEvent(context, id)) markMessageSent(context, chatId, id)
  for (const fileId of fileRefs) await withdrawFile(context, fileId)
}

// ── Permissions ──

/** Returns the DIDs of the identity making the change and of the message's author. */
async function resolveActorAndAuthor(
  context: ChatContext,
  { chatId, senderAvatarId }: MessageView,
): Promise<{ did: string; author: string }> {
  const [actor, author] = await Promise.all([
    context.identities.findSpeaker(chatId),
    senderAvatarId.startsWith('did:') ? undefined : context.db.avatars.get(senderAvatarId),
  ])
  return {
    did: actor ? didOrAvatarId(actor) : '',
    author: author ? didOrAvatarId(author) : senderAvatarId,
  }
}

const REFUSALS: ReadonlyMap<string, string> = new Map([
  ['not_author', 'Править можно только своё сообщение'],
  ['message_deleted', 'Сообщение удалено, править нечего'],
  ['actor_not_member', 'Места в этом чате нет: состав ещё не собрался'],
  ['no_edit_permission', 'Права править сообщения нет'],
  ['no_delete_permission', 'Права удалять это сообщение нет'],
])

function assertAllowed(right: PermissionDecision): void {
  if (!right.allowed) throw new Error(REFUSALS.get(right.reason) ?? right.reason)
}
