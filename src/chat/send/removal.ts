import { KeyedQueue } from '@/base/keyed-queue'
import { isNonEmptyString } from '@/base/values'
import { type EpochPair, keysOfEpoch } from '@/keys/epochs/chat-epochs'
import type { PreparedEpoch } from '@/keys/epochs/chat-key-records'
import type { HotKeyAccess } from '@/keys/identity/key-access'
import type { AvatarRow } from '@/keys/rows'
import { relayTimeOf } from '@/protocol/events/envelope'
import { reserveEventId } from '@/protocol/events/event-id'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import { microsToDate } from '@/protocol/time'
import type { TechnicalData } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import { latestOrderKey, orderKeyNow } from '@/storage/messages/relay-clock'
import type { ChatContext, OwnEventTransaction } from '../chat-context'
import { announceChatMembership } from '../devices/chat-list-sync'
import { ACCEPTED, refuse } from '../membership/membership-context'
import type { VerifiedEvent } from '../receive/apply/verified-event'
import { retractAfterExit } from '../receive/apply/retract-after-exit'
import { toRawEventRow } from '../receive/event-log'
import { noteKeyEpochAt } from '../rotation/debt'
import { findRotatingAvatar, mayRotateChatKey } from '../rotation/epochs'
import { anySeatOf } from '../membership/any-seat-of'
import { seatTimeOf } from '../membership/seats'
import { datedAfter, newSystemMessage } from './membership'
import { getChatEncryptionMode } from './encryption-mode'
import { publishOwnEvent } from './publish'
import { buildTransportAndRawEvent, previousKeysIn } from './build-event'
import { queueEnvelope } from './queue-envelope'
import { enhancedRecipients } from './recipients'
import { sealEvent } from './sealing'

const turns = new KeyedQueue()

/**
 * Runs a chat's removals and key rotations one at a time, so that a new key never goes to a member
 * who is being removed.
 */
const runSerially = (context: ChatContext, chatId: string, work: () => Promise<void>) =>
  turns.run(chatId, work, context)

// ── Removing a member ──

const removals = new KeyedQueue()

/** Removes a member, then rotates the chat key so that they cannot read further messages. */
export async function removeParticipant(
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<void> {
  const { permissions, state } = context
  const actorDid =
    (await context.identities.findSpeaker(chatId))?.did || state.eventStore.getActorDid()
  const right = await permissions.canRemove(chatId, actorDid, did)
  if (!right.allowed) throw new Error(`No permission to remove this participant: ${right.reason}`)
  // Each removal gets a rotation of its own. Members who have applied one removal could not know
  // that the new key covers a second one, and would give it to the second person on request.
  await removals.run(
    chatId,
    async () => {
      await context.settleKeyRotation(chatId)
      await runSerially(context, chatId, () => publishRemoval(context, chatId, did, actorDid))
      await context.settleKeyRotation(chatId)
    },
    context,
  )
}

async function publishRemoval(
  context: ChatContext,
  chatId: string,
  participantDid: string,
  removedBy: string,
): Promise<void> {
  const { keys, state, permissions } = context
  const type = 'participant_removed'
  const seat = await anySeatOf(context, chatId, participantDid)
  const afterJoin = datedAfter(
    context,
    newSystemMessage(context, chatId, removedBy, {
      type,
      content: 'Participant removed from chat',
    }),
    seat?.introducedAt,
  )
  const lastWordAt = await findLastWordAt(context, chatId, participantDid)
  const removal = datedAfter(context, afterJoin, lastWordAt)
  const removedAt = seatTimeOf(removal)
  removal.technicalData = {
    type,
    chatId,
    participantDid,
    participantName: seat?.avatarName ?? '',
    removedBy,
    timestamp: removedAt.toISOString(),
    bound: true,
  }

  await publishOwnEvent(context, removal, async () => {
    // Another device or member may have removed them since we checked.
    const latest = await anySeatOf(context, chatId, participantDid)
    if (latest?.leftReason === 'removed' && !latest.isActive) return refuse('not_member')
    const closing = { leftAt: removedAt, reason: 'removed', removedBy, bound: true } as const
    await keys.sources.storage.deactivateIntroduction(chatId, participantDid, closing)
    await retractAfterExit(context, removal)
    await context.db.saveMessage(removal)

    permissions.invalidateParticipant(chatId, participantDid)
    state.eventStore.emit('PARTICIPANT_REMOVED', chatId, { participantDid, removedBy, removedAt })
    // A roster that is not loaded ignores the event, so signal the change explicitly.
    state.membershipCache.touch(chatId)
    state.membershipPeriods.invalidate(chatId)
    return ACCEPTED
  })
  if ((await anySeatOf(context, chatId, participantDid))?.isActive)
    throw new Error(`Participant ${participantDid} is still a member after the removal`)
}

/**
 * Returns the time of the member's latest message if our clock puts it in the future. Both clocks
 * are measured and can be a second off, and a removal dated before a message takes it back.
 */
async function findLastWordAt(
  { db }: ChatContext,
  chatId: string,
  did: string,
): Promise<Date | undefined> {
  const ahead = await db.messagesView
    .where('[chatId+pos]')
    .between([chatId, orderKeyNow(chatId)], [chatId, latestOrderKey(chatId)])
    .toArray()
  const last = ahead.findLast(({ senderAvatarId }) => senderAvatarId === did)
  return last && microsToDate(orderKeyOf(last))
}

// ── Rotating the chat key ──

export const rotateChatKey = (
  context: ChatContext,
  chatId: string,
  reason: string,
): Promise<void> => runSerially(context, chatId, () => rotate(context, chatId, reason))

async function rotate(context: ChatContext, chatId: string, reason: string): Promise<void> {
  const { db, keys } = context
  if ((await getChatEncryptionMode(context, chatId)) === 'none') return
  const name = chatId.slice(-12)
  const rotator = await findRotatingAvatar(context, await db.chats.get(chatId))
  if (!rotator || !(await mayRotateChatKey(context, chatId, rotator.did)))
    throw new Error(`Нет права крутить ключ чата ${name}: нужно действующее место (стр. 02)`)

  const cancel = (why: string) => console.warn(`[ChatService] Ротация ${name} отменена: ${why}`)
  if (!(await enhancedRecipients(context, chatId, rotator, 'CK')).length)
    return cancel('некому вручить новую эпоху')
  const [meta, content] = await Promise.all([
    keys.chatKeys.getCurrentMetaKey(chatId),
    keys.chatKeys.getCurrentContentKey(chatId),
  ])
  if (!meta || !content) return cancel('текущей эпохи нет')

  await publishRotation(context, rotator, { meta, content }, reason)
  announceChatMembership(context, chatId).catch((error: unknown) => {
    console.warn(`[ChatService] Новая эпоха ${chatId} не объявлена своим устройствам:`, error)
  })
}

async function publishRotation(
  context: ChatContext,
  rotator: AvatarRow,
  current: EpochPair,
  reason: string,
): Promise<void> {
  const { db, keys } = context
  const { chatId } = current.meta
  const epoch = await keys.chatKeys.prepareEpoch(chatId)
  const announcement = newSystemMessage(context, chatId, rotator.id, {
    type: 'chat_key_rotation',
    content: '',
    encryptionLevel: 'enhanced',
    technicalData: { ...(await buildRotationPayload(context, current, epoch)), reason },
  })
  const rotation = datedAfter(context, announcement, await lastDebtAt(context, chatId))
  const takeOver: OwnEventTransaction = async <Logged>(log: () => Promise<Logged>) => {
    let logged!: Logged
    const write = async () => {
      const noted = noteKeyEpochAt(db, chatId, seatTimeOf(rotation).getTime())
      ;[logged] = await Promise.all([log(), noted])
    }
    const tables = [db.rawEvents, db.chunkCache, db.chats]
    await context.locks.withLiveChatLock(
      chatId,
      () => keys.chatKeys.commitEpoch(chatId, epoch, { tables, write }),
      { own: true },
    )
    return logged
  }
  // The rotation event is encrypted under the old key, which all members have.
  const own = await buildTransportAndRawEvent(context, rotation, takeOver)
  if (!own) throw new Error(`Failed to build ${rotation.type} event ${rotation.id}`)
  queueEnvelope(context, own.transport)
}

/**
 * Sends one of our rotations again to all current members, encrypted under the older epoch
 * `knownVersion`, for a guest who holds only that one.
 */
export const repeatRotation = (
  context: ChatContext,
  original: VerifiedEvent,
  knownVersion: number,
): Promise<void> =>
  runSerially(context, original.transport.c, () => publishRepeat(context, original, knownVersion))

async function publishRepeat(
  context: ChatContext,
  { transport: { c: chatId, ts }, metadata }: VerifiedEvent,
  knownVersion: number,
): Promise<void> {
  const version = Number(metadata.nv)
  const chain = await context.keys.chatKeys.getChatKeyChain(chatId)
  const [known, next] = [knownVersion, version].map((each) => keysOfEpoch(chain, each))
  const rotator = await context.identities.findSender(metadata.S)
  if (!known || !next || !rotator) return
  const epoch = { version, meta: next.meta.key, content: next.content.key }
  const idSecrets = await context.keys.chatKeys.getEventIdSecrets(chatId)
  // The copy keeps the original's time, or it would settle the debt of a later removal.
  const rotation = newSystemMessage(context, chatId, metadata.S, {
    type: 'chat_key_rotation',
    content: '',
    id: reserveEventId({ chatId, sender: metadata.S, ts }, idSecrets.get(known.meta.id)!),
    ts,
    clockOffset: ts - relayTimeOf(metadata, ts),
    technicalData: {
      ...(await buildRotationPayload(context, known, epoch)),
      ...(isNonEmptyString(metadata.rs) && { reason: metadata.rs }),
    },
  })
  const event = ProtocolV3Adapter.messageToEnvelope(rotation, metadata.S)
  const binding = { chatId, id: rotation.id, ts }
  // The guest cannot read of a later change of our hot key before she has the chat's new key.
  const signer = await hotKeyAt(context, rotator.id, ts)
  const sealed = await sealEvent(context, rotator, event, binding, { chatKeys: known, signer })
  const transport = { ...sealed, ...previousKeysIn(rotation) }
  await context.db.addRawEvent({ ...toRawEventRow(transport, event), materialized: true })
  queueEnvelope(context, transport)
}

/** Returns access to the hot key that an identity had at `ts` (µs). */
async function hotKeyAt(
  { db, keys: { hotKeys } }: ChatContext,
  avatarId: string,
  ts: number,
): Promise<HotKeyAccess | undefined> {
  const own = await db.hotKeys.where({ avatarId }).sortBy('createdAt')
  const key = own.findLast(({ createdAt }) => createdAt.getTime() <= ts / 1000)
  return key && hotKeys.forPublicKey?.(key.publicKey)
}

/**
 * Returns the time that a new key must follow to settle what the chat owes. It may lie ahead, as a
 * removal may be dated.
 */
async function lastDebtAt({ db, state }: ChatContext, chatId: string): Promise<Date> {
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const removal = roster.getFormer().find(({ leftReason }) => leftReason === 'removed')
  const { keyRotationDebt } = (await db.chats.get(chatId)) ?? {}
  return new Date(Math.max(Number(removal?.leftAt ?? 0), keyRotationDebt?.at ?? 0))
}

/**
 * Builds a rotation's payload: the new keys for current members, and the old keys encrypted under
 * the new ones for later joiners.
 */
async function buildRotationPayload(
  { keys: { chatKeys } }: ChatContext,
  current: EpochPair,
  { version, meta, content }: PreparedEpoch,
): Promise<TechnicalData> {
  const { chatId } = current.meta
  const [nm, newContent, oldMeta, oldContent] = await Promise.all([
    chatKeys.exportRawKey(meta, chatId, version, 'meta'),
    chatKeys.exportRawKey(content, chatId, version, 'content'),
    chatKeys.serializeKey(current.meta),
    chatKeys.serializeKey(current.content),
  ])
  const [nc, previousMetaSealed, previousContentSealed] = await Promise.all([
    chatKeys.sealUnder(current.content.key, newContent),
    chatKeys.sealUnder(meta, oldMeta),
    chatKeys.sealUnder(content, oldContent),
  ])
  return {
    type: 'chat_key_rotation',
    newVersion: version,
    keyEpoch: JSON.stringify({ nm, nc }),
    previousMetaSealed,
    previousContentSealed,
  }
}
