import { knownSyncChat } from '@/account/sync-chat'
import { BLOCKED, blockKey } from '@/chat/devices/blocks'
import {
  CHATS_COLLECTION,
  chatRecordKey,
  declinedReturnKey,
  isDeclinedChatRecord,
} from '@/chat/devices/chat-record'
import { valueId } from '@/collections/rules/records'
import { parseInviteToken } from '@/protocol/contact/invites'
import { isDirectRequestKnock } from '@/protocol/contact/knock-messages'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import { relayTimeNow } from '@/storage/messages/relay-clock'
import type { KnockRecord } from '@/storage/schema'
import { goneSince, hasJoined } from '@/storage/user/identities'
import { KNOCK_ANSWERED_TTL_MS } from './knock-rows'
import { notedAs, offeredChat } from './knock-subjects'

export type KnockAnswer = 'accepted' | 'declined'

/**
 * Returns what other devices of the account have answered to these pending or declined knocks, by knock id. Leaves out
 * what this device knows already.
 */
export async function answersElsewhere(
  db: ChatDatabase,
  knocks: readonly KnockRecord[],
): Promise<ReadonlyMap<string, KnockAnswer>> {
  const answers = new Map<string, KnockAnswer>()
  const noted = new Set(knocks.flatMap((knock) => notedAs(knock) ?? []))
  if (!noted.size) return answers
  const dids = await ownDids(db)
  const entered = await enteredChats(db, noted, dids)
  const unassembled = await unassembledChats(db, noted)
  const declined = await declinedChats(db, noted, dids)
  for (const knock of knocks) {
    const chatId = notedAs(knock) ?? ''
    const declinedAt = declined.get(chatId) ?? -Infinity
    // If we had entered the chat before the request, its sender may ask to come back.
    const isEntered = entered.has(chatId) || Number(unassembled.get(chatId)) >= askedAt(knock)
    const leftAt = isEntered ? await exitOfSender(db, knock) : undefined
    if (isEntered && !leftAt) answers.set(knock.id, 'accepted')
    // A day later, the same person may ask again, and at once if they were let back in and have left again.
    // A refusal counts as the same one whenever it arrives.
    else if (
      knock.status === 'pending' &&
      (chatId === knock.id
        ? declined.has(chatId)
        : knock.receivedAt.getTime() <= declinedAt + KNOCK_ANSWERED_TTL_MS) &&
      !(leftAt && leftAt.getTime() > declinedAt)
    )
      answers.set(knock.id, 'declined')
  }
  return answers
}

/**
 * Leaves out the knocks that offer a chat that the user has blocked. They are kept, and count again once the
 * chat is unblocked.
 */
export async function withoutBlockedChats(
  db: ChatDatabase,
  knocks: readonly KnockRecord[],
): Promise<readonly KnockRecord[]> {
  const offered = new Set(knocks.flatMap((knock) => offeredChat(knock) ?? []))
  if (!offered.size) return knocks
  const dids = await ownDids(db)
  const blocks = await accountRecords(db, offered, dids, { name: BLOCKED, keysOf: [blockKey] })
  const blocked = new Set(blocks.map(({ chatId }) => chatId))
  return knocks.filter((knock) => !blocked.has(offeredChat(knock) ?? ''))
}

/** Whether the knock offers a direct chat that its sender is no longer in, while we are. */
export async function asksToComeBack(db: ChatDatabase, knock: KnockRecord): Promise<boolean> {
  const chatId = offeredChat(knock)
  if (!chatId || !(await exitOfSender(db, knock))) return false
  const dids = await ownDids(db)
  return (await enteredChats(db, new Set([chatId]), dids)).has(chatId)
}

const ownDids = async (db: ChatDatabase): Promise<string[]> =>
  (await db.avatars.toArray()).map(({ did }) => did)

/**
 * Returns when the sender left the direct chat that the knock offers, or undefined if they were in it when they
 * knocked: such a request only asked us to join.
 */
async function exitOfSender(db: ChatDatabase, knock: KnockRecord): Promise<Date | undefined> {
  const chatId = offeredChat(knock)
  const seat = chatId && (await db.getIntroductionByDid(chatId, knock.senderDid))
  const leftAt = seat && goneSince(seat)
  if (!leftAt || (await db.chats.get(chatId))?.type !== 'direct') return undefined
  return leftAt.getTime() <= knockedAt(knock) ? leftAt : undefined
}

/** Returns when the knock was received, by the relays' clocks (ms), like the dates of seats. */
export const knockedAt = ({ receivedAt }: KnockRecord): number =>
  receivedAt.getTime() + relayTimeNow() - Date.now()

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

/** Maps those of the chats whose first events and seats are still missing here to the time when we entered them (ms). */
async function unassembledChats(
  db: ChatDatabase,
  chatIds: ReadonlySet<string>,
): Promise<ReadonlyMap<string, number>> {
  const chats = await db.chats.bulkGet([...chatIds])
  return new Map(
    chats.flatMap((chat) =>
      chat?.assemblyMissing === 'genesis' && !chatIsLeft(chat)
        ? [[chat.id, Number(chat.createdAt)]]
        : [],
    ),
  )
}

/** Returns when the sender of a request made its invite (ms). */
const askedAt = ({ content }: KnockRecord): number =>
  (isDirectRequestKnock(content) && parseInviteToken(content.invite.inviteToken)?.ts) || Infinity

/** Maps those of the chats that the account's chat list names as declined to the time of that (ms). */
async function declinedChats(
  db: ChatDatabase,
  chatIds: ReadonlySet<string>,
  dids: readonly string[],
): Promise<ReadonlyMap<string, number>> {
  const place = { name: CHATS_COLLECTION, keysOf: [chatRecordKey, declinedReturnKey] }
  const declined = new Map<string, number>()
  for (const { chatId, state, ts } of await accountRecords(db, chatIds, dids, place))
    if (isDeclinedChatRecord(state))
      declined.set(chatId, Math.max(ts / 1000, declined.get(chatId) ?? 0))
  return declined
}

/** Returns the records about the chats that the identities have in one of the account's collections. */
async function accountRecords(
  db: ChatDatabase,
  chatIds: ReadonlySet<string>,
  dids: readonly string[],
  { name, keysOf }: { name: string; keysOf: readonly ((chatId: string) => string)[] },
): Promise<{ chatId: string; state: unknown; ts: number }[]> {
  const storageChat = await knownSyncChat(db)
  if (!storageChat) return []
  const idsOf = (chatId: string) =>
    dids.flatMap((did) => keysOf.map((key) => valueId(storageChat, did, name, key(chatId))))
  const values = await db.collectionValues.bulkGet([...chatIds].flatMap(idsOf))
  return values.flatMap((value) =>
    value?.pointer ? { chatId: value.pointer.i, state: value.state, ts: value.ts } : [],
  )
}
