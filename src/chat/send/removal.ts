import type { ChatKeyRecord, PreparedEpoch } from '@/keys/epochs/chat-key-records'
import type { AvatarRow } from '@/keys/ports'
import type { TechnicalData } from '@/protocol/types'
import type { ChatContext, OwnWrite } from '../context'
import { ACCEPTED } from '../membership/context'
import { noteKeyEpochAt } from '../rotation/debt'
import { rotationRight, rotatorIn } from '../rotation/epochs'
import { membershipSources } from '../membership/sources'
import { senderOf } from './identity'
import { ownAct } from './membership'
import { getChatEncryptionMode } from './mode'
import { keepLine, publishOwnEvent, queueEnvelope } from './own'
import { enhancedRecipients } from './recipients'

const turns = new WeakMap<ChatContext, Map<string, Promise<unknown>>>()

/** A new key must not be made for somebody who is just being removed, so each waits for the one before. */
function inTurn<Answer>(
  context: ChatContext,
  chatId: string,
  work: () => Promise<Answer>,
): Promise<Answer> {
  const last = turns.get(context) ?? new Map<string, Promise<unknown>>()
  turns.set(context, last)
  const turn = (last.get(chatId) ?? Promise.resolve()).then(work)
  const end = turn
    .catch(() => {})
    .then(() => {
      if (last.get(chatId) === end) last.delete(chatId)
    })
  last.set(chatId, end)
  return turn
}

// ── Removing a member ──

/** Removes a member, and then the chat gets a key that they do not know. */
export async function removeParticipant(
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<void> {
  const { permissions, state } = context
  const actorDid = (await senderOf(context))?.did || state.eventStore.getActorDid()
  const right = await permissions.canRemove(chatId, actorDid, did)
  if (!right.allowed) throw new Error(`No permission to remove this participant: ${right.reason}`)
  await inTurn(context, chatId, () => publishRemoval(context, chatId, did, actorDid))
  await context.settleKeyRotation(chatId)
}

async function publishRemoval(
  context: ChatContext,
  chatId: string,
  participantDid: string,
  removedBy: string,
): Promise<void> {
  const { db, state, permissions } = context
  const { storage } = membershipSources(db)
  const type = 'participant_removed'
  const seat = await storage.findIntroductionByDid(chatId, participantDid)
  const removal = ownAct(context, chatId, removedBy, {
    type,
    content: 'Participant removed from chat',
  })
  const { createdAt: removedAt } = removal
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
    const closing = { leftAt: removedAt, reason: 'removed', removedBy, bound: true } as const
    await storage.deactivateIntroduction(chatId, participantDid, closing)
    await keepLine(context, removal)

    permissions.invalidateParticipant(chatId, participantDid)
    state.eventStore.emit('PARTICIPANT_REMOVED', chatId, { participantDid, removedBy, removedAt })
    // A roster that was never loaded hears of nobody's leaving.
    state.membershipCache.touch(chatId)
    state.membershipPeriods.invalidate(chatId)
    return ACCEPTED
  })
}

// ── A new key for the chat ──

export const rotateChatKey = (
  context: ChatContext,
  chatId: string,
  reason: string,
): Promise<void> => inTurn(context, chatId, () => rotate(context, chatId, reason))

async function rotate(context: ChatContext, chatId: string, reason: string): Promise<void> {
  const { db, keys } = context
  if ((await getChatEncryptionMode(context, chatId)) === 'none') return
  const name = chatId.slice(-12)
  const rotator = await rotatorIn(context, await db.chats.get(chatId))
  if (!rotator || !(await rotationRight(context, chatId, rotator.did)).allowed)
    throw new Error(`Нет права крутить ключ чата ${name}: нужно действующее место (стр. 02)`)

  const cancel = (why: string) => console.warn(`[ChatService] Ротация ${name} отменена: ${why}`)
  if (!(await enhancedRecipients(context, chatId, rotator)).length)
    return cancel('некому вручить новую эпоху')
  const [meta, content] = await Promise.all([
    keys.chatKeys.getCurrentMetaKey(chatId),
    keys.chatKeys.getCurrentContentKey(chatId),
  ])
  if (!meta || !content) return cancel('текущей эпохи нет')

  await publishRotation(context, rotator, { meta, content }, reason)
  context.announceChatMembership(chatId).catch((error: unknown) => {
    console.warn(`[ChatService] Новая эпоха ${chatId} не объявлена своим устройствам:`, error)
  })
}

interface CurrentKeys {
  meta: ChatKeyRecord
  content: ChatKeyRecord
}

async function publishRotation(
  context: ChatContext,
  rotator: AvatarRow,
  current: CurrentKeys,
  reason: string,
): Promise<void> {
  const { db, keys } = context
  const { chatId } = current.meta
  const epoch = await keys.chatKeys.prepareEpoch(chatId)
  const rotation = ownAct(context, chatId, rotator.id, {
    type: 'chat_key_rotation',
    content: '',
    encryptionLevel: 'enhanced',
    technicalData: { ...(await handOver(context, current, epoch)), reason },
  })
  const takeOver: OwnWrite = async <Logged>(log: () => Promise<Logged>) => {
    let logged!: Logged
    const write = async () => {
      const noted = noteKeyEpochAt(db, chatId, rotation.createdAt.getTime())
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
  // It leaves under the old key, which all members have.
  const own = await context.buildTransportAndRawEvent(rotation, takeOver)
  if (!own) throw new Error(`Failed to build ${rotation.type} event ${rotation.id}`)
  queueEnvelope(context, own.transport)
}

/** The new keys for all members, and the old ones for whoever will come to know only the new. */
async function handOver(
  { keys: { chatKeys } }: ChatContext,
  current: CurrentKeys,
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
