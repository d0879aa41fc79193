import type { ChatDatabase } from '@/storage/database'
import { untilTablesChange } from '@/storage/db/watch-table'
import type { ChatContext } from '../context'
import { ensureChatAssembled } from '../membership/assembly'
import type { RotationState } from '../rotation/debt'
import { ensureChatExists } from '../send/creation'
import { getChatEncryptionMode } from '../send/mode'
import { resendPendingForPool } from '../send/parked'

/** Makes an identity the current one and starts its services. */
export async function ensureReady(context: ChatContext, avatarId: string): Promise<void> {
  const { eventStore } = context.state
  context.currentAvatarId = avatarId
  const avatar = await context.db.avatars.get(avatarId)
  if (avatar?.did) {
    eventStore.setActorId(avatarId)
    eventStore.setActorDid(avatar.did)
  }
  if (avatar?.name) context.currentUserName = avatar.name
  await context.initializeServices(avatarId)
}

export async function ensureServicesReady(context: ChatContext): Promise<void> {
  if (context.servicesUp) return
  const current = context.ports.identity.current()
  if (current) return context.initializeServices(current.id)
  console.warn('[ChatService] No current avatar, cannot initialize services')
}

/** Makes an identity and a chat the current ones, and connects to the relays. */
export async function connect(
  context: ChatContext,
  avatarId: string,
  chatId: string,
  userName: string,
): Promise<void> {
  const { db, state, keys, wsAdapter } = context
  context.currentChatId = chatId
  context.currentUserName = userName
  await ensureReady(context, avatarId)
  await wsAdapter.connect(avatarId, chatId)
  await ensureChatExists(context, chatId)
  await ensureChatAssembled(context, chatId).catch((error: unknown) => {
    console.warn(`[ChatService] Проверка сборки при открытии ${chatId} не удалась:`, error)
  })
  await state.membershipCache.loadFromDB(chatId, db)
  const [mode, chat] = await Promise.all([
    getChatEncryptionMode(context, chatId),
    db.chats.get(chatId),
  ])
  // Keys made here for somebody else's chat would open nothing of it, and nobody else's.
  const isFounder = chat?.createdBy === avatarId
  if (isFounder && mode && mode !== 'none') await keys.envelopes.initializeChatKeys(chatId)
}

/** Comes back as another identity, to the chat that was on screen. */
export async function switchAvatar(
  context: ChatContext,
  avatarId: string,
  userName: string,
): Promise<void> {
  const { currentAvatarId, currentChatId, wsAdapter } = context
  if (avatarId === currentAvatarId) return
  wsAdapter.disconnect()
  if (currentChatId) await connect(context, avatarId, currentChatId, userName)
}

/** Lets the relays deliver these chats, and fetches what their members have. */
export function subscribeAndSyncChats(context: ChatContext, chatIds: readonly string[]): void {
  const { wsAdapter, opening } = context
  for (const chatId of chatIds) wsAdapter.getPoolRouter().subscribe(chatId)
  void opening.requestSyncs(chatIds)
}

/** Sends what waited for a pool, and goes on with the downloads of its chats. */
export function catchUpPool(
  context: ChatContext,
  poolId: string,
  chatIds: readonly string[],
): void {
  resendPendingForPool(context, poolId).catch((error: unknown) => {
    console.error('[ChatService] Failed to resend pending messages:', error)
  })
  const { files } = context.ports
  if (!files) return
  for (const chatId of chatIds)
    files.resumeDownloads(chatId).catch((error: unknown) => {
      console.error(`[ChatService] Failed to resume downloads for ${chatId}:`, error)
    })
}

export function settleKeyRotationLater(context: ChatContext, chatId: string): void {
  context.settleKeyRotation(chatId).catch((error: unknown) => {
    console.warn(`[ChatService] Шаг по долгу эпохи не удался для ${chatId.slice(-12)}:`, error)
  })
}

/** One chat after the other, for all that owe a key. */
export async function settleAllKeyRotations(
  context: ChatContext,
): Promise<Map<string, RotationState>> {
  const states = new Map<string, RotationState>()
  for (const chatId of await chatsOwingKeys(context.db))
    states.set(chatId, await context.settleKeyRotation(chatId))
  return states
}

/** Asked for whenever a chat is entered, and hardly ever is there one. */
const chatsOwingKeys = untilTablesChange(['chats'], async ({ chats }: ChatDatabase) =>
  (await chats.toArray()).flatMap(({ id, keyRotationDebt }) => (keyRotationDebt ? id : [])),
)
