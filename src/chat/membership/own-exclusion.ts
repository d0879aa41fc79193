import { parseInviteToken } from '@/protocol/contact/invites'
import { microsToDate } from '@/protocol/time'
import type { ChatRow } from '@/storage/schema'
import { removedAt } from '@/storage/user/own-removal'
import type { ChatContext } from '../chat-context'
import { accessChangesOf } from './access-changes'
import { cachedChatRows } from './cached-chat-rows'
import { isPublicChannel } from '@/storage/is-public-channel'

/** Returns when a group was closed that refuses the open link by which the user has joined. */
function refusedAt(chat: ChatRow | undefined): Date | undefined {
  const link = chat?.inviteToken && parseInviteToken(chat.inviteToken)
  if (!link || link.to || chat.inviteMode !== 'closed') return undefined
  const closing = accessChangesOf(chat).at(-1)
  return closing && new Date(closing.at)
}

/**
 * Whether an event of this time (µs) is later than the user's removal from the chat, or than the closing that
 * keeps them out. The user may still have the key under which it was written. It waits in the log until the user is
 * in the chat, so that nothing new is shown or counted before.
 */
export async function isAfterOwnExclusion(
  { db, identities, state }: Pick<ChatContext, 'db' | 'identities' | 'state'>,
  chatId: string,
  time: number,
): Promise<boolean> {
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const seats = identities.all().flatMap(({ did }) => roster.get(did) ?? [])
  if (seats.some(({ isActive }) => isActive)) return false
  const chat = await cachedChatRows(db)(chatId)
  const since = seats.length ? removedAt(seats) : refusedAt(chat)
  return since !== undefined && microsToDate(time) > since && !isPublicChannel(chat)
}
