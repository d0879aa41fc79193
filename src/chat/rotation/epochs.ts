import { holdsEpochKeys, isFutureEpoch } from '@/keys/epochs/chat-key-ask'
import { type ChatKeyRecord, ForeignChatKeyError } from '@/keys/epochs/chat-key-records'
import type { SealedEpochLink } from '@/keys/epochs/epoch-links'
import type { AvatarRow } from '@/keys/ports'
import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import { isNonEmptyString, isRecord, safeJsonParse } from '@/protocol/encoding'
import type { EventContent } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { ChatRow } from '@/storage/schema'
import type { ChatContext } from '../context'
import { senderOf } from '../send/identity'
import { getChatEncryptionMode } from '../send/mode'
import { ACCEPTED, defer, type MembershipVerdict, refuse } from '../membership/context'
import { type KeyRotationFacts, noteKeyEpochAt } from './debt'
import { askForChatKey, epochRoom } from './key-requests'

const shortName = (chatId: string): string => chatId.slice(-12)

// ── A member has changed the chat's key ──

/** Takes a new chat key over. `ts` is microseconds. */
export async function applyChatKeyRotation(
  context: ChatContext,
  chatId: string,
  { S: rotator, nv: version }: ProtocolEvent,
  content: EventContent | null,
  ts: number,
): Promise<MembershipVerdict> {
  if (typeof version !== 'number' || !version) return refuse('CK без версии эпохи')
  if (!(await rotationRight(context, chatId, rotator)).allowed) {
    console.log(
      `[ChatService] CK от ${rotator.slice(-8)}: действующего места нет, вернёмся добивкой`,
    )
    return defer('место крутившего ещё не действующее')
  }
  await noteKeyEpochAt(context.db, chatId, Math.floor(ts / 1000))
  const epoch = { chatId, name: `эпохи ${version}` }
  const isTaken = await takeEpoch(context, epoch, content?.ke)
  const restored = await unwindEpochs(context, chatId)
  if (isTaken || restored) await openWaiting(context, epoch)
  // The key that the chat owed may be this one. Paying it sends, which needs the lock.
  await context.locks.afterChatUnlock(chatId, () => context.settleKeyRotationLater(chatId))
  return ACCEPTED
}

interface OfferedEpoch {
  chatId: string
  /** For the log. */
  name: string
}

/** Whoever lacks the key before this one can open the new metadata key only. */
async function takeEpoch(
  context: ChatContext,
  epoch: OfferedEpoch,
  keyEpoch: unknown,
): Promise<boolean> {
  if (!isNonEmptyString(keyEpoch)) return false
  try {
    const offered = safeJsonParse(keyEpoch)
    const { nm, nc } = isRecord(offered) ? offered : {}
    // Content first: a message whose metadata opens while its content does not counts as damaged.
    const hasContent = isNonEmptyString(nc) && (await takeContentKey(context, epoch, nc))
    return (isNonEmptyString(nm) && (await takeKey(context, epoch, 'meta', nm))) || hasContent
  } catch (error) {
    console.warn('[ChatService] CK: новая эпоха не принята:', error)
    return false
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
    `[ChatService] Content ${epoch.name} не для нас: ни одна известная эпоха его не открыла`,
  )
  return false
}

/** Stores a key that is new here, unless it was offered for some other end than this chat's. */
async function takeKey(
  context: ChatContext,
  { chatId, name }: OfferedEpoch,
  stream: 'meta' | 'content',
  keyText: string,
): Promise<boolean> {
  const { chatKeys } = context.keys
  const refused = (why: string): false => {
    console.info(`[ChatService] ${stream}-ключ ${name} ${why} (${shortName(chatId)})`)
    return false
  }
  try {
    if ((await chatKeys.epochMaterials(chatId, keyText)).has) return false
    if (isFutureEpoch(keyText))
      return refused('из будущего не взят: номер дальше суток вперёд от наших часов')
    if (!(await holdsEpochKeys(epochRoom(context), chatId, keyText)))
      return refused('сверх предела материала не взят: ничего нечитаемого им не открылось')
    await chatKeys.importChatKey(chatId, keyText, stream)
  } catch (error) {
    if (error instanceof ForeignChatKeyError)
      return refused('не взят: он назван ключом другого чата')
    console.warn('[ChatService] CK: новая эпоха не принята:', error)
    return false
  }
  console.log(`[ChatService] Принят ${stream}-ключ ${name} в ${shortName(chatId)}`)
  return true
}

/** Tries again what waited for a key, after the events that are being applied now. */
async function openWaiting(
  { seatWaits, locks }: ChatContext,
  { chatId, name }: OfferedEpoch,
): Promise<void> {
  seatWaits.noteLogWaiting(chatId)
  await locks.afterChatUnlock(chatId, () => {
    seatWaits.wake(chatId).catch((error: unknown) => {
      console.error(
        `[ChatService] Пробуждение ждущих ${name} не удалось для ${shortName(chatId)}:`,
        error,
      )
    })
  })
}

// ── Keys from before ──

/** Unwinds older keys from the logged changes, and says how many came of it. */
export async function restoreKeyEpochs(context: ChatContext, chatId: string): Promise<number> {
  const restored = await unwindEpochs(context, chatId)
  if (restored) await openWaiting(context, { chatId, name: 'прежних эпох' })
  return restored
}

interface Unwound {
  /** The list of the chat's keys, which is another one after each change. */
  chain: readonly ChatKeyRecord[]
  /** Logged membership events. */
  events: number
}

const unwound = new WeakMap<ChatContext, Map<string, Unwound>>()

async function unwindEpochs(context: ChatContext, chatId: string): Promise<number> {
  const { db, keys } = context
  const done = unwound.get(context) ?? new Map<string, Unwound>()
  unwound.set(context, done)
  const log = db.rawEvents.where('[chatId+streamType]').equals([chatId, 'membership'])
  const [chain, events] = await Promise.all([keys.chatKeys.getChatKeyChain(chatId), log.count()])
  const before = done.get(chatId)
  if (before?.chain === chain && before.events === events) return 0

  const changes = await db.eventsOfTypes(chatId, ['CK'])
  const links = changes.flatMap(({ envelope }) => linksIn(envelope))
  const count = links.length ? await keys.chatKeys.restoreEpochChain(chatId, links) : 0
  done.set(chatId, { chain: await keys.chatKeys.getChatKeyChain(chatId), events })
  if (!count) return 0
  console.log(`[ChatService] Восстановлено эпох ключа чата: ${count} в ${shortName(chatId)}`)
  invalidateChatFacts(chatId)
  return count
}

function linksIn(envelope: string): SealedEpochLink[] {
  try {
    const transport = safeJsonParse(envelope)
    const { pm, pc } = isRecord(transport) ? transport : {}
    return [
      ...(isNonEmptyString(pm) ? [{ stream: 'meta', sealed: pm } as const] : []),
      ...(isNonEmptyString(pc) ? [{ stream: 'content', sealed: pc } as const] : []),
    ]
  } catch {
    return []
  }
}

// ── A key that is not here yet ──

/** Keeps an envelope that no known key opens, and asks the members for it. */
export async function holdUntilEpochKey(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<void> {
  const { id, c: chatId } = transport
  const metadata = { T: '', S: '' }
  await context.quarantine.hold({ transport, metadata, content: null, reason: 'epoch-key' })
  console.warn(`[ChatService] Карантин (нет ключа эпохи): ${id} в ${shortName(chatId)} — ждёт CK`)
  askForChatKey(context, chatId)
  // The key may have come just before the envelope began to wait for it.
  if (await context.keys.envelopes.opensMetadata(transport, chatId))
    await openWaiting(context, { chatId, name: 'эпохи' })
}

// ── Who makes the next key ──

export async function rotationRight(
  { permissions }: ChatContext,
  chatId: string,
  did: string,
): Promise<{ allowed: boolean }> {
  return { allowed: (await permissions.getParticipantPermissions(chatId, did)) !== null }
}

/** The own identity that owes the chat a key, else the one that takes part in it. */
export async function rotatorIn(
  context: ChatContext,
  chat: ChatRow | undefined,
): Promise<AvatarRow | undefined> {
  const { by: debtor } = chat?.keyRotationDebt ?? {}
  const people = [...(await context.db.ownPeople()).values()]
  const own = debtor ? people.find(({ did }) => did === debtor) : undefined
  return own ?? senderOf(context, chat?.participantAvatarId)
}

/** What the settling of a key debt needs to know. */
export async function rotationFacts(
  context: ChatContext,
  chatId: string,
): Promise<KeyRotationFacts> {
  const chat = await context.db.chats.get(chatId)
  const [mode, rotator] = await Promise.all([
    getChatEncryptionMode(context, chatId),
    rotatorIn(context, chat),
  ])
  const myDid = rotator?.did
  return {
    debt: chat?.keyRotationDebt,
    epochAt: chat?.keyEpochAt,
    encrypted: mode !== undefined && mode !== 'none',
    mayRotate: Boolean(myDid) && (await rotationRight(context, chatId, myDid!)).allowed,
    myDid,
  }
}
