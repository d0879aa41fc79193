import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import { participationOf } from '@/sync/participation'
import type { ChatContext } from '../chat-context'
import { finishBacklog } from '../receive/finish-backlog'
import { MEMBERSHIP_VIEW_TYPES } from '../rosters/periods'
import { markUnapplied } from './mark-unapplied'

export interface RebuiltChat {
  chatId: string
  title: string
  /** The number of events that were applied again. */
  events: number
}

export async function rematerializeAllChats(context: ChatContext): Promise<RebuiltChat[]> {
  // Without the services nothing would replay the log, and the deleted seats would be lost.
  if (!context.servicesUp) throw new Error('Журнал применять некому: службы чатов не запущены')
  const { db, locks, state } = context
  const rebuilt: RebuiltChat[] = []
  for (const { id: chatId, name, participation } of await db.chats.toArray()) {
    // The timeline of a chat that was left long ago is erased, and must not come back.
    if (participationOf(participation) === 'departed') continue
    const events = await locks.withLiveChatLock(chatId, () => forgetMembership(context, chatId))
    await finishBacklog(context, chatId)
    rebuilt.push({ chatId, title: name || chatId, events })
  }
  state.membershipCache.touch()
  return rebuilt
}

/**
 * Deletes the chat's derived membership data and marks its whole log as unapplied. Returns the
 * number of events.
 */
async function forgetMembership(
  context: Pick<ChatContext, 'db' | 'state'>,
  chatId: string,
): Promise<number> {
  const { db, state } = context
  const clocks = {
    classDeclarations: undefined,
    nameClock: undefined,
    avatarClock: undefined,
    pictureFileClock: undefined,
  }
  // One transaction: if the tab closes, the next start's sweep must find the log marked.
  const tables = [db.chatIntroductions, db.chats, db.messagesView, db.rawEvents]
  const events = await db.transaction('rw', tables, async () => {
    await db.chatIntroductions.where({ chatId }).delete()
    await db.chats.update(chatId, clocks as object)
    await db.messagesView
      .where('[chatId+type]')
      .anyOf(MEMBERSHIP_VIEW_TYPES.map((type) => [chatId, type]))
      .delete()
    return markUnapplied(context, chatId)
  })
  invalidateChatFacts(chatId)
  state.membershipCache.delete(chatId)
  state.membershipPeriods.invalidate(chatId)
  return events
}
