import type { ChatService } from '@/chat/chat-service'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import { CommandError } from '../refusals'

const REFUSALS = {
  mayPost: 'В этот чат писать нельзя',
  mayInvite: 'Нет права приглашать в этот чат',
  mayRotate: 'Нет права менять ключ и состав этого чата',
}

/** Reads the standing of the local identity that speaks in a chat. */
export const standingIn = async (chats: ChatService, chatId: string) =>
  readOwnStanding(chats, chatId, (await chats.identities.findSpeaker(chatId))?.did)

/** Refuses the running command as "denied" unless the user has the right in the chat. */
export async function requireRight(
  chats: ChatService,
  chatId: string,
  right: keyof typeof REFUSALS,
): Promise<void> {
  if (!(await standingIn(chats, chatId))[right]) throw new CommandError('denied', REFUSALS[right])
}
