/*
 * Merges the chats of a snapshot into this device's database, one entry after another. For each
 * entry it first imports the missing keys and then updates the chat's row or adds a new one. The
 * two steps fail separately and are logged, so one bad entry does not stop the rest.
 */
import { logError } from '@/base/errors'
import { chatActivityFromFile } from '@/keys/account-file/account-file-format'
import { fieldsOf, safeJsonParse } from '@/protocol/encoding'
import { chatIsLeft } from '@/storage/log/events'
import type { AvatarRow, ChatRow } from '@/storage/schema'
import { type RestoredChat, restoredChatRow } from '../restored-chat'
import type { VaultServiceDeps } from './deps'
import type { VaultChatEntry } from './vault-snapshot'

type ImportDeps = Pick<
  VaultServiceDeps,
  'db' | 'importChatKeys' | 'droppedChats' | 'connectRestoredChat'
>

/**
 * Takes over the chats of a snapshot, with their keys. Leaves out those that the user has left or
 * blocked. Returns the number of chats whose keys are now held.
 */
export async function importSnapshotChats(
  deps: ImportDeps,
  entries: readonly VaultChatEntry[],
  avatar: AvatarRow,
  syncChatId: string,
): Promise<number> {
  const { db } = deps
  // These are read once, before the loop, so a chat that is added meanwhile is not among them.
  // `addChat` therefore looks again.
  const [chats, keyIds, dropped] = await Promise.all([
    db.chats.toArray(),
    db.chatKeys.toCollection().primaryKeys(),
    deps.droppedChats(avatar),
  ])
  const known = new Map(chats.map((chat) => [chat.id, chat]))
  const held = new Set<unknown>(keyIds)
  // A key that the entry lacks counts as held, as there is nothing to import. Otherwise the `id`
  // inside the exported key is looked up among the stored key ids.
  const isHeld = (exported?: string) => !exported || held.has(fieldsOf(safeJsonParse(exported)).id)
  let taken = 0
  for (const entry of entries) {
    const { chatId, metaKey, contentKey } = entry
    const chat = known.get(chatId)
    if (dropped.has(chatId) || (chat && chatIsLeft(chat))) continue
    try {
      // One missing key is enough to pass both on.
      if (!isHeld(metaKey) || !isHeld(contentKey))
        await deps.importChatKeys(chatId, metaKey, contentKey)
      // Chats whose keys were here before count too. If two of three entries are held and the
      // import of the third fails, the result is 2, and the third still gets its row below.
      taken++
    } catch (error) {
      console.error(`[VaultService] Failed to restore keys for ${chatId}:`, error)
    }
    const isSystem = chatId === syncChatId
    const restore = chat
      ? updateChat(deps, chat, entry, isSystem)
      : addChat(deps, entry, avatar, isSystem)
    await restore.catch(logError(`[VaultService] Failed to restore chats entry for ${chatId}:`))
  }
  return taken
}

async function updateChat(
  { db }: ImportDeps,
  { id, name, isSystem: wasSystem }: ChatRow,
  { chatName, chatType }: VaultChatEntry,
  isSystem: boolean,
): Promise<void> {
  // The mark is set but never taken away, so an entry that is not the sync chat leaves it as it
  // is.
  if (isSystem && !wasSystem) await db.chats.update(id, { isSystem })
  // Older versions announce a chat to the other devices without its title. An entry without one has the chat's id.
  if (name || chatName === id || chatType === 'direct') return
  // The row may have got a name since it was read, so `||=` checks again inside the write and
  // keeps that name.
  await db.chats.where({ id }).modify((chat) => {
    chat.name ||= chatName
  })
}

async function addChat(
  { db, connectRestoredChat }: ImportDeps,
  {
    chatId: id,
    chatName: name,
    chatType,
    encryptionMode,
    inviteMode,
    lastActivity,
  }: VaultChatEntry,
  avatar: AvatarRow,
  isSystem: boolean,
): Promise<void> {
  // The chat counts as created at the moment of the restore.
  const chat: RestoredChat = {
    id,
    name,
    ...(chatType && { type: chatType }),
    ...(encryptionMode && { encryptionMode }),
    ...(inviteMode && { inviteMode }),
    ...(isSystem && { isSystem }),
    createdAt: new Date(),
    lastActivity: chatActivityFromFile(lastActivity),
  }
  // The look and the insert share one transaction, so a row that another writer adds in the
  // meantime is neither overwritten nor makes `add` fail on a duplicate id.
  const isNew = await db.transaction('rw', db.chats, async () => {
    if (await db.chats.get(id)) return false
    await db.chats.add(restoredChatRow(chat, avatar.id))
    return true
  })
  // Connecting waits until the transaction has committed, and is skipped if the row was already
  // there.
  if (isNew) connectRestoredChat(id)
}
