import { isNonEmptyString, omitNullish } from '@/base/values'
import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import { decodePayload, readEvent } from '@/protocol/events/envelope'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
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

    async updateIntroduction(id, patch) {
      await db.chatIntroductions.update(id, patch as Partial<Seat>)
    },

    async deactivateIntroduction(chatId, did, { leftAt, reason, removedBy, bound, receivedAt }) {
      const closed = {
        isActive: false,
        leftAt,
        leftReason: reason,
        removedBy,
        periodBound: !!bound,
      }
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
