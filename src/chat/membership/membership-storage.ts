import { Dexie } from 'dexie'
import { isNonEmptyString, omitNullish } from '@/base/values'
import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import { decodePayload, readEvent, relayTimeOf, seatHolderOf } from '@/protocol/events/envelope'
import { microsToDate } from '@/protocol/time'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { retractEvents } from '@/storage/messages/retract-events'
import type { RawEventRow } from '@/storage/schema'
import { accessChangesOf } from './access-changes'
import type { MembershipStorage } from './membership-context'
import { recordKeyRotationDebt, removalDebtReason } from '../rotation/debt'
import type { LoggedProof } from './facts'
import { anySeatOf } from './any-seat-of'
import { introductionRecord } from './introduction-record'
import type { Seat } from './seats'

/** Decrypts data that was encrypted with any of a chat's epoch keys. */
export type EpochKeys = Pick<ChatKeyManager, 'openUnderAnyEpoch'>

/** Implements `MembershipStorage` on the local database. */
export function createMembershipStorage(db: ChatDatabase, keys: EpochKeys): MembershipStorage {
  return {
    findIntroductionByDid: (chatId, did) => anySeatOf({ db }, chatId, did),

    async findActiveIntroductionByAvatarId(chatId, id) {
      const seat = await db.getIntroductionByAvatarId(chatId, id, id)
      return seat && introductionRecord(seat)
    },

    async addIntroduction(seat) {
      await db.transaction('rw', db.chatIntroductions, async () => {
        const isHere = await db.chatIntroductions.where({ id: seat.id }).count()
        if (!isHere) await db.chatIntroductions.add(introductionRecord(seat))
      })
    },

    async updateIntroduction(seat, patch) {
      await db.chatIntroductions.update(seat.id, patch as Partial<Seat>)
      // The chat list shows the name from the preview until the members are loaded.
      if (patch.avatarName && patch.avatarName !== seat.avatarName)
        await refreshIfLastSender(db, seat)
    },

    async deactivateIntroduction(chatId, did, { leftAt, reason, removedBy, bound, receivedAt }) {
      const closed = {
        isActive: false,
        leftAt,
        leftReason: reason,
        removedBy,
        periodBound: !!bound,
      }
      // First, because the page may be closed in between. The next start then applies all in order.
      if (await hasUpdateAfter(db, chatId, did, leftAt))
        await reopenEventsAfter({ db, keys }, { chatId, did, after: leftAt }, RETURN_TYPES)
      await db.transaction('rw', db.chatIntroductions, db.chats, async () => {
        const seats = await db.seatsOf(chatId, did)
        await db.chatIntroductions.bulkPut(
          seats.map((seat) => introductionRecord({ ...seat, ...closed } as Seat)),
        )
        if (reason !== 'removed') return
        const removal = { ...removalDebtReason(did), ...omitNullish({ receivedAt }) }
        await recordKeyRotationDebt(db, chatId, removal, leftAt.getTime(), removedBy)
      })
    },

    wasReceived: async (eventId) => Boolean((await db.rawEvents.get(eventId))?.syncedAt),

    async getActiveIntroductions(chatId) {
      return (await db.getActiveIntroductions(chatId)).map(introductionRecord)
    },

    async updateChatMetadata(chatId, patch) {
      await db.chats.update(chatId, patch as object)
    },

    getAccessChanges: async (chatId) => accessChangesOf(await db.chats.get(chatId)),

    async getClassDeclarations(chatId) {
      return (await db.chats.get(chatId))?.classDeclarations ?? []
    },

    addClassDeclaration: (chatId, declaration) =>
      db.transaction('rw', db.chats, async () => {
        const { classDeclarations = [] } = (await db.chats.get(chatId)) ?? {}
        await db.chats.update(chatId, { classDeclarations: [...classDeclarations, declaration] })
      }),

    async getChatMetadataClock(chatId) {
      const chat = await db.chats.get(chatId)
      if (!chat) return undefined
      const { nameClock: name, avatarClock: avatar, pictureFileClock: pictureFile } = chat
      return { name, avatar, pictureFile }
    },

    async listKeyProofEnvelopes(chatId, seen) {
      const logged = db.rawEvents.where('[chatId+streamType]').equals([chatId, 'membership'])
      const ids = (await logged.primaryKeys()).filter((id) => !seen.has(id))
      const found: LoggedProof[] = []
      for (let at = 0; at < ids.length; at += db.eventPageSize) {
        const rows = await db.rawEvents.bulkGet(ids.slice(at, at + db.eventPageSize))
        const proofs = rows.flatMap((row) => (row ? readLogged(row, keys) : []))
        found.push(...(await Promise.all(proofs)).filter((proof) => proof !== undefined))
      }
      return found
    },
  }
}

async function refreshIfLastSender(
  db: ChatDatabase,
  { chatId, avatarDid, avatarId }: Pick<Seat, 'chatId' | 'avatarDid' | 'avatarId'>,
): Promise<void> {
  const sender = (await db.chats.get(chatId))?.lastMessageSenderId
  if (sender === avatarDid || sender === avatarId) await db.refreshChatPreview(chatId)
}

/** Event types that can carry a key proof. The empty string covers old rows, which have no type. */
const PROVING_TYPES = ['G', 'J', 'CM', 'K', '']

async function readLogged(
  { id, chatId, envelopeType, envelope }: RawEventRow,
  keys: EpochKeys,
): Promise<LoggedProof | undefined> {
  if (!PROVING_TYPES.includes(envelopeType ?? '')) return { id }
  const event = await storedEventOf(chatId, envelope, keys)
  return event && { id, event }
}

/**
 * Returns the event inside a logged envelope, or undefined if it is malformed or no chat key
 * decrypts it.
 */
export async function storedEventOf(
  chatId: string,
  envelope: string,
  keys: EpochKeys,
): Promise<ProtocolEvent | undefined> {
  try {
    const stored = safeJsonParse(envelope)
    const event = readEvent(stored)
    if (event) return event
    if (!isRecord(stored) || !isNonEmptyString(stored.e)) return undefined
    const open = openEvent(stored.e)
    if (open) return open
    const sealed = await keys.openUnderAnyEpoch(chatId, 'meta', stored.e)
    return (sealed && readEvent(safeJsonParse(sealed.text))) ?? undefined
  } catch {
    return undefined
  }
}

function openEvent(payload: string): ProtocolEvent | null {
  try {
    return readEvent(decodePayload(payload))
  } catch {
    return null
  }
}

// ── Events that arrived before an earlier change of their member's seat ──

/** The time, on the relays' clock, at which a member's seat was closed or reopened. */
export interface SeatChange {
  chatId: string
  did: string
  after: Date
  /** Set if later events are not affected: when the seat was opened again. */
  before?: Date
}

/** The events by which somebody who has left may have returned, and left again. */
export const RETURN_TYPES = ['I', 'J', 'L', 'R'] as const

/** The log and hot keys are dated by their senders' clocks, which may be this far behind. */
const MAX_CLOCK_ERROR_MS = 24 * 3_600_000

const lessClockError = (time: Date): Date => new Date(time.getTime() - MAX_CLOCK_ERROR_MS)

/** Whether a seat has a key or role update that may be later than the exit: a rejoin. */
export async function hasUpdateAfter(
  db: ChatDatabase,
  chatId: string,
  did: string,
  exit: Date,
): Promise<boolean> {
  const [seat] = await db.seatsOf(chatId, did)
  return [seat?.hotKeyAt, seat?.rolesAt].some((at) => at && at > lessClockError(exit))
}

/**
 * Marks the applied membership events of the given types that a member sent or that concern them as
 * pending again, if they are later than `after`, and earlier than `before`, on the relays' clock. With a `before`,
 * only those that the timeline lacks: otherwise each stay of a long history would open all others again. Returns
 * whether there were any.
 */
export async function reopenEventsAfter(
  { db, keys }: { db: ChatDatabase; keys: EpochKeys },
  { chatId, did, after, before }: SeatChange,
  types: readonly string[],
): Promise<boolean> {
  const rows = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'membership', lessClockError(after)], [chatId, 'membership', Dexie.maxKey])
    .filter(({ envelopeType, materialized }) => materialized && types.includes(envelopeType))
    .toArray()
  const isOwn = (await db.avatars.where({ did }).count()) > 0
  const eventIds: string[] = []
  const messageIds: string[] = []
  for (const { id, envelope, timestamp } of rows) {
    const event = await storedEventOf(chatId, envelope, keys)
    if (!event || ![event.S, seatHolderOf(event)].includes(did)) continue
    const at = microsToDate(relayTimeOf(event, timestamp))
    if (at <= after || (before && at >= before)) continue
    if (before && (await db.messagesView.get(id))) continue
    eventIds.push(id)
    // The join may be refused now. The user's own stays in the timeline while it waits.
    if (event.T === 'J' && !isOwn) messageIds.push(id)
  }
  if (eventIds.length) await retractEvents(db, chatId, { eventIds, messageIds, reactionIds: [] })
  return eventIds.length > 0
}
