import { omitNullish } from '@/protocol/encoding'
import type { PermissionDecision } from '@/protocol/trust/permissions'
import type { MessageFormat, MessageView } from '@/protocol/types'
import type { ChatContext } from '../context'
import { ACCEPTED } from '../membership/context'
import { didOf, senderOf } from './identity'
import { newMessage } from './messages'
import { publishOwnEvent } from './own'

export async function editMessage(
  context: ChatContext,
  messageId: string,
  content: string,
  format?: MessageFormat,
): Promise<void> {
  const message = await messageOf(context, messageId)
  const { chatId, isDeleted: deleted, fileRefs } = message
  const isUnsent = await neverLeft(context, messageId)
  if (!isUnsent) {
    const { did, author } = await partiesOf(context, message)
    demand(await context.permissions.canEditMessage(chatId, did, author, { deleted }))
  }
  const text = content.trim() ? content : ''
  if (!text && !fileRefs?.length) throw new Error('Пустая правка — это удаление')

  const edit = changeOf(context, message, {
    type: 'message_edit',
    content: text,
    ...omitNullish({ format }),
  })
  const news = { messageId, newContent: text, editedAt: edit.createdAt }
  await publishChange(context, edit, isUnsent, () =>
    context.state.eventStore.emit('MESSAGE_EDITED', chatId, {
      ...news,
      ...omitNullish({ format }),
    }),
  )
}

export async function deleteMessage(context: ChatContext, messageId: string): Promise<void> {
  const message = await messageOf(context, messageId)
  const { chatId, fileRefs = [] } = message
  const isUnsent = await neverLeft(context, messageId)
  const { did, author } = await partiesOf(context, message)
  if (!isUnsent) demand(await context.permissions.canDeleteMessage(chatId, did, author))

  const deletion = changeOf(context, message, { type: 'message_delete', content: '' })
  const news = { messageId, deletedBy: did, deletedAt: deletion.createdAt }
  await publishChange(context, deletion, isUnsent, () =>
    context.state.eventStore.emit('MESSAGE_DELETED', chatId, news),
  )
  for (const fileId of fileRefs)
    await context.ports.files?.sendFileDeleted(fileId, chatId).catch((error: unknown) => {
      console.error(`[ChatService] Не удалось удалить файл ${fileId} вместе с сообщением:`, error)
    })
}

async function messageOf({ db, state }: ChatContext, id: string): Promise<MessageView> {
  const message = state.messageListRegistry.findMessage(id) ?? (await db.getMessageView(id))
  if (!message) throw new Error('Message not found')
  return message
}

const changeOf = (
  context: ChatContext,
  { id: targetMessageId, chatId }: MessageView,
  change: Pick<MessageView, 'type' | 'content' | 'format'>,
): MessageView =>
  newMessage(context, chatId, {
    status: 'sent',
    encryptionLevel: 'none',
    targetMessageId,
    ...change,
  })

// ── Changes of what nobody else has ──

const isLogged = async ({ db }: ChatContext, id: string): Promise<boolean> =>
  (await db.rawEvents.get(id)) !== undefined

/** Whether an own message still waits to be sealed. */
const neverLeft = async (context: ChatContext, id: string): Promise<boolean> =>
  context.state.localOps.isPending(id) && !(await isLogged(context, id))

async function publishChange(
  context: ChatContext,
  change: MessageView,
  isUnsent: boolean,
  show: () => unknown,
): Promise<void> {
  if (isUnsent) {
    show()
    // Whoever is sealing the message sees the change, or has logged it by now.
    if (!(await isLogged(context, change.targetMessageId!))) return
  }
  await publishOwnEvent(context, change, async () => {
    show()
    return ACCEPTED
  })
}

// ── Rights ──

/** Who changes a message, and who wrote it. */
async function partiesOf(
  context: ChatContext,
  { senderAvatarId }: MessageView,
): Promise<{ did: string; author: string }> {
  const [actor, author] = await Promise.all([
    // The services know who is current only once they are up.
    senderOf(context, context.currentAvatarId || context.ports.identity.current()?.id),
    senderAvatarId.startsWith('did:') ? undefined : context.db.avatars.get(senderAvatarId),
  ])
  return { did: actor ? didOf(actor) : '', author: author ? didOf(author) : senderAvatarId }
}

const REFUSALS: ReadonlyMap<string, string> = new Map([
  ['not_author', 'Править можно только своё сообщение'],
  ['message_deleted', 'Сообщение удалено, править нечего'],
  ['actor_not_member', 'Места в этом чате нет: состав ещё не собрался'],
  ['no_edit_permission', 'Права править сообщения нет'],
  ['no_delete_permission', 'Права удалять это сообщение нет'],
])

function demand(right: PermissionDecision): void {
  if (!right.allowed) throw new Error(REFUSALS.get(right.reason) ?? right.reason)
}
