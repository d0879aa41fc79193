import { logError } from '@/base/errors'
import type { ChatDatabase } from '@/storage/database'
import { cacheUntilTablesChange } from '@/storage/db/watch-table'
import type { ChatContext } from '../chat-context'
import { ensureChatAssembled } from '../membership/assembly'
import type { RotationState } from '../rotation/key-rotation-states'
import { reviewChatKeys } from '../rotation/review-chat-keys'
import { ensureChatExists } from '../send/creation'
import { getChatEncryptionMode } from '../send/encryption-mode'
import { resendOwnRotations } from '../rotation/resend-own-rotations'
import { resendPendingForPool } from '../send/blocked-chats'

export async function ensureServicesReady(context: ChatContext): Promise<void> {
  if (context.servicesUp) return
  const current = context.identities.current()
  if (current) return context.lifetime.initializeServices(current.id)
  console.warn('[ChatService] No current avatar, cannot initialize services')
}

/** Makes a chat the current one, and connects to the relays. */
export async function connect(
  context: ChatContext,
  avatarId: string,
  chatId: string,
): Promise<void> {
  const { db, state, keys, wsAdapter } = context
  context.currentChatId = chatId
  context.mediaPreloaderReady.current?.onActiveChatChanged(chatId)
  await context.lifetime.initializeServices(avatarId)
  await wsAdapter.connect(chatId)
  await ensureChatExists(context, chatId)
  await ensureChatAssembled(context, chatId).catch((error: unknown) => {
    console.warn(`[ChatService] Проверка сборки при открытии ${chatId} не удалась:`, error)
  })
  await state.membershipCache.loadFromDB(chatId, db)
  const [mode, chat] = await Promise.all([
    getChatEncryptionMode(context, chatId),
    db.chats.get(chatId),
  ])
  // Only the creator generates keys. Anyone else's would differ from the keys that the members use.
  const isFounder = chat?.createdBy === avatarId
  if (isFounder && mode && mode !== 'none') await keys.envelopes.initializeChatKeys(chatId)
}

/**
 * Reconnects to the current chat as the identity that has been selected, unless the services run for it
 * already.
 */
export async function switchAvatar(context: ChatContext, avatarId: string): Promise<void> {
  const { currentChatId, servesCurrentIdentity, wsAdapter } = context
  if (servesCurrentIdentity) return
  wsAdapter.disconnect()
  if (currentChatId) await connect(context, avatarId, currentChatId)
}

/** Subscribes to the chats on their relays and requests a history sync for each. */
export function subscribeAndSyncChats(context: ChatContext, chatIds: readonly string[]): void {
  const { wsAdapter, opening } = context
  for (const chatId of chatIds) wsAdapter.getPoolRouter().subscribe(chatId)
  void opening.requestSyncs(chatIds)
}

/** Resends a ready pool's pending messages and key rotations, and resumes the downloads of its chats. */
export function catchUpPool(
  context: ChatContext,
  poolId: string,
  chatIds: readonly string[],
): void {
  resendPendingForPool(context, poolId).catch(
    logError('[ChatService] Failed to resend pending messages:'),
  )
  resendOwnRotations(context, chatIds).catch(logError('[ChatService] Rotations not resent:'))
  context.fileService
    ?.resumeDownloads(chatIds)
    .then((waiting) => context.mediaPreloaderReady.current?.resumeFiles(waiting))
    .catch(logError('[ChatService] Failed to resume downloads:'))
}

export function settleKeyRotationLater(context: ChatContext, chatId: string): void {
  context.settleKeyRotation(chatId).catch((error: unknown) => {
    console.warn(`[ChatService] Шаг по долгу эпохи не удался для ${chatId.slice(-12)}:`, error)
  })
  reviewChatKeys(context, chatId).catch(logError(`[ChatService] Keys of ${chatId} not reviewed:`))
}

/** Performs the key rotations that chats still owe, one chat at a time. */
export async function settleAllKeyRotations(
  context: ChatContext,
): Promise<Map<string, RotationState>> {
  const states = new Map<string, RotationState>()
  for (const chatId of await chatsOwingKeys(context.db))
    states.set(chatId, await context.settleKeyRotation(chatId))
  return states
}

/**
 * Ids of chats that owe a key rotation. Cached, because it is read whenever a chat opens and is
 * nearly always empty.
 */
const chatsOwingKeys = cacheUntilTablesChange(['chats'], async ({ chats }: ChatDatabase) =>
  (await chats.toArray()).flatMap(({ id, keyRotationDebt }) => (keyRotationDebt ? id : [])),
)
