import { PUBLIC_CHANNEL_STREAM_TYPES } from '@/protocol/codes'
import { resolveWithin } from '@/protocol/time'
import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { ChatState } from '../chat-state'
import type { ChatSyncProgress } from './opening-status'
import type { SyncRequests } from './sync-requests'

const NEWEST_ROWS = 20
/**
 * How long opening waits for an unresponsive relay. The chat syncs later, when its pool is ready.
 */
const CONNECT_WAIT_MS = 5000

/** The state and dependencies that the stages of opening one chat share. */
export interface ChatOpening {
  readonly chatId: string
  readonly db: ChatDatabase
  readonly poolRouter: PoolRouter
  readonly state: ChatState
  readonly requests: SyncRequests
  /** False once the chat has been closed. Stages must then make no further changes. */
  isCurrent(): boolean
  /** Follows whether the person who invited us is online. */
  watchInviter(did: string): void
  show(phase: ChatSyncProgress['phase'], progress: number, details: string): void
}

/** Loads the roster and the newest messages from the local database. */
export async function loadLocalData(opening: ChatOpening): Promise<void> {
  const { chatId, db, state } = opening
  opening.show('membership', 10, 'Загрузка участников...')
  // Load both in parallel, so that messages do not wait for a large roster.
  const [messages, members] = await Promise.all([
    fillList(opening),
    state.membershipCache.loadFromDB(chatId, db).then((roster) => {
      opening.show('messages', 20, 'Загрузка сообщений...')
      return roster.activeCount()
    }),
  ])
  console.log(`[Lifecycle] loadLocalData(${chatId}): ${members} members, ${messages} messages`)
}

/**
 * Loads the newest messages into the chat's list, unless the timeline has already set its window.
 * Returns the number of rows read.
 */
async function fillList(opening: ChatOpening): Promise<number> {
  const { chatId, db, state } = opening
  const { messageListRegistry: lists } = state
  const listedBefore = new Set(lists.get(chatId)?.items.map(({ id }) => id))
  const rows = await db.getChatMessageViews(chatId, { limit: NEWEST_ROWS })
  if (!opening.isCurrent()) return 0
  const list = lists.getOrCreate(chatId)
  if (list.bounds || !rows.length) return rows.length
  const written = list.filter(({ id, status }) => status === 'pending' || !listedBefore.has(id))
  list.replaceAll([...written, ...rows])
  lists.touch()
  return rows.length
}

export async function ensureConnection(opening: ChatOpening): Promise<void> {
  const { chatId, poolRouter, requests } = opening
  opening.show('membership', 30, 'Подключение к серверу...')
  const coordinator = requests.adoptSyncCoordinator()
  if (!coordinator)
    console.warn(
      '[Lifecycle] SyncCoordinator not available — ChatService.ensureReady() must run before openChat()',
    )

  if (!poolRouter.isInitialized) await poolRouter.initialize()
  if (!poolRouter.getConnectionForChat(chatId))
    await resolveWithin(CONNECT_WAIT_MS, poolRouter.connectAll())
  if (!opening.isCurrent()) return
  poolRouter.subscribe(chatId)
  // Not awaited: the queue may hold syncs of other chats.
  void requests.flushPendingSyncs()
  console.log(`[Lifecycle] ensureConnection(${chatId}): connected and subscribed`)
}

/** Syncs the chat's history from its members and waits for their responses. */
export async function performSync(opening: ChatOpening): Promise<void> {
  const { chatId, db, requests } = opening
  if (!requests.coordinator) return console.warn('[Lifecycle] performSync: no sync coordinator')
  opening.show('membership', 50, 'Синхронизация участников...')
  const chat = await db.chats.get(chatId)
  // The members refuse a guest with an outdated link in silence. The screen must not tell him then that
  // nobody is online.
  if (chat?.assemblyMissing === 'genesis' && chat.createdBy) opening.watchInviter(chat.createdBy)
  const streams = chat?.encryptionMode === 'none' ? PUBLIC_CHANNEL_STREAM_TYPES : undefined
  await requests.initiateSync(chatId, streams, { byHand: true })
  if (await requests.waitForSyncResponses(chatId))
    opening.show('complete', 100, 'Синхронизация завершена')
  console.log(`[Lifecycle] performSync(${chatId}): completed`)
}
