import type { HotKeyAccess } from '@/keys/identity/key-access'
import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { AvatarRow, PoolConfig } from '@/storage/schema'

export interface VaultServiceDeps {
  db: ChatDatabase
  /** A function, because the key holder can be replaced. */
  hotKeys(): Pick<HotKeyAccess, 'publicKey' | 'decryptECIES'>
  /** Returns a vault pool's private key, or undefined if this device lacks it. */
  openPoolKey(pool: PoolConfig): Promise<string | undefined>
  pools: Pick<PoolRouter, 'initialize' | 'addPool' | 'connectToServer' | 'getPools'>

  syncEnabled(): boolean
  /** Whether this device has synced everything that the account's other devices wrote. */
  isCaughtUp(): boolean
  /** Returns the chats that the identity has blocked or taken off the account's list. */
  droppedChats(avatar: AvatarRow): Promise<ReadonlySet<string>>

  /** Whether the chat is subscribed, and its files can be downloaded. */
  isConnected(chatId: string): boolean
  connectForSync(avatarId: string): Promise<void>
  /** Stores a chat's exported keys, unless they are known. */
  importChatKeys(chatId: string, metaKey?: string, contentKey?: string): Promise<unknown>
  /** Subscribes to a chat whose row has just been restored, and requests the events that it lacks. */
  connectRestoredChat(chatId: string): void
  sendFile(chatId: string, file: File): Promise<unknown>
  downloadFile(chatId: string, fileId: string): Promise<Blob>
  /** Frees the space that a file takes on this device. */
  dropFileBody(fileId: string): Promise<void>
}
