import { compareStrings, omitNullish } from '@/base/values'
import { isMarkedAsPack } from '@/chat/membership/pack-chat'
import { standingInRow } from '@/chat/membership/read-own-standing'
import { peerDidOf } from '@/chat/send/direct-chat-titles'
import { parseInviteToken } from '@/protocol/contact/invites'
import { abbreviateDid } from '@/protocol/crypto/did'
import { retentionCutoff } from '@/storage/cleanup/retention'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatRow as ChatRecord, SeatRow } from '@/storage/schema'
import type { ChatRow } from '../../contract/types'
import { FOUNDING_MS } from '@/storage/new-chat-row'
import type { ChatsSource } from '../deps'

/** How long a chat stays on the device after the user leaves it. */
const PURGE_AFTER_LEAVE_MS = 7 * 24 * 60 * 60 * 1000

/** Data that chat list rows need in addition to the chat records. */
export interface ChatFacts {
  /** Returns the DID of the own identity that a chat belongs to. */
  ownDidOf: (record: ChatRecord) => string | undefined
  /** Nicknames from the address book, by DID. */
  nicknames: ReadonlyMap<string, string>
  ownSeatIn: (record: ChatRecord) => OwnSeatFacts | undefined
  /** When each pinned chat was pinned (µs), by chat id. */
  pins: ReadonlyMap<string, number | undefined>
  pools: PoolFacts | undefined
  /** Returns a direct chat's title after its other participant, or undefined if nobody named them. */
  directTitleOf: (record: ChatRecord) => string | undefined
}

export type OwnSeatFacts = Pick<SeatRow, 'id' | 'isActive' | 'leftReason' | 'mutedUntil' | 'roles'>

type PoolFacts = ReturnType<NonNullable<ChatsSource['pools']>>

export function chatListRow(record: ChatRecord, facts: ChatFacts): ChatRow {
  const { id, participation, lastMessageId, lastMessagePreview, metadata, promises } = record
  const left = chatIsLeft(record) && (participation?.since ?? 0)
  const isBare = record.assemblyMissing && !lastMessageId && !lastMessagePreview
  const title = titleOf(record, facts)
  const ownDid = facts.ownDidOf(record)
  const peer = record.type === 'direct' ? peerDidOf(record, ownDid) : undefined
  const seat = facts.ownSeatIn(record)
  const isReadOnly = record.type === 'channel' && !standingInRow(record, seat, ownDid).mayPost
  const { lastMessage, lastMessageTargetId: targetId } = record
  const awaitedUntil = record.refetchedUntilMs ?? record.restoredAt
  const link = record.inviteToken ? parseInviteToken(record.inviteToken) : undefined
  const nickname = facts.nicknames.get(record.lastMessageSenderId ?? '')
  return {
    id,
    chatId: id,
    title,
    name: title,
    unreadCount: record.unreadCount || 0,
    lastMessagePreview: typeof lastMessagePreview === 'string' ? lastMessagePreview : '',
    mutedUntil: record.mutedUntil ?? seat?.mutedUntil ?? 0,
    isPinned: facts.pins.has(id),
    isStickerPack: isMarkedAsPack(record),
    ...omitNullish({
      avatar: record.avatar,
      pictureFile: record.pictureFile,
      avatarClock: record.avatarClock,
      pictureFileClock: record.pictureFileClock,
      // A chat from an account file has no date of its own until its genesis arrives.
      createdAt: record.foundedAt ?? (Number(record.createdAt) ? record.createdAt : undefined),
      lastActivity: isBare ? undefined : record.lastActivity,
      lastMessageId,
      // "Anna left the chat" names her itself.
      lastMessage: lastMessage && {
        ...lastMessage,
        ...omitNullish({ author: nickname, targetId }),
      },
      lastMessageSenderId: record.lastMessageSenderId,
      lastMessageSenderName: nickname ?? record.lastMessageSenderName,
      type: record.type,
      createdBy: record.createdBy,
      inviterDid: record.inviterDid,
      linkMadeAt: record.linkMadeAt ?? link?.ts,
      isLinkOpen: link ? !link.to : undefined,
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
    ...(participation?.state === 'departed' && { isErased: true }),
    ...(isRestoring(record) && { isRestoring: true }),
    ...((peer || !seat) && lacksMessages(record) && { awaitsMessages: true }),
    ...(awaitedUntil &&
      lacksHistory(record) &&
      !isUnused(record) && {
        restoredAt: awaitedUntil,
        ...omitNullish({ activeUntil: record.activeUntil }),
      }),
    ...(seat?.isActive === false && seat.leftReason === 'removed' && { isRemoved: true }),
    ...(isReadOnly && { isReadOnly }),
    ...(isPoolMissing(id, facts.pools) && { exchange: 'pool_missing' }),
    ...(promises?.readReceipts === false && { readReceipts: false }),
    ...(promises?.reactions === false && { reactions: false }),
  }
}

/**
 * Whether the chat came with an account file, and none of its messages have arrived yet. Such a chat
 * has no date of its own.
 */
const isRestoring = (record: ChatRecord): boolean =>
  !Number(record.createdAt) && lacksMessages(record) && !isUnused(record)

/** A new chat reaches the user's other devices within this time. */
const NEW_CHAT_MS = 60_000

/**
 * Whether nobody has written since the user created the chat. A copy of the account tells that only of a chat that is
 * new: it may be old itself.
 */
function isUnused({ lastActivity, foundedAt, restoredAt = 0 }: ChatRecord): boolean {
  const activeFor = Number(lastActivity) - Number(foundedAt)
  const isNew = restoredAt - Number(foundedAt) < NEW_CHAT_MS
  return activeFor >= 0 && activeFor < FOUNDING_MS && isNew
}

function lacksMessages(record: ChatRecord): boolean {
  const { lastMessageId, lastMessageSenderId, participantAvatarId } = record
  // A message that came from another device names its sender by DID.
  const isBlank = !lastMessageId || lastMessageSenderId === participantAvatarId
  return isBlank && lacksHistory(record)
}

/** Whether older messages may still come. Under a rule that erases them, there may be none. */
const lacksHistory = (record: ChatRecord): boolean =>
  Boolean(record.lacksHistory) &&
  !retentionCutoff(record.retention, Date.now()) &&
  !chatIsLeft(record)

/** Returns the name under which the user sees the chat. */
export function titleOf(
  record: ChatRecord,
  { directTitleOf, ownDidOf }: Pick<ChatFacts, 'directTitleOf' | 'ownDidOf'>,
): string {
  if (record.type !== 'direct') return record.name
  const peer = peerDidOf(record, ownDidOf(record))
  return directTitleOf(record) || abbreviateDid(peer ?? '') || record.name
}

/**
 * Whether the chat's pool is not configured on this device, so that no messages can be exchanged.
 */
function isPoolMissing(chatId: string, pools: PoolFacts | undefined): boolean {
  const slug = chatId.includes(':') && chatId.slice(0, chatId.indexOf(':'))
  if (!slug || !pools?.slugs.length || pools.slugs.includes(slug)) return false
  const isHomeless = slug === 'local' && pools.home === undefined
  return !isHomeless
}

/** Sorts pinned chats first (most recently pinned on top), then the rest by latest activity. */
export const sortChatRows = (rows: readonly ChatRow[], pins: ChatFacts['pins']): ChatRow[] =>
  [...rows].sort(
    (a, b) =>
      Number(b.isPinned) - Number(a.isPinned) ||
      (pins.get(b.id) ?? 0) - (pins.get(a.id) ?? 0) ||
      Number(b.lastActivity ?? 0) - Number(a.lastActivity ?? 0) ||
      compareStrings(a.title, b.title) ||
      compareStrings(a.id, b.id),
  )
