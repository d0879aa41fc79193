import { PUBLIC_CHANNEL_STREAM_TYPES } from '@/protocol/codes'
import { atMost } from '@/protocol/time'
import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { ChatState } from '../state'
import type { ChatSyncProgress } from './status'
import type { SyncRequests } from './sync-requests'

const NEWEST_ROWS = 20
/** A relay may swallow packets. The sync follows when the pool is ready. */
const CONNECT_WAIT_MS = 5000

/** A chat that is being opened. */
export interface Opening {
  readonly chatId: string
  readonly avatarId: string
  readonly avatarDid: string | null
  readonly db: ChatDatabase
  readonly poolRouter: PoolRouter
  readonly state: ChatState
  readonly requests: SyncRequests
  /** False once the chat was closed. Then the opening changes nothing more. */
  isHeld(): boolean
  show(phase: ChatSyncProgress['phase'], progress: number, details: string): void
}

/** The members and the newest messages, as this device has them. */
export async function loadLocalData(opening: Opening): Promise<void> {
  const { chatId, db, state } = opening
  opening.show('membership', 10, 'Загрузка участников...')
  // Both are asked for at once: the messages do not wait for a large roster.
  const [messages, members] = await Promise.all([
    fillList(opening),
    state.membershipCache.loadFromDB(chatId, db).then((roster) => {
      opening.show('messages', 20, 'Загрузка сообщений...')
      return roster.activeCount()
    }),
  ])
  console.log(`[Lifecycle] loadLocalData(${chatId}): ${members} members, ${messages} messages`)
}

/** Answers how many rows there are. A list that the timeline has filled with its window stays. */
async function fillList(opening: Opening): Promise<number> {
  const { chatId, db, state } = opening
  const { messageListRegistry: lists } = state
  const listedBefore = new Set(lists.get(chatId)?.items.map(({ id }) => id))
  const rows = await db.getChatMessageViews(chatId, { limit: NEWEST_ROWS })
  if (!opening.isHeld()) return 0
  const list = lists.getOrCreate(chatId)
  if (list.bounds || !rows.length) return rows.length
  const written = list.filter(({ id, status }) => status === 'pending' || !listedBefore.has(id))
  list.replaceAll([...written, ...rows])
  lists.touch()
  return rows.length
}

export async function ensureConnection(opening: Opening): Promise<void> {
  const { chatId, avatarId, avatarDid, poolRouter, requests, state } = opening
  opening.show('membership', 30, 'Подключение к серверу...')
  state.eventStore.setActorId(avatarId)
  if (avatarDid) state.eventStore.setActorDid(avatarDid)
  const coordinator = requests.adoptSyncCoordinator()
  coordinator?.setCurrentAvatarDid(avatarDid || avatarId)
  if (!coordinator)
    console.warn(
      '[Lifecycle] SyncCoordinator not available — ChatService.ensureReady() must run before openChat()',
    )

  if (!poolRouter.isInitialized) await poolRouter.initialize()
  if (!poolRouter.getConnectionForChat(chatId))
    await atMost(CONNECT_WAIT_MS, poolRouter.connectAll())
  if (!opening.isHeld()) return
  poolRouter.subscribe(chatId)
  // Other chats may wait there too: nobody waits for them.
  void requests.flushPendingSyncs()
  console.log(`[Lifecycle] ensureConnection(${chatId}): connected and subscribed`)
}

/** Fetches what the members have and this device lacks. */
export async function performSync(opening: Opening): Promise<void> {
  const { chatId, db, requests } = opening
  if (!requests.coordinator) return console.warn('[Lifecycle] performSync: no sync coordinator')
  opening.show('membership', 50, 'Синхронизация участников...')
  const chat = await db.chats.get(chatId)
  const streams = chat?.encryptionMode === 'none' ? PUBLIC_CHANNEL_STREAM_TYPES : undefined
  await requests.initiateSync(chatId, streams, { byHand: true })
  await requests.waitForSyncResponses(chatId)
  opening.show('complete', 100, 'Синхронизация завершена')
  console.log(`[Lifecycle] performSync(${chatId}): completed`)
}
