import type { SeatRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import type { ChatContext } from '../context'
import { followMembership } from '../receive/messages'

/**
 * Takes over what another tab has learned of chats, their members and keys. All tabs get every
 * envelope, but only the first to log one applies it. The answer stops that.
 */
export function followOtherTabs(context: ChatContext): () => void {
  const { db, keys } = context
  /** Seats that changed, by chat, until the chat's lock is free. */
  const changed = new Map<string, string[]>()
  const note = async (seatIds: string[]) => {
    for (const { id, chatId } of await seatsAmong(context, seatIds)) {
      const others = changed.get(chatId)
      changed.set(chatId, [...(others ?? []), id])
      if (!others) takeSeats(context, chatId, changed).catch(unread)
    }
  }
  const stops = [
    watchTable('chats', (chatIds = []) => {
      for (const chatId of chatIds) subscribeIfWhole(context, chatId).catch(unread)
    }),
    watchTable('chatKeys', (keyIds) => keys.chatKeys.noteStored(keyIds)),
    watchTable('chatIntroductions', (seatIds) => {
      // It is gone once the device was reset.
      if (!db.isOpen()) return
      if (seatIds) note(seatIds).catch(unread)
      else doubtAll(context)
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

/** A chat that was entered in another tab. */
async function subscribeIfWhole({ db, wsAdapter }: ChatContext, chatId: string): Promise<void> {
  if (wsAdapter.isSubscribed(chatId) || !db.isOpen()) return
  const chat = await db.chats.get(chatId)
  if (chat?.encryptionMode && !chat.assemblyMissing && !chat.isArchived) wsAdapter.subscribe(chatId)
}

const unread = (error: unknown): void =>
  console.warn('[ChatService] Новости другой вкладки не прочитаны:', error)

const seatsAmong = async ({ db }: ChatContext, ids: string[]): Promise<SeatRow[]> =>
  (await db.chatIntroductions.bulkGet(ids)).filter((seat) => seat !== undefined)

async function takeSeats(
  context: ChatContext,
  chatId: string,
  changed: Map<string, string[]>,
): Promise<void> {
  const { locks, state, permissions, verifier } = context
  // What this tab applies itself, its roster knows by the time that the lock is free.
  const isNews = await locks.withLiveChatLock(chatId, async () => {
    const seatIds = changed.get(chatId) ?? []
    changed.delete(chatId)
    return state.membershipCache.takeSeats(chatId, await seatsAmong(context, seatIds))
  })
  if (!isNews) return
  permissions.invalidateChat(chatId)
  verifier.invalidateChat(chatId)
  await followMembership(context, chatId)
}

/** After many changes, or when the page has slept through some. */
function doubtAll({ db, state, permissions, verifier, ports }: ChatContext): void {
  permissions.clearCache()
  verifier.resolver.clear?.()
  state.membershipCache.doubt()
  for (const chatId of ports.screens.chatsOnScreen())
    state.membershipCache.ensureLoaded(chatId, db).catch(unread)
}
