import { accountVaultPool } from '@/account/vault-pool'
import type { ChatContext } from '@/chat/chat-context'
import type { OwnIdentity } from '@/chat/ports'
import { tryTabLock } from '@/platform/tabs/tab-locks'
import { buildParticipantCard } from '@/protocol/contact/cards'
import { type LobbyDescriptor, verifyLobbyDescriptor } from '@/protocol/contact/keepers'
import { type BuddyRequest, buildBuddyRequest } from '@/protocol/contact/knock-messages'
import { getBuddyLobby } from '@/relay/runtime-config'
import type { ChatDatabase } from '@/storage/database'
import type { BuddyBotRecord, PoolConfig } from '@/storage/schema'
import { answerFromDb, KnockBeaconTimeout, knockUntilAnswered, relayRefusals } from '../beacon'
import { buildKnock } from '../send-knock'
import { followIntroductions } from './follow-introductions'
import { saveKeeper } from './keeper-records'

export interface KeeperRequestOptions {
  /** Called with the translated name of each step. */
  onStatus?: (text: string) => void
  /** How long to keep knocking. Defaults to ten minutes. */
  capMs?: number
}

/** The deployment has no usable lobby, or it cannot be reached or does not answer. */
export class LobbyError extends Error {
  override readonly name = 'LobbyError'

  constructor(
    readonly code: 'lobby-unavailable' | 'lobby-silent',
    options?: ErrorOptions,
  ) {
    super(code, options)
  }
}

/**
 * Asks the lobby for a keeper, and resolves once the keeper has joined the account's storage chat.
 * Only one request per account can run at a time.
 */
export async function requestBuddyFromLobby(
  context: ChatContext,
  { onStatus = () => {}, capMs }: KeeperRequestOptions = {},
): Promise<BuddyBotRecord> {
  const { db, ports } = context
  const text = (key: string) => ports.screens.text(key)
  const card = getBuddyLobby()
  if (!card) throw new LobbyError('lobby-unavailable')
  const release = await tryTabLock(`${db.name}:buddy-request`)
  if (!release) throw new Error('Buddy request already in progress')
  const stops: (() => void)[] = [release]
  try {
    onStatus(text('buddy.status_preparing'))
    const identity = ports.identity.current()
    if (!identity?.did) throw new Error('No avatar selected')
    const lobby = await verifiedLobby(card)
    onStatus(text('buddy.status_creating_chat'))
    const storageChat = await ports.account?.storageChat(identity)
    if (!storageChat) throw new Error('The account has no storage chat')
    const pool = await connectVault(context, storageChat)
    const content = await buildRequest(context, identity, pool.vaultPublicKey)

    stops.push(followIntroductions(context, identity, lobby))
    const seen = await knockAtLobby(context, {
      identity,
      lobby,
      content,
      storageChat,
      onStatus,
      capMs,
    })
    onStatus(text('buddy.status_registering'))
    const keeper = await saveKeeper(db, seen.did, seen.name)
    ports.account?.scheduleVaultUpdate()
    onStatus('')
    return keeper
  } finally {
    for (const stop of stops) stop()
  }
}

async function verifiedLobby(card: unknown): Promise<LobbyDescriptor> {
  const check = await verifyLobbyDescriptor(card)
  // Safe cast: a descriptor that verifies has all fields.
  if (check.ok) return card as LobbyDescriptor
  console.error(`[BuddyBot] Lobby descriptor rejected: ${check.reason}`)
  throw new LobbyError('lobby-unavailable')
}

type VaultPool = PoolConfig & { vaultPublicKey: string }

/** Connects to the pool that holds the storage chat and the mailbox, where the keeper will knock. */
async function connectVault(
  { db, ports, wsAdapter }: ChatContext,
  storageChat: string,
): Promise<VaultPool> {
  await ports.mailbox?.ensureMailboxPool()
  const pool = await accountVaultPool(db)
  const { vaultPublicKey } = pool ?? {}
  if (!pool || !vaultPublicKey || !(pool.vaultPrivateKey || pool.sealed))
    throw new Error('Vault pool not configured — sync chat requires vault pool')
  const router = wsAdapter.getPoolRouter()
  if (pool.serverUrl)
    router
      .connectToServer(pool.serverUrl, [pool.id])
      .catch((error: unknown) => console.warn('[BuddyBot] The vault pool has no relay yet:', error))
  router.subscribe(storageChat)
  return { ...pool, vaultPublicKey }
}

async function buildRequest(
  { keys }: ChatContext,
  { id, name }: OwnIdentity,
  mailboxPublicKey: string,
): Promise<BuddyRequest> {
  const { hotKeys, coldKeys, avatarKeys } = keys
  const hotPublicKey = await hotKeys.publicKey(id)
  if (!hotPublicKey || (await hotKeys.status(id)) !== 'present')
    throw new Error('Cannot knock: no hot key for avatar')
  const coldPublicKey = avatarKeys.getColdPublicKey(id)
  if (!coldPublicKey) throw new Error('Cannot knock: no cold key for avatar')
  const card = await buildParticipantCard({
    coldPublicKey,
    hotPublicKey,
    mailboxPublicKey,
    name,
    prove: async (did, key) => (await coldKeys.proveOwnership(id, did, key)).signature,
  })
  return buildBuddyRequest({ card })
}

interface LobbyKnock {
  identity: OwnIdentity
  lobby: LobbyDescriptor
  content: BuddyRequest
  storageChat: string
  onStatus: (text: string) => void
  capMs: number | undefined
}

async function knockAtLobby(
  context: ChatContext,
  { identity, lobby, content, storageChat, onStatus, capMs }: LobbyKnock,
): Promise<SeenKeeper> {
  const text = (key: string, values?: Record<string, unknown>) =>
    context.ports.screens.text(key, values)
  const router = context.wsAdapter.getPoolRouter()
  const known = await knownBots(context.db)
  const { chatId: mailboxChatId, hotPublicKey } = lobby
  if (!router.getConnectionForChat(mailboxChatId)) {
    console.error('[BuddyBot] No relay connection serves the lobby')
    // Any connected relay can reach the lobby, so this device is offline.
    throw new LobbyError('lobby-silent')
  }
  onStatus(text('buddy.status_knocking'))
  const onProgress = (tried: number) =>
    onStatus(tried ? text('buddy.status_pow_progress', { tried }) : text('buddy.status_pow'))
  try {
    return await knockUntilAnswered({
      async knock(signal) {
        const order = { sender: identity, mailboxChatId, hotPublicKey, content, onProgress, signal }
        const frame = await buildKnock(context, order)
        if (signal.aborted) return
        onStatus(text('buddy.status_knocking'))
        router.sendTransportEnvelope(frame)
      },
      answers: answerFromDb(() => keeperSeenInSyncChat(context.db, storageChat, known)),
      whenReady: (signal) => router.whenChatRoutable(mailboxChatId, signal),
      refused: relayRefusals(router, mailboxChatId),
      onRetry: (n) => onStatus(text('buddy.status_knocking_again', { n })),
      capMs,
    })
  } catch (error) {
    throw error instanceof KnockBeaconTimeout
      ? new LobbyError('lobby-silent', { cause: error })
      : error
  }
}

export interface SeenKeeper {
  did: string
  name?: string | undefined
}

/** Returns the DIDs in the storage chat that cannot be a new keeper. */
async function knownBots({ avatars, buddyBots }: ChatDatabase): Promise<Set<string>> {
  const [own, keepers] = await Promise.all([avatars.toArray(), buddyBots.toArray()])
  return new Set([...own.map(({ did }) => did), ...keepers.map(({ buddyDid }) => buddyDid)])
}

/** Returns a member of the storage chat that is neither ours nor a known keeper. */
export async function keeperSeenInSyncChat(
  db: ChatDatabase,
  storageChat: string,
  known: ReadonlySet<string>,
): Promise<SeenKeeper | null> {
  const seats = await db.getActiveIntroductions(storageChat)
  // The grant reserves a seat for the keeper. Only its own join shows that the grant has reached it.
  const seat = seats.find((each) => each.didProofSignature && !known.has(each.avatarDid))
  return seat ? { did: seat.avatarDid, name: seat.avatarName } : null
}
