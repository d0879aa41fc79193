/*
 * Checks the source message first and the target chat second, then resolves who wrote the message
 * and where, and hands the result to the engine's sender.
 */
import { omitNullish } from '@/base/values'
import type { ChatService } from '@/chat/chat-service'
import { forwardSourceChat } from '@/chat/send/forward'
import { isForwardable } from '@/protocol/is-forwardable'
import type { CommandParams } from '../../contract/types'
import { CommandError } from '../refusals'
import { requireRight } from './require-right'

/** Forwards a stored message and returns the id of the copy. */
export async function forwardMessage(
  chats: ChatService,
  { chat, message: id, to }: CommandParams['message.forward'],
): Promise<string> {
  await chats.whenServicesUp()
  const { db, state } = chats
  // The loaded list is asked first, and the database covers messages that are not in it.
  const message = state.messageListRegistry.get(chat)?.get(id) ?? (await db.getMessageView(id))
  // A missing message gives undefined here, which differs from every chat id, so it is refused
  // like one from another chat.
  if (message?.chatId !== chat || !isForwardable(message))
    throw new CommandError('not-found', `Пересылка: сообщения ${id} нет`)
  await requireRight(chats, to, 'mayPost')
  const right = await chats.permissions.canSendMessage(to, chats.identities.speakerDidIn(to))
  if (!right.allowed) throw new CommandError('denied', right.reason)

  // A message written on this device names its sender by a local id, which nobody else can resolve.
  const own = await db.avatars.get(message.senderAvatarId)
  const senderAvatarId = own?.did ?? message.senderAvatarId
  const senderName =
    message.senderName || state.membershipCache.resolveName(chat, senderAvatarId) || own?.name
  // A missing chat row leaves both values undefined, and `omitNullish` then drops them.
  const { type, name: title } = (await db.chats.get(chat)) ?? {}
  const sourceChat = forwardSourceChat({ id: chat, ...omitNullish({ type, title }) }, to)
  return chats.sendForwardedMessage(
    { ...message, senderAvatarId },
    to,
    omitNullish({ senderName, sourceChat }),
  )
}
