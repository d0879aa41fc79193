import { logError } from '@/base/errors'
import { perOwner } from '@/base/per-owner'
import { openPoolKey } from '@/keys/sealed/sealed-keys'
import {
  buildDirectRefused,
  CHATKEY_ASK_KIND,
  REFUSED_BECAUSE_BLOCKED,
} from '@/protocol/contact/knock-messages'
import { fieldsOf } from '@/protocol/encoding'
import { computeMailboxChatId } from '@/protocol/crypto/vault-keys'
import { relaysOf } from '@/relay/mailbox-relays'
import type { PoolConfig } from '@/storage/schema'
import { settingOrDefault } from '@/storage/settings/registry'
import type { ChatContext } from '../chat-context'
import { isPersonBlocked } from '../devices/is-person-blocked'
import { type AwaitedGuests, joinsSoon } from '../rotation/help-outdated-member'
import { chatKeyAsk } from '../rotation/key-requests'
import type { MailboxRules } from '../ports'

/**
 * Starts listening on our mailbox, where strangers send knocks. Runs every time the services start.
 */
export async function startKnockInbox(context: ChatContext, avatarId: string): Promise<void> {
  const { wsAdapter, ports, keys } = context
  if (!ports.mailbox) return
  const pool = await ports.mailbox.ensureMailboxPool().catch(() => undefined)
  if (pool === null) return
  const mailboxPublicKey = pool?.vaultPublicKey
  // If a relay connects early in the start-up, the cache of public keys is still empty.
  const isHotKeyHere = (await keys.hotKeys.status(avatarId)) === 'present'
  const hotPublicKey = isHotKeyHere && (await keys.hotKeys.publicKey(avatarId))
  if (!pool || !mailboxPublicKey || !hotPublicKey) {
    const found = `ключ ящика=${Boolean(mailboxPublicKey)} hot=${Boolean(hotPublicKey)}`
    console.warn(`[ChatService] Ящик не поднят: ${found}`)
    ports.knocks?.configure(null)
    return
  }

  const relays = await registerMailboxPool(context, pool)
  const rules = buildMailboxRules(context, avatarId, mailboxPublicKey, hotPublicKey)
  ports.knocks?.configure(rules)
  const mailbox = computeMailboxChatId(mailboxPublicKey)
  const router = wsAdapter.getPoolRouter()
  router.subscribe(mailbox)
  if (!relays.length) {
    console.warn(
      `[ChatService] Ящик ${mailbox} заведён, но сервер ещё неизвестен: слушать начнём, как только поднимется обычный пул`,
    )
    return listenMailboxWhenPoolReady(context, avatarId)
  }
  for (const serverUrl of relays)
    router.connectToServer(serverUrl, [pool.id]).catch((error: unknown) => {
      console.warn('[ChatService] Ящик без связи, подписка ждёт:', error)
    })
  console.log(`[ChatService] Личный ящик слушается: ${mailbox}`)
}

/**
 * Registers the mailbox pool and its key with the router, and returns the URLs of its relays. A mailbox
 * without a relay adopts that of the first regular pool.
 */
async function registerMailboxPool(
  { db, wsAdapter, keys }: ChatContext,
  pool: PoolConfig,
): Promise<string[]> {
  const router = wsAdapter.getPoolRouter()
  const serverUrl = pool.serverUrl || firstRelayUrl(router.getUserPools())
  // Update only the URL, so that the row's sealed key is left untouched.
  if (serverUrl !== pool.serverUrl) await db.pools.update(pool.id, { serverUrl })
  const known = router.getPool(pool.id)
  const relays = relaysOf({ ...pool, serverUrl }, router.getUserPools())
  if (known?.vaultPrivateKey && known.serverUrl === serverUrl) return relays
  const vaultPrivateKey = await openPoolKey(pool, keys.keyStore)
  router.registerPool({ ...pool, serverUrl, ...(vaultPrivateKey && { vaultPrivateKey }) })
  return relays
}

const firstRelayUrl = (pools: readonly PoolConfig[]): string =>
  pools.find(({ serverUrl }) => serverUrl)?.serverUrl ?? ''

/** The avatar id whose mailbox is waiting for a pool with a relay URL. */
const waiting = new WeakMap<ChatContext, string>()

/**
 * Retries opening the mailbox once a regular pool with a relay URL is ready. Repeated calls share
 * one listener.
 */
export function listenMailboxWhenPoolReady(context: ChatContext, avatarId: string): void {
  const isWaiting = waiting.has(context)
  waiting.set(context, avatarId)
  if (isWaiting) return
  const router = context.wsAdapter.getPoolRouter()
  const stop = router.onPoolReady(() => {
    const latest = waiting.get(context)
    if (latest === undefined || !firstRelayUrl(router.getUserPools())) return
    waiting.delete(context)
    stop()
    startKnockInbox(context, latest).catch((error: unknown) => {
      console.warn('[ChatService] Ящик не поднят и со вторым заходом:', error)
    })
  })
}

// ── Rules for incoming knocks ──

const buildMailboxRules = (
  context: ChatContext,
  avatarId: string,
  mailboxPublicKey: string,
  hotPublicKey: string,
): MailboxRules => ({
  mailboxPublicKey,
  /** A getter, because the hot key may rotate while the mailbox is open. */
  get hotPublicKey() {
    return context.keys.avatarKeys.getHotPublicKey(avatarId) ?? hotPublicKey
  },
  decrypt: (sealed) => context.keys.hotKeys.openSealed(avatarId, sealed),
  async otherKeys() {
    const { avatarKeys, hotKeys } = context.keys
    const current = avatarKeys.getHotPublicKey(avatarId)
    const owners = context.identities.all().map(({ id }) => id)
    const rows = await context.db.hotKeys.where('avatarId').anyOf(owners).toArray()
    return rows.flatMap(({ avatarId: owner, publicKey }) => {
      const key = publicKey === current ? undefined : hotKeys.forPublicKey?.(publicKey)
      if (!key) return []
      return { hotPublicKey: publicKey, decrypt: (sealed) => key.openSealed(owner, sealed) }
    })
  },
  strangersMayKnock: () => settingOrDefault(context.ports.identity.settings(), 'strangersMayKnock'),
  isPersonBlocked: (did) => isPersonBlocked(context, context.identities.current(), did),
  refuseBlocked: (...sender) => refuseBlocked(context, ...sender),
  isKnown: async (did) =>
    (await context.db.chatIntroductions.where({ avatarDid: did }).count()) > 0,
  onProtocolKnock: (...knock) => answerKeyKnock(context, ...knock),
})

/** Sends a refusal to a blocked sender, if the user has enabled that setting. */
async function refuseBlocked(
  { ports }: ChatContext,
  did: string,
  mailboxPublicKey: string,
  hotPublicKey: string,
): Promise<void> {
  const identity = ports.identity.current()
  if (!settingOrDefault(ports.identity.settings(), 'tellBlockedTheyAreBlocked')) return
  if (!identity?.did || !ports.knocks) return
  const peer = { did, mailboxPublicKey, hotPublicKey }
  await ports.knocks.seal(identity, peer, buildDirectRefused(REFUSED_BECAUSE_BLOCKED))
  console.log(`[ChatService] Чёрный список: отказ отправлен ${did.slice(-12)}`)
}

/**
 * Handles a chat key request or response that arrived as a knock. Returns false if there is no
 * service to handle it yet.
 */
async function answerKeyKnock(
  context: ChatContext,
  kind: string,
  senderDid: string,
  message: object,
): Promise<boolean> {
  const ask = chatKeyAsk(context)
  if (!ask) return false
  const outcome = await (kind === CHATKEY_ASK_KIND
    ? ask.onAsk(senderDid, message)
    : ask.onGive(senderDid, message))
  console.log(`[ChatService] Служебный стук ${kind}: ${outcome}`)
  if (outcome === 'no-seat')
    answerAfterJoin(context, senderDid, message).catch(
      logError('[ChatService] A newcomer was not given the key:'),
    )
  return true
}

/** The newcomers whose joins are awaited. */
const newcomersOf = perOwner<ChatContext, AwaitedGuests>(() => new Map())

/**
 * Answers a chat key request that arrived before its sender's join event, once that event has been applied. The
 * sender would repeat the request only after `CHATKEY_ASK_COOLDOWN_SECONDS`.
 */
async function answerAfterJoin(
  context: ChatContext,
  senderDid: string,
  request: object,
): Promise<void> {
  const { chatId } = fieldsOf(request)
  if (typeof chatId !== 'string' || !(await context.db.chats.get(chatId))) return
  if (await joinsSoon(context, chatId, senderDid, newcomersOf(context)))
    await chatKeyAsk(context)?.onAsk(senderDid, request)
}
