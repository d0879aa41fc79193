/*
 * Sets up an IndexedDB database through Dexie for tests that need stored keys, with the tables and
 * indexes declared in one schema version.
 */
import { Dexie, type Table } from 'dexie'
import type {
  AvatarRow,
  ChatKeyRow,
  ColdKeyRow,
  ContactRow,
  HotKeyRow,
  KeyChatRow,
  KeyDatabase,
  PoolConfig,
  SeatRow,
} from '../src/keys/ports'

/** A small database with the tables that keys rest in. */
export class TestKeyDatabase extends Dexie implements KeyDatabase {
  /**
   * These fields are only declared for the type checker. Real class fields could be set to
   * undefined after super() and hide the tables that Dexie provides.
   */
  declare avatars: Table<AvatarRow, string>
  declare coldKeys: Table<ColdKeyRow, string>
  declare hotKeys: Table<HotKeyRow, string>
  declare chatKeys: Table<ChatKeyRow, string>
  declare chatIntroductions: Table<SeatRow, string>
  declare contacts: Table<ContactRow, string>
  declare chats: Table<KeyChatRow, string>
  declare pools: Table<PoolConfig, string>

  constructor(name: string) {
    super(name, { cache: 'disabled' })
    // The first name in each list is the primary key, the others are indexes, and brackets make a
    // compound index. Columns left out here are still stored, but where() cannot search by them.
    this.version(1).stores({
      avatars:
        'id, localUserId, name, isDefault, lastUsedAt, createdAt, did, coldKeyId, currentHotKeyId',
      coldKeys: 'id, source, label, createdAt',
      hotKeys: 'id, avatarId, createdAt, validFrom, [avatarId+createdAt]',
      chatKeys:
        'id, chatId, version, [chatId+version], [chatId+keyType], validFrom, validTo, createdAt, keyType',
      chatIntroductions:
        'id, chatId, avatarId, avatarDid, [chatId+avatarId], introducedAt, isActive',
      contacts:
        'id, localUserId, avatarDid, [localUserId+avatarDid], group, addedAt, currentPublicKeyId',
      chats: 'id, lastActivity, isArchived, participantAvatarId, createdBy, securityMode',
      pools: 'id, slug, name, serverUrl, createdAt, lastConnectedAt',
    })
  }
}
