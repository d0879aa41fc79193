/*
 * Brings chats up to date by applying their stored backlog and then starting a sync for each.
 * connectForSync starts the services, connects and subscribes first, then calls syncAllChats,
 * which leaves out departed chats and hands the remaining ids to syncChats. A failure in one chat
 * is logged there and does not stop the others.
 */
import { perOwner } from '@/base/per-owner'
import { logError } from '@/base/errors'
import { ConcurrencyLimiter } from '@/base/limiter'
import { getRelayChats } from '@/storage/log/events'
import { participationOf } from '@/sync/participation'
import type { ChatContext } from '../chat-context'
import { materializeBacklog } from '../receive/backlog'

const SYNC_SLOTS = 5
/**
 * Kept by context rather than made per call, so overlapping syncs of one client draw on the same
 * five slots.
 */
const limiterOf = perOwner<ChatContext, ConcurrencyLimiter>(
  () => new ConcurrencyLimiter(SYNC_SLOTS),
)

/** Applies each chat's backlog and then syncs it, a few chats at a time. */
export async function syncChats(context: ChatContext, chatIds: readonly string[]): Promise<void> {
  const { syncCoordinator } = context
  if (!syncCoordinator || !chatIds.length) return
  console.log(`[ChatService] Syncing ${chatIds.length} chats`)
  const limiter = limiterOf(context)
  const sync = async (chatId: string) => {
    // Catching here lets the sync below start even if the backlog could not be applied.
    await materializeBacklog(context, chatId).catch(
      logError(`[ChatService] materializeBacklog failed for ${chatId}:`),
    )
    await syncCoordinator
      .initiateSync(chatId)
      .catch(logError(`[ChatService] Failed to sync chat ${chatId}:`))
  }
  await Promise.all(chatIds.map((chatId) => limiter.run(() => sync(chatId))))
}

export async function syncAllChats(context: ChatContext): Promise<void> {
  const chats = await getRelayChats(context.db)
  const own = chats.filter(({ participation }) => participationOf(participation) !== 'departed')
  if (!own.length) return console.log('[ChatService] No chats to sync')
  console.log(`[ChatService] Syncing ${own.length} chats on reconnect`)
  await syncChats(
    context,
    own.map(({ id }) => id),
  )
}

/**
 * Starts the services, connects and syncs all chats for an account that was just added to this
 * device.
 */
export async function connectForSync(context: ChatContext, avatarId: string): Promise<void> {
  const { db, wsAdapter } = context
  await context.lifetime.initializeServices(avatarId)
  const chats = await getRelayChats(db)
  if (!chats[0]) return
  // Connecting takes a chat id, which is why an account without chats has to return before this
  // line.
  if (!wsAdapter.isConnected()) await wsAdapter.connect(chats[0].id)
  for (const { id } of chats) wsAdapter.subscribe(id)
  await syncAllChats(context)
}
