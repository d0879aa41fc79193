import { perOwner } from '@/base/per-owner'
import { isNonEmptyString, shortId } from '@/base/values'
import { holdsEpochKeys, isFutureEpoch } from '@/keys/epochs/chat-key-ask'
import {
  type ChatKeyRecord,
  ForeignChatKeyError,
  parseKeyExport,
  readExportedKey,
} from '@/keys/epochs/chat-key-records'
import type { SealedEpochLink } from '@/keys/epochs/epoch-links'
import type { AvatarRow } from '@/keys/rows'
import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import { carriesPreviousKeys, type EventContent, parseTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatRow, KeyRotationDebt } from '@/storage/schema'
import { resyncDropped } from '../receive/resync-dropped'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { readOwnStanding } from '../membership/read-own-standing'
import { getChatEncryptionMode } from '../send/encryption-mode'
import { ACCEPTED, defer, type MembershipVerdict, refuse } from '../membership/membership-context'
import { HELD_BY_REMOVED, type KeyRotationFacts, noteKeyEpochAt, rotationDebtState } from './debt'
import { confirmGivenKey } from './given-keys'
import { askForChatKey, endKeyRequestPause, epochRoomDeps, undecryptableRows } from './key-requests'

// ── Receiving a key rotation ──

/** Applies another member's chat key rotation event. `ts` is in µs on the relays' clock. */
export async function applyChatKeyRotation(
  context: ChatContext,
  chatId: string,
  { S: rotator, nv: version }: ProtocolEvent,
  content: EventContent | null,
  ts: number,
): Promise<MembershipVerdict> {
  if (typeof version !== 'number' || !version) return refuse('CK без версии эпохи')
  const { allowed } = await rotationRight(context, chatId, rotator)
  if (!allowed && !(await isReplacedEpoch(context, chatId, { rotator, version, ts }))) {
    console.log(
      `[ChatService] CK от ${rotator.slice(-8)}: действующего места нет, вернёмся добивкой`,
    )
    return defer('место крутившего ещё не действующее')
  }
  if (allowed) await noteKeyEpochAt(context.db, chatId, Math.floor(ts / 1000))
  const isTaken = await takeEpoch(context, { chatId, version }, content?.ke)
  if (isTaken) context.state.keylessChats.delete(chatId)
  const restored = await unwindEpochs(context, chatId)
  if (isTaken || restored) await retryWaitingEnvelopes(context, chatId)
  // This key may settle the chat's rotation debt. Settling can send events, which needs the lock.
  await context.locks.afterChatUnlock(chatId, () => context.membershipChanges.checkKeyDue(chatId))
  return ACCEPTED
}

/**
 * Whether a former member made this key while she had a seat, and a newer one has replaced it.
 * Others may have written under it before they learned of her exit. It can no longer become the
 * current key.
 */
async function isReplacedEpoch(
  { db, keys, state }: ChatContext,
  chatId: string,
  { rotator, version, ts }: { rotator: string; version: number; ts: number },
): Promise<boolean> {
  const current = await keys.chatKeys.getCurrentMetaKey(chatId)
  if (!current || version >= current.version) return false
  return state.membershipPeriods.seatedForEvent(chatId, rotator, ts, db)
}

interface OfferedEpoch {
  chatId: string
  version: number
}

/**
 * Stores the keys of a new epoch. Without the previous content key, only the new meta key can be
 * read.
 */
async function takeEpoch(
  context: ChatContext,
  epoch: OfferedEpoch,
  keyEpoch: unknown,
): Promise<boolean> {
  if (!isNonEmptyString(keyEpoch)) return false
  try {
    const offered = safeJsonParse(keyEpoch)
    const { nm, nc } = isRecord(offered) ? offered : {}
    // Store the content key first: a message whose metadata decrypts but whose content does not is
    // treated as corrupt.
    const hasContent = isNonEmptyString(nc) && (await takeContentKey(context, epoch, nc))
    return (isNonEmptyString(nm) && (await takeKey(context, epoch, 'meta', nm))) || hasContent
  } catch (error) {
    console.warn('[ChatService] CK: новая эпоха не принята:', error)
    return false
  }
}

/** Returns the keys in a rotation's payload that we can read, leaving out malformed ones. */
export async function offeredKeyTexts(
  { keys }: Pick<ChatContext, 'keys'>,
  chatId: string,
  keyEpoch: string,
): Promise<string[]> {
  const { nm, nc } = attempt(() => parseKeyExport(keyEpoch)) ?? {}
  const content = isNonEmptyString(nc) && (await keys.chatKeys.openUnderAnyContent(chatId, nc))
  return [nm, content]
    .filter(isNonEmptyString)
    .filter((text) => attempt(() => readExportedKey(text)))
}

function attempt<Result>(read: () => Result): Result | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

async function takeContentKey(
  context: ChatContext,
  epoch: OfferedEpoch,
  sealed: string,
): Promise<boolean> {
  const keyText = await context.keys.chatKeys.openUnderAnyContent(epoch.chatId, sealed)
  if (keyText !== null) return takeKey(context, epoch, 'content', keyText)
  console.log(
    `[ChatService] Content эпохи ${epoch.version} не для нас: ни одна известная эпоха его не открыла`,
  )
  return false
}

/**
 * Stores an offered key, unless it is already known, future-dated, over the limit or meant for
 * another chat.
 */
async function takeKey(
  context: ChatContext,
  { chatId, version }: OfferedEpoch,
  stream: 'meta' | 'content',
  keyText: string,
): Promise<boolean> {
  const { chatKeys } = context.keys
  const refused = (why: string): false => {
    console.info(`[ChatService] ${stream}-ключ эпохи ${version} ${why} (${shortId(chatId)})`)
    return false
  }
  try {
    if ((await chatKeys.epochMaterials(chatId, keyText)).has) {
      await confirmGivenKey(context, chatId, keyText)
      return false
    }
    if (isFutureEpoch(keyText))
      return refused('из будущего не взят: номер дальше суток вперёд от наших часов')
    if (!(await holdsEpochKeys(epochRoomDeps(context, false), chatId, keyText)))
      return refused('сверх предела материала не взят: ничего нечитаемого им не открылось')
    await chatKeys.importChatKey(chatId, keyText, stream)
  } catch (error) {
    if (error instanceof ForeignChatKeyError)
      return refused('не взят: он назван ключом другого чата')
    console.warn('[ChatService] CK: новая эпоха не принята:', error)
    return false
  }
  console.log(`[ChatService] Принят ${stream}-ключ эпохи ${version} в ${shortId(chatId)}`)
  return true
}

/** Retries the envelopes that were waiting for a key, once the chat lock is released. */
export async function retryWaitingEnvelopes(context: ChatContext, chatId: string): Promise<void> {
  const { seatWaits, locks } = context
  seatWaits.noteLogWaiting(chatId)
  await locks.afterChatUnlock(chatId, () => {
    resyncDropped(context, chatId)
    void seatWaits.wake(chatId)
  })
}

// ── Keys from the user's other devices ──

/** Stores the keys that another device of the user holds for a chat, unless they are known. */
export async function importKeysOfOwnDevice(
  context: ChatContext,
  chatId: string,
  metaKey?: string,
  contentKey?: string,
): Promise<void> {
  const { chatKeys } = context.keys
  if (!(await chatKeys.importMissingDualKeys(chatId, metaKey, contentKey))) return
  context.state.keylessChats.delete(chatId)
  await retryWaitingEnvelopes(context, chatId)
}

// ── Recovering older keys ──

/** Recovers older epoch keys from the logged rotation events. Returns how many were recovered. */
export async function restoreKeyEpochs(context: ChatContext, chatId: string): Promise<number> {
  const restored = await unwindEpochs(context, chatId)
  if (restored) await retryWaitingEnvelopes(context, chatId)
  return restored
}

interface Unwound {
  /**
   * The chat's key chain. The array is replaced on each change, so it can be compared by identity.
   */
  chain: readonly ChatKeyRecord[]
  /** The number of logged membership events, plus replaced rows. */
  events: number
}

const unwoundOf = perOwner<ChatContext, Map<string, Unwound>>(() => new Map())

async function unwindEpochs(context: ChatContext, chatId: string): Promise<number> {
  const { db, keys } = context
  const done = unwoundOf(context)
  const log = db.rawEvents.where('[chatId+streamType]').equals([chatId, 'membership'])
  const [chain, logged] = await Promise.all([keys.chatKeys.getChatKeyChain(chatId), log.count()])
  const events = logged + db.unverifiedEvents.replacements
  const before = done.get(chatId)
  if (before?.chain === chain && before.events === events) return 0

  const changes = await db.eventsOfTypes(chatId, ['CK'])
  const count = await unwindRotations(
    context,
    chatId,
    changes.map(({ envelope }) => envelope),
  )
  done.set(chatId, { chain: await keys.chatKeys.getChatKeyChain(chatId), events })
  return count
}

/** Recovers the keys that these rotation envelopes carry. Returns how many were recovered. */
async function unwindRotations(
  { keys }: Pick<ChatContext, 'keys'>,
  chatId: string,
  rotations: readonly string[],
): Promise<number> {
  const links = rotations.flatMap(parseEpochLinks)
  const count = links.length ? await keys.chatKeys.restoreEpochChain(chatId, links) : 0
  if (!count) return 0
  console.log(`[ChatService] Восстановлено эпох ключа чата: ${count} в ${shortId(chatId)}`)
  invalidateChatFacts(chatId)
  return count
}

function parseEpochLinks(envelope: string): SealedEpochLink[] {
  const { pm, pc, e: metadata } = parseTransport(envelope) ?? {}
  return [
    ...(pm ? [{ stream: 'meta', sealed: pm, metadata } as const] : []),
    ...(pc ? [{ stream: 'content', sealed: pc, metadata } as const] : []),
  ]
}

// ── Missing keys ──

/** Quarantines an envelope that no known key decrypts, and asks the members for the key. */
export async function holdUntilEpochKey(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<void> {
  const { id, c: chatId } = transport
  const metadata = { T: '', S: '' }
  // A member has just sent it, perhaps to open the chat to us. Events that are repeated to answer our request
  // must not lead to the next one.
  if (!context.quarantine.has(id)) endKeyRequestPause(context, chatId)
  await context.quarantine.hold({ transport, metadata, content: null, reason: 'epoch-key' })
  console.warn(`[ChatService] Карантин (нет ключа эпохи): ${id} в ${shortId(chatId)} — ждёт CK`)
  askForChatKey(context, chatId)
  if (carriesPreviousKeys(transport)) await unwindAsGuest(context, chatId)
  // The key may have arrived just before the envelope was quarantined.
  if (await context.keys.envelopes.opensMetadata(transport, chatId))
    await retryWaitingEnvelopes(context, chatId)
}

/**
 * Recovers older keys from quarantined rotations for a guest who knows nobody yet and so can ask nobody
 * for a key. If his link is older than the current key, but not from the first epoch, he can open neither
 * the genesis nor the rotations that the members send him again. Each rotation carries the key before it.
 */
async function unwindAsGuest(context: ChatContext, chatId: string): Promise<void> {
  if ((await context.db.chats.get(chatId))?.assemblyMissing !== 'genesis') return
  const waiting = await undecryptableRows(context, chatId)
  await unwindRotations(
    context,
    chatId,
    waiting.map(({ transport }) => transport),
  )
}

// ── Who rotates the key ──

export async function rotationRight(
  { permissions }: ChatContext,
  chatId: string,
  did: string,
): Promise<{ allowed: boolean }> {
  return { allowed: (await permissions.getParticipantPermissions(chatId, did)) !== null }
}

/**
 * Returns the local identity that should rotate the chat's key: the one that made the removal, or
 * else the chat's participant.
 */
export async function findRotatingAvatar(
  context: ChatContext,
  chat: ChatRow | undefined,
): Promise<AvatarRow | undefined> {
  const { by: debtor } = chat?.keyRotationDebt ?? {}
  const people = [...(await context.db.localAvatars()).values()]
  const own = debtor ? people.find(({ did }) => did === debtor) : undefined
  return own ?? context.identities.findSender(chat?.participantAvatarId)
}

/** Gathers the facts needed to settle a chat's rotation debt. */
export async function rotationFacts(
  context: ChatContext,
  chatId: string,
): Promise<KeyRotationFacts> {
  const chat = await context.db.chats.get(chatId)
  const [mode, rotator] = await Promise.all([
    getChatEncryptionMode(context, chatId),
    findRotatingAvatar(context, chat),
  ])
  const facts: KeyRotationFacts = {
    debt: chat?.keyRotationDebt,
    epochAt: chat?.keyEpochAt,
    isHolderBack: await isHolderBack(context, chatId, chat?.keyRotationDebt),
    encrypted: mode !== undefined && mode !== 'none',
    mayRotate: false,
    myDid: rotator?.did,
  }
  // Most chats owe nothing, and then our right need not be read.
  if (!rotator || rotationDebtState(facts) === 'rotated') return facts
  return { ...facts, mayRotate: await mayRotateChatKey(context, chatId, rotator.did) }
}

/**
 * Whether the removed member for whom the current key has to be replaced is a member again. A device that is
 * still receiving the chat's history may learn of her return last.
 */
async function isHolderBack(
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
  debt: KeyRotationDebt | undefined,
): Promise<boolean> {
  if (debt?.reason !== HELD_BY_REMOVED || !debt.target) return false
  return Boolean((await anySeatOf({ db }, chatId, debt.target))?.isActive)
}

/** Whether a local identity may start a new epoch. In a channel, members ignore a reader's. */
export const mayRotateChatKey = async (
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<boolean> =>
  (await rotationRight(context, chatId, did)).allowed &&
  (await readOwnStanding(context, chatId, did)).mayPost
