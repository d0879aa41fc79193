import { openPoolKey } from '@/keys/sealed/sealed-keys'
import {
  buildDirectRefused,
  CHATKEY_ASK_KIND,
  REFUSED_BECAUSE_BLOCKED,
} from '@/protocol/contact/asks'
import type { PoolConfig } from '@/storage/schema'
import { settingOrDefault } from '@/storage/settings/defaults'
import type { ChatContext } from '../context'
import { isPersonBlockedIn } from '../devices/blocks'
import { blockListOf } from '../devices/devices'
import { chatKeyAsk } from '../rotation/key-requests'
import type { MailboxRules } from '../ports'

/** Opens the own mailbox, where strangers leave their first word. Runs again with each start. */
export async function startKnockInbox(context: ChatContext, avatarId: string): Promise<void> {
  const { wsAdapter, ports, keys } = context
  const pool = await ports.knocks.ensureMailboxPool().catch(() => undefined)
  if (pool === null) return
  const mailboxPublicKey = pool?.vaultPublicKey
  const hotPublicKey = keys.avatarKeys.getHotPublicKey(avatarId)
  const isHotKeyHere = hotPublicKey && (await keys.hotKeys.status(avatarId)) === 'present'
  if (!pool || !mailboxPublicKey || !isHotKeyHere) {
    const found = `ключ ящика=${Boolean(mailboxPublicKey)} hot=${Boolean(isHotKeyHere)}`
    console.warn(`[ChatService] Ящик не поднят: ${found}`)
    ports.knocks.configure(null)
    return
  }

  const serverUrl = await introduceToRelays(context, pool)
  const rules = rulesOf(context, avatarId, mailboxPublicKey, hotPublicKey)
  const mailbox = ports.knocks.configure(rules)
  const router = wsAdapter.getPoolRouter()
  router.subscribe(mailbox)
  if (!serverUrl) {
    console.warn(
      `[ChatService] Ящик ${mailbox} заведён, но сервер ещё неизвестен: слушать начнём, как только поднимется обычный пул`,
    )
    return listenMailboxWhenPoolReady(context, avatarId)
  }
  router.connectToServer(serverUrl, [pool.id]).catch((error: unknown) => {
    console.warn('[ChatService] Ящик без связи, подписка ждёт:', error)
  })
  console.log(`[ChatService] Личный ящик слушается: ${mailbox}`)
}

/**
 * Gives the router the key that proves the mailbox, and answers the mailbox's relay: that of the
 * first ordinary pool, when it has none yet.
 */
async function introduceToRelays(
  { db, wsAdapter, keys }: ChatContext,
  pool: PoolConfig,
): Promise<string> {
  const router = wsAdapter.getPoolRouter()
  const serverUrl = pool.serverUrl || relayOfOthers(router.getUserPools())
  // The rest of the row, with its sealed key, is not ours to write.
  if (serverUrl !== pool.serverUrl) await db.pools.update(pool.id, { serverUrl })
  const known = router.getPool(pool.id)
  if (known?.vaultPrivateKey && known.serverUrl === serverUrl) return serverUrl
  const vaultPrivateKey = await openPoolKey(pool, keys.keyStore)
  router.registerPool({ ...pool, serverUrl, ...(vaultPrivateKey && { vaultPrivateKey }) })
  return serverUrl
}

const relayOfOthers = (pools: readonly PoolConfig[]): string =>
  pools.find(({ serverUrl }) => serverUrl)?.serverUrl ?? ''

/** Whose mailbox waits for a pool with an address. */
const waiting = new WeakMap<ChatContext, string>()

/** Opens the mailbox again once another pool tells where a relay is. One wait serves all calls. */
export function listenMailboxWhenPoolReady(context: ChatContext, avatarId: string): void {
  const isWaiting = waiting.has(context)
  waiting.set(context, avatarId)
  if (isWaiting) return
  const router = context.wsAdapter.getPoolRouter()
  const stop = router.onPoolReady(() => {
    const latest = waiting.get(context)
    if (latest === undefined || !relayOfOthers(router.getUserPools())) return
    waiting.delete(context)
    stop()
    startKnockInbox(context, latest).catch((error: unknown) => {
      console.warn('[ChatService] Ящик не поднят и со вторым заходом:', error)
    })
  })
}

// ── What decides about a knock ──

const rulesOf = (
  context: ChatContext,
  avatarId: string,
  mailboxPublicKey: string,
  hotPublicKey: string,
): MailboxRules => ({
  mailboxPublicKey,
  /** It may change while the mailbox is open. */
  get hotPublicKey() {
    return context.keys.avatarKeys.getHotPublicKey(avatarId) ?? hotPublicKey
  },
  decrypt: (sealed) => context.keys.hotKeys.openSealed(avatarId, sealed),
  strangersMayKnock: () => settingOrDefault(context.ports.identity.settings(), 'strangersMayKnock'),
  isPersonBlocked: (did) => isPersonBlocked(context, did),
  refuseBlocked: (...sender) => refuseBlocked(context, ...sender),
  isKnown: async (did) =>
    (await context.db.chatIntroductions.where({ avatarDid: did }).count()) > 0,
  onProtocolKnock: (...knock) => answerKeyKnock(context, ...knock),
})

/** An unreadable list blocks nobody. */
async function isPersonBlocked({ ports }: ChatContext, did: string): Promise<boolean> {
  try {
    const identity = ports.identity.current()
    if (!identity?.did) throw new Error('личности нет: чёрный список не прочесть')
    return await isPersonBlockedIn(blockListOf(ports.account, identity), did)
  } catch (error) {
    console.warn('[ChatService] чёрный список не прочитан, стук судим без него:', error)
    return false
  }
}

/** Tells blocked people that they are, if the person wants that. */
async function refuseBlocked(
  { ports }: ChatContext,
  did: string,
  mailboxPublicKey: string,
  hotPublicKey: string,
): Promise<void> {
  const identity = ports.identity.current()
  if (!settingOrDefault(ports.identity.settings(), 'tellBlockedTheyAreBlocked')) return
  if (!identity?.did) return
  const peer = { did, mailboxPublicKey, hotPublicKey }
  await ports.knocks.seal(identity, peer, buildDirectRefused(REFUSED_BECAUSE_BLOCKED))
  console.log(`[ChatService] Чёрный список: отказ отправлен ${did.slice(-12)}`)
}

/** Members ask each other for chat keys by knocks, too. */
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
  return true
}
