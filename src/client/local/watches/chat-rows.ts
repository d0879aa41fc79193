import { abbreviateDid } from '@/protocol/crypto/did'
import { isRecord, omitNullish } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow as ChatRecord } from '@/storage/schema'
import { isPackChatTitle } from '@/stickers/pack-chats'
import type { ChatRow } from '../../contract/types'
import type { ChatsSource } from '../deps'
import { compareTexts } from './collections'

/** How long a left chat stays on the device. */
const PURGE_AFTER_LEAVE_MS = 7 * 24 * 60 * 60 * 1000

/** What the chat list shows beside the chats' own records. */
export interface ChatFacts {
  myDid: string | undefined
  /** Nicknames from the address book, by DID. */
  nicknames: ReadonlyMap<string, string>
  /** Until when the own seats are muted (ms), by chat. */
  mutes: ReadonlyMap<string, number>
  /** When chats were pinned (µs). */
  pins: ReadonlyMap<string, number | undefined>
  pools: PoolFacts | undefined
  /** The other persons of direct chats, by chat. */
  peers: ReadonlyMap<string, Peer>
}

type PoolFacts = ReturnType<NonNullable<ChatsSource['pools']>>

export interface Peer {
  /** Whom the chat's record names. */
  expected: string | undefined
  did: string | undefined
  /** As they call themselves; empty when that is not known. */
  name: string
}

export function chatListRow(record: ChatRecord, facts: ChatFacts): ChatRow {
  const { id, participation, lastMessageId, lastMessagePreview, metadata, promises } = record
  const left = chatIsLeft(record) && (participation?.since ?? 0)
  const isBare = record.assemblyMissing && !lastMessageId && !lastMessagePreview
  const isPack = isRecord(metadata) && Boolean(metadata.isStickerPack)
  const title = titleOf(record, facts)
  const peer = record.type === 'direct' ? peerDidOf(record, facts.myDid) : undefined
  return {
    id,
    chatId: id,
    title,
    name: title,
    unreadCount: record.unreadCount || 0,
    lastMessagePreview: typeof lastMessagePreview === 'string' ? lastMessagePreview : '',
    mutedUntil: facts.mutes.get(id) ?? 0,
    isPinned: facts.pins.has(id),
    isStickerPack: isPack || isPackChatTitle(record.name),
    ...omitNullish({
      avatar: record.avatar,
      pictureFile: record.pictureFile || undefined,
      createdAt: record.createdAt,
      lastActivity: isBare ? undefined : record.lastActivity,
      lastMessageId,
      lastMessage: record.lastMessage,
      lastMessageSenderName:
        facts.nicknames.get(record.lastMessageSenderId ?? '') ?? record.lastMessageSenderName,
      type: record.type,
      createdBy: record.createdBy,
      metadata,
      isSystem: record.isSystem,
      encryptionMode: record.encryptionMode,
      inviteMode: record.inviteMode,
      retention: record.retention,
      classHint: record.classHint,
      peer,
    }),
    ...(left === false
      ? record.assemblyMissing && { assemblyMissing: record.assemblyMissing }
      : { leftAt: new Date(left), purgeAt: new Date(left + PURGE_AFTER_LEAVE_MS) }),
    ...(isPoolMissing(id, facts.pools) && { exchange: 'pool_missing' }),
    ...(promises?.readReceipts === false && { readReceipts: false }),
    ...(promises?.reactions === false && { reactions: false }),
  }
}

function titleOf(record: ChatRecord, { nicknames, peers, myDid }: ChatFacts): string {
  if (record.type !== 'direct') return record.name
  const { did = '', name = '' } = peers.get(record.id) ?? {}
  return nicknames.get(did) || name || abbreviateDid(peerDidOf(record, myDid) ?? '') || record.name
}

/** The other person of a direct chat. */
export const peerDidOf = (
  { targetDid, creatorDid }: ChatRecord,
  myDid: string | undefined,
): string | undefined => [targetDid, creatorDid].find((did) => did && did !== myDid)

/** Whether nothing can be exchanged, since the chat's pool is not set up here. */
function isPoolMissing(chatId: string, pools: PoolFacts | undefined): boolean {
  const slug = chatId.includes(':') && chatId.slice(0, chatId.indexOf(':'))
  if (!slug || !pools?.slugs.length || pools.slugs.includes(slug)) return false
  const isHomeless = slug === 'local' && pools.home === undefined
  return !isHomeless
}

/** Looks in the seats who the other persons of direct chats are. */
export const findPeers = (
  db: ChatDatabase,
  chats: readonly ChatRecord[],
  myDid: string | undefined,
): PromiseLike<[chatId: string, peer: Peer][]> =>
  db.transaction('r', db.chatIntroductions, () =>
    Promise.all(
      chats.map(async (chat): Promise<[string, Peer]> => {
        const expected = peerDidOf(chat, myDid)
        const seats = await db.chatIntroductions.where({ chatId: chat.id }).toArray()
        const others = seats.filter(({ isActive, avatarDid }) => isActive && avatarDid !== myDid)
        const seat =
          others.find(({ avatarDid }) => avatarDid === expected) ??
          others.find(({ roles }) => roles?.includes('creator'))
        const did = seat?.avatarDid ?? expected
        const name = seat?.avatarName || (await nameAnywhere(db, did))
        return [chat.id, { expected, did, name }]
      }),
    ),
  )

/** What a person is called in any chat. */
async function nameAnywhere(db: ChatDatabase, avatarDid: string | undefined): Promise<string> {
  if (!avatarDid) return ''
  const seat = await db.chatIntroductions
    .where({ avatarDid })
    .filter(({ isActive, avatarName }) => isActive && Boolean(avatarName))
    .first()
  return seat?.avatarName ?? ''
}

/** Pinned chats first, the latest pin before the others; then by the latest activity. */
export const sortChatRows = (rows: readonly ChatRow[], pins: ChatFacts['pins']): ChatRow[] =>
  [...rows].sort(
    (a, b) =>
      Number(b.isPinned) - Number(a.isPinned) ||
      (pins.get(b.id) ?? 0) - (pins.get(a.id) ?? 0) ||
      Number(b.lastActivity ?? 0) - Number(a.lastActivity ?? 0) ||
      compareTexts(a.title, b.title) ||
      compareTexts(a.id, b.id),
  )
