import type { ChatService } from '@/chat/chat-service'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import { seatIdentityOf } from '@/chat/send/sender'
import { CommandError } from '../refusals'

const REFUSALS = {
  mayPost: 'В этот чат писать нельзя',
  mayInvite: 'Нет права приглашать в этот чат',
  mayRotate: 'Нет права менять ключ и состав этого чата',
}

/** Refuses the running command as "denied" unless the user has the right in the chat. */
export async function requireRight(
  chats: ChatService,
  chatId: string,
  right: keyof typeof REFUSALS,
): Promise<void> {
  const avatar = await seatIdentityOf(chats, chatId)
  const standing = await readOwnStanding(chats, chatId, avatar?.did)
  if (!standing[right]) throw new CommandError('denied', REFUSALS[right])
}
