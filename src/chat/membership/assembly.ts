import { shortId } from '@/base/values'
import { perOwner } from '@/base/per-owner'
import { isValidChatType } from '@/protocol/codes'
import { verifyJoinDidBinding } from '@/protocol/crypto/did'
import { isRecord } from '@/protocol/encoding'
import { parseTransport } from '@/protocol/events/envelope'
import { envelopeSigner } from '@/protocol/crypto/signatures'
import { nowMicroseconds } from '@/protocol/time'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import type { ChatDatabase } from '@/storage/database'
import { cacheUntilTablesChange } from '@/storage/db/watch-table'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import { materializeBacklog } from '../receive/backlog'
import { toRawEventRow } from '../receive/event-log'
import { anySeatOf } from './any-seat-of'
import { type GenesisFacts, invalidateChatFacts } from './processor'
import type { ChatFeature } from './chat-promises'
import { storedEventOf } from './membership-storage'
import { readPackChat } from './pack-chat'
import { verifyGenesis } from './verify-genesis'

// ── Assembly: a chat is complete once its genesis and its creator's join event are stored ──

/**
 * Updates the chat's row from its genesis, and requests history if the genesis or the creator's
 * join is missing.
 */
export async function ensureChatAssembled(context: ChatContext, chatId: string): Promise<void> {
  const { db, membership } = context
  const chat = await db.chats.get(chatId)
  if (!chat || chatIsLeft(chat)) return
  const facts = await membership.getGenesisFacts(chatId)
  if (facts) {
    await updateClassFromGenesis(context, chat, facts)
    await dropFalsePack(context, chat)
  }

  const assemblyMissing = await missingPartOf(context, chatId, facts)
  if (assemblyMissing !== chat.assemblyMissing)
    await db.chats.update(chatId, { assemblyMissing } as Partial<ChatRow>)
  if (assemblyMissing) {
    if (assemblyMissing !== chat.assemblyMissing)
      console.warn(`[ChatService] Чат ${shortId(chatId)} не собран: нет ${assemblyMissing}`)
    fetchMissing(context, chatId)
    return
  }
  retriesOf(context).delete(chatId)
  if (chat.assemblyMissing) console.log(`[ChatService] Чат ${shortId(chatId)} собран`)
}

/** Completes the chats whose last events were applied just before the page closed. */
export async function resumeAssembly(context: ChatContext): Promise<void> {
  for (const chatId of await incompleteChats(context.db)) await ensureChatAssembled(context, chatId)
}

/** Cached, because each start of the services asks, and there is hardly ever one. */
const incompleteChats = cacheUntilTablesChange(['chats'], async ({ chats }: ChatDatabase) =>
  (await chats.toArray()).flatMap(({ id, assemblyMissing }) => (assemblyMissing ? id : [])),
)

/** A sticker's invite can call any chat a pack, until the chat's genesis says otherwise. */
async function dropFalsePack(context: ChatContext, { id, metadata }: ChatRow): Promise<void> {
  if (!isRecord(metadata) || !metadata.isStickerPack) return
  if ((await readPackChat(context, id)).kind !== 'other') return
  console.warn(`[ChatService] ${shortId(id)} is no sticker pack`)
  await context.stickers?.uninstallPack(id)
  await context.db.chats.update(id, { metadata: { ...metadata, isStickerPack: undefined } })
}

async function missingPartOf(
  context: ChatContext,
  chatId: string,
  facts: GenesisFacts | undefined,
): Promise<'genesis' | 'creator_join' | undefined> {
  if (!facts) return 'genesis'
  return (await anySeatOf(context, chatId, facts.creatorDid)) ? undefined : 'creator_join'
}

async function updateClassFromGenesis(
  { db, chatEncryptionMode }: ChatContext,
  { id: chatId, type, encryptionMode, promises, createdBy }: ChatRow,
  { creatorDid, chatForm, encryptionMode: mode, promises: made }: GenesisFacts,
): Promise<void> {
  const isUnnamed = createdBy === ''
  // Another of the user's devices may have created the chat.
  const own = isUnnamed ? await db.avatars.where({ did: creatorDid }).first() : undefined
  const change: Partial<ChatRow> = {
    ...(isUnnamed && { createdBy: own?.id ?? creatorDid }),
    ...(isValidChatType(chatForm) && chatForm !== type && { type: chatForm }),
    ...(mode && mode !== encryptionMode && { encryptionMode: mode }),
    ...(made.known && !isKept(made, promises) && { promises: flagsOf(made) }),
  }
  if (!made.known)
    console.warn(
      `[ChatService] Чат ${shortId(chatId)}: поле ft genesis не по правилам — обещания неизвестны, квитанций и реакций нет (T-083)`,
    )
  if (!Object.keys(change).length) return
  await db.chats.update(chatId, change)
  chatEncryptionMode.delete(chatId)
  console.log(`[ChatService] Чат ${shortId(chatId)}: класс из genesis — ${JSON.stringify(change)}`)
}

type Flags = Record<ChatFeature, boolean>

const flagsOf = ({ readReceipts, reactions }: Flags): Flags => ({ readReceipts, reactions })

const isKept = (made: Flags, stored: ChatRow['promises']): boolean =>
  stored?.readReceipts === made.readReceipts && stored.reactions === made.reactions

export const ASSEMBLY_RETRY_BASE_MS = 10_000
export const ASSEMBLY_RETRY_MAX_MS = 300_000

interface Retry {
  attempts: number
  /** The earliest time of the next attempt (ms). */
  nextAt: number
}

const retriesOf = perOwner<ChatContext, Map<string, Retry>>(() => new Map())

/** Starts a history sync for the chat, with exponential backoff. Does not wait for the sync. */
function fetchMissing(context: ChatContext, chatId: string): void {
  const retries = retriesOf(context)
  const { attempts, nextAt } = retries.get(chatId) ?? { attempts: 0, nextAt: 0 }
  const now = Date.now()
  if (nextAt > now) return
  const pause = Math.min(ASSEMBLY_RETRY_BASE_MS * 2 ** attempts, ASSEMBLY_RETRY_MAX_MS)
  retries.set(chatId, { attempts: attempts + 1, nextAt: now + pause })
  countWork('sync.assemblyRetry', 1, chatId)
  context.sync?.initiateSync(chatId).catch((error: unknown) => {
    console.error(`[ChatService] Досбор чата ${shortId(chatId)} не удался:`, error)
  })
}

// ── Bootstrap: a chat's first events, supplied by an invite or an account file ──

export interface BootstrapItem {
  type: 'G' | 'J'
  /** The envelope as a JSON string. */
  envelope: string
}

export const BOOTSTRAP_ENVELOPE_MAX_CHARS = 256 * 1024

/**
 * Verifies and stores a chat's first events from an invite or an account file. Returns how many
 * were stored.
 */
export async function ingestBootstrapEnvelopes(
  context: ChatContext,
  chatId: string,
  items: readonly BootstrapItem[],
): Promise<number> {
  let taken = 0
  for (const item of items) if (await takeFirstEvent(context, chatId, item)) taken++
  if (!taken) return 0
  invalidateChatFacts(chatId)
  await materializeBacklog(context, chatId, { whenBusy: 'rerun' })
  await ensureChatAssembled(context, chatId)
  return taken
}

async function takeFirstEvent(
  context: ChatContext,
  chatId: string,
  { type, envelope }: BootstrapItem,
): Promise<boolean> {
  const { db, keys } = context
  const transport = readFirst(chatId, envelope)
  if (!transport || (await db.rawEvents.get(transport.id))) return false
  const event = await storedEventOf(chatId, envelope, keys.chatKeys)
  const refusal = await refusalOf(chatId, { type, transport, event })
  if (refusal || !event) {
    console.warn(`[ChatService] Bootstrap: ${refusal}`)
    return false
  }
  const timed = { ...transport, ts: transport.ts || nowMicroseconds() }
  await db.saveRawEvent({
    ...toRawEventRow(timed, event),
    envelope: JSON.stringify(transport),
  })
  return true
}

function readFirst(chatId: string, envelope: string): TransportEnvelope | undefined {
  const refuse = (why: string): undefined => {
    console.warn(`[ChatService] Bootstrap: ${why}`)
  }
  if (envelope.length > BOOTSTRAP_ENVELOPE_MAX_CHARS)
    return refuse(`конверт ${envelope.length} б сверх предела ${BOOTSTRAP_ENVELOPE_MAX_CHARS}`)
  const transport = parseTransport(envelope)
  if (!transport) return refuse('конверт не разобран')
  const isHere = transport.id && transport.c === chatId
  return isHere ? transport : refuse(`конверт не от этого чата: ${transport.id}`)
}

interface FirstEvent {
  type: string
  transport: TransportEnvelope
  event: ProtocolEvent | undefined
}

/**
 * Returns why a bootstrap event is rejected, or undefined. Nothing is known about the chat yet, so
 * each event must be verifiable on its own.
 */
async function refusalOf(
  chatId: string,
  { type, transport: { id }, event }: FirstEvent,
): Promise<string | undefined> {
  if (!event) return `конверт ${id} не прочитан — проверить нечем`
  if (event.T !== type) return `тип ${type} не совпал с конвертом ${event.T}`
  if (type === 'G')
    return (await verifyGenesis(event, chatId)) ? undefined : `genesis ${id} не привязан к чату`
  if (!(await verifyJoinDidBinding(event))) return `J ${id} без доказательства владения DID`
  const { valid } = await envelopeSigner.verify(event, String(event.pk))
  return valid ? undefined : `J ${id} не подписан своим ключом`
}
