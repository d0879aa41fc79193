import { knownSyncChat } from '@/account/sync-chat'
import {
  CHATS_COLLECTION,
  chatRecordKey,
  declinedReturnKey,
  isDeclinedChatRecord,
} from '@/chat/devices/chat-record'
import { valueId } from '@/collections/rules/records'
import type { ChatDatabase } from '@/storage/database'
import type { KnockRecord } from '@/storage/schema'
import { goneSince, hasJoined } from '@/storage/user/identities'
import { KNOCK_ANSWERED_TTL_MS } from './knock-rows'
import { offeredChat } from './knock-subjects'

export type KnockAnswer = 'accepted' | 'declined'

/** Returns what other devices of the account have answered to these pending knocks, by knock id. */
export async function answersElsewhere(
  db: ChatDatabase,
  knocks: readonly KnockRecord[],
): Promise<ReadonlyMap<string, KnockAnswer>> {
  const answers = new Map<string, KnockAnswer>()
  const offered = new Set(knocks.flatMap((knock) => offeredChat(knock) ?? []))
  if (!offered.size) return answers
  const dids = (await db.avatars.toArray()).map(({ did }) => did)
  const entered = await enteredChats(db, offered, dids)
  const declined = await declinedChats(db, offered, dids)
  for (const knock of knocks) {
    const chatId = offeredChat(knock) ?? ''
    const declinedAt = declined.get(chatId) ?? -Infinity
    const isEntered = entered.has(chatId)
    const leftAt = isEntered ? await exitOfSender(db, knock) : undefined
    if (isEntered && !leftAt) answers.set(knock.id, 'accepted')
    // A day later, the same person may ask again, and at once if they were let back in and have left again.
    else if (
      knock.receivedAt.getTime() <= declinedAt + KNOCK_ANSWERED_TTL_MS &&
      !(leftAt && leftAt.getTime() > declinedAt)
    )
      answers.set(knock.id, 'declined')
  }
  return answers
}

/** Whether the knock offers a direct chat that its sender is no longer in, while we are. */
export async function asksToComeBack(db: ChatDatabase, knock: KnockRecord): Promise<boolean> {
  const chatId = offeredChat(knock)
  if (!chatId || !(await exitOfSender(db, knock))) return false
  const dids = (await db.avatars.toArray()).map(({ did }) => did)
  return (await enteredChats(db, new Set([chatId]), dids)).has(chatId)
}

/** Returns when the sender left the direct chat that the knock offers, or undefined if they have not. */
async function exitOfSender(db: ChatDatabase, knock: KnockRecord): Promise<Date | undefined> {
  const chatId = offeredChat(knock)
  const seat = chatId && (await db.getIntroductionByDid(chatId, knock.senderDid))
  const leftAt = seat && goneSince(seat)
  return leftAt && (await db.chats.get(chatId))?.type === 'direct' ? leftAt : undefined
}

/** Returns those of the chats that one of the identities has joined. */
async function enteredChats(
  db: ChatDatabase,
  chatIds: ReadonlySet<string>,
  dids: readonly string[],
): Promise<ReadonlySet<string>> {
  const seats = await db.chatIntroductions
    .where('chatId')
    .anyOf([...chatIds])
    .toArray()
  const joined = seats.filter((seat) => hasJoined(seat) && dids.includes(seat.avatarDid))
  return new Set(joined.map(({ chatId }) => chatId))
}

/** Maps those of the chats that the account's chat list names as declined to the time of that (ms). */
async function declinedChats(
  db: ChatDatabase,
  chatIds: ReadonlySet<string>,
  dids: readonly string[],
): Promise<ReadonlyMap<string, number>> {
  const storageChat = await knownSyncChat(db)
  if (!storageChat) return new Map()
  const idsOf = (chatId: string) =>
    dids.flatMap((did) =>
      [chatRecordKey, declinedReturnKey].map((key) =>
        valueId(storageChat, did, CHATS_COLLECTION, key(chatId)),
      ),
    )
  const declined = new Map<string, number>()
  for (const value of await db.collectionValues.bulkGet([...chatIds].flatMap(idsOf))) {
    if (!value?.pointer || !isDeclinedChatRecord(value.state)) continue
    const { i: chatId } = value.pointer
    declined.set(chatId, Math.max(value.ts / 1000, declined.get(chatId) ?? 0))
  }
  return declined
}
