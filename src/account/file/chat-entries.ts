/*
 * Turns stored chats into the plain entries that the account file later seals. Chats with keys
 * come first, then public channels, and this one order holds the steps together: cursor ids, the
 * cursors read for them and the finished entries are matched by index. Membership events are read
 * once for the whole database and joined by chat id.
 */
import { omitNullish } from '@/base/values'
import type { AccountChatEntry } from '@/keys/account-file/account-file'
import { chatActivityForFile } from '@/keys/account-file/account-file-format'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import { readCursorId } from '@/storage/messages/read-cursors'
import type { AvatarRow, RawEventRow } from '@/storage/schema'
import { collectChatKeys } from './collect-chat-keys'

/**
 * Exports all chats that have keys, and the public channels, which need none. `isWhole` is false if
 * some keys could not be read.
 */
export async function exportChats(db: ChatDatabase, avatars: readonly AvatarRow[]) {
  // Left chats are kept if they have keys, whereas a left public channel is dropped below.
  const { exported: encrypted, unexportable } = await collectChatKeys(db, {
    includeLeft: true,
    onUnexportable: (chatId, error) =>
      console.warn(`[exportAccount] ключ живого чата ${chatId} не попал в копию:`, error),
  })
  // A chat in mode 'none' can still have a key pair. Without this set it would be listed twice.
  const hasKeys = new Set(encrypted.map(({ chat }) => chat.id))
  const publicChannels = await db.chats
    .filter((chat) => chat.encryptionMode === 'none' && !chatIsLeft(chat) && !hasKeys.has(chat.id))
    .toArray()
  const exported = [
    ...encrypted,
    ...publicChannels.map((chat) => ({ chat, chatName: chat.name, metaKey: '', contentKey: '' })),
  ]
  const didOf = new Map(avatars.map(({ id, did }) => [id, did]))
  // Each chat yields an id, even if its identity is not in `avatars`, so the indexes stay aligned.
  const cursorIds = exported.map(({ chat }) =>
    readCursorId(chat.id, didOf.get(chat.participantAvatarId ?? '') ?? ''),
  )
  const [cursors, trails] = await Promise.all([
    db.readCursors.bulkGet(cursorIds),
    membershipTrails(db),
  ])
  const entries = exported.map(({ chat, chatName, metaKey, contentKey }, at): AccountChatEntry => {
    // `bulkGet` leaves undefined in the place of a missing row. The defaults then give 0, and the
    // entry gets no read position.
    const { lastReadTs = 0, lastReadMsgId = '' } = cursors[at] ?? {}
    return {
      chatId: chat.id,
      chatName,
      metaKey,
      contentKey,
      ...omitNullish({
        chatType: chat.type,
        encryptionMode: chat.encryptionMode,
        inviteMode: chat.inviteMode,
        isSystem: chat.isSystem || undefined,
        lastActivity: chatActivityForFile(chat.lastActivity),
      }),
      ...(lastReadTs > 0 && { readTs: lastReadTs, readMsgId: lastReadMsgId }),
      ...omitNullish({ membership: trails.get(chat.id) }),
    }
  })
  return { entries, isWhole: !unexportable.length }
}

/** Reads the logged membership events of all chats at once, oldest first. */
async function membershipTrails(db: ChatDatabase) {
  const rows = await db.rawEvents.where('streamType').equals('membership').toArray()
  const trails = new Map<string, RawEventRow[]>()
  for (const row of rows) {
    // An event without its envelope or type has nothing to pass on.
    if (!row.envelope || !row.envelopeType) continue
    const trail = trails.get(row.chatId)
    if (trail) trail.push(row)
    else trails.set(row.chatId, [row])
  }
  // Sorting happens within each chat: J at 2 and G at 1 come out as G, J. Equal timestamps keep
  // the order in which they were read.
  return new Map(
    [...trails].map(([chatId, trail]) => [
      chatId,
      trail
        .sort((one, other) => one.timestamp - other.timestamp)
        .map(({ envelopeType, envelope }) => ({ t: envelopeType, env: envelope })),
    ]),
  )
}
