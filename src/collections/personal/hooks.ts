import type { HotKeyEntry } from '@/keys/ports'
import type { AvatarImageWriter, FoldersWriter, SettingsWriter } from './change-queues'
import type { PersonalRecordBody, PersonalValue, StorageTarget } from './record-store'
import type { ContactRecord, DeviceRecord, FolderRecord, PoolRecord } from './records'

type Stop = () => void
type Settings = Record<string, unknown>
type Stamps = Record<string, number>

export interface PersonalProfile {
  /** Undefined until there is an identity with a storage chat. */
  target: StorageTarget | undefined
  syncing: boolean
  /**
   * Whether this device has synced everything that the account's other devices wrote. Only then
   * does a missing record mean that the account does not have it.
   */
  isCaughtUp: boolean
}

export interface PersonalWrite {
  name: string
  key: string
  /** Undefined removes the value. */
  body: PersonalRecordBody | undefined
  origin: 'user' | 'auto'
  /** Skips the batch window. */
  now?: boolean
  /** When the value was set (µs), if that was earlier. */
  setAt?: number
}

/** The part of the client contract through which `PersonalState` works. */
export interface PersonalFacade {
  watchProfile(listener: (profile: PersonalProfile) => void): Stop
  watchCollection(
    target: StorageTarget,
    name: string,
    listener: (values: readonly PersonalValue[]) => void,
  ): Stop
  /** Whether the owner's seat and hot key have arrived. */
  canWrite(target: StorageTarget): Promise<boolean>
  /** Rejects if the write is refused. */
  write(target: StorageTarget, write: PersonalWrite): Promise<void>
  /** Maps each key whose newest record is a removal to that record's time (µs). */
  removals(target: StorageTarget, name: string): Promise<Map<string, number>>
  watchRemovals(target: StorageTarget, name: string, listener: () => void): Stop
}

export type PositionKind = 'video' | 'audio' | 'voice'

export interface PositionChange {
  kind: PositionKind
  fileId: string
  /** Undefined if the position was forgotten. */
  position?: number | undefined
  duration?: number | undefined
  byUser?: boolean | undefined
}

export interface PositionStore {
  setPublisher(publisher: ((change: PositionChange) => void) | null): void
  /** Publishes the playback positions that have never been published, and returns their count. */
  migrateToCollections(isVoice: (fileId: string) => Promise<boolean>): Promise<number>
  applyRemote(
    kind: PositionKind,
    fileId: string,
    state: { position: number; duration: number; updatedAt: Date },
  ): Promise<unknown>
}

/** Tells where contacts come from. */
export interface ContactSource {
  /** The DID of the identity whose contacts they are. */
  owner: string
  storageChat: string
  /** False until this device has caught up with the others. */
  mayPublishMissing: boolean
  /** Maps each removed contact's DID to the time of the removal (µs). */
  removedDids: ReadonlyMap<string, number>
}

/** What the folders store needs to tell a deleted folder from one that was never published. */
export interface FolderSource {
  owner: string
  storageChat: string
  /** False until this device has caught up with the others. */
  mayPublishMissing: boolean
  /** Maps the id of each deleted folder to the time of its deletion (µs). */
  removedIds: ReadonlyMap<string, number>
}

/**
 * Writes a contact's record for the account's other devices, or removes it. `setAt` is the time of the
 * change (µs), if that was earlier.
 */
export type ContactsWriter = (did: string, contact: ContactRecord | null, setAt?: number) => void

/** Connects `PersonalState` to the owners of the state that it shares. */
export interface PersonalStateHooks {
  facade: PersonalFacade
  device(): Promise<DeviceRecord | null>

  setReadWriter(writer: ((chatId: string, readAt: number) => void) | null): void
  /** Returns the owner's stored read position in each chat. */
  readMarks(owner: string): Promise<Map<string, number>>
  advanceReadCursor(chatId: string, readAt: number): Promise<void>

  positions?: PositionStore
  /** Returns when each file's stored position was saved (ms). */
  positionTimes(): Promise<Map<string, number>>
  isVoice: (fileId: string) => Promise<boolean>

  setSettingsWriter(writer: SettingsWriter | null): void
  localSettings(): Promise<{ values: Settings; stamps: Stamps }>
  /** An undefined value means that the setting was removed. */
  applyRemoteSettings(values: Settings, stamps: Stamps): Promise<void>

  setAvatarImageWriter?(writer: AvatarImageWriter | null): void
  /** Sends the picture into the chat, and returns its file id. */
  announceAvatarImageFile?(chat: string, picture: string): Promise<string | undefined>
  /** Resolves to false if the file cannot be read yet. An empty id removes the picture. */
  applyRemoteAvatarImage?(fileId: string, ts: number, chat: string): Promise<boolean>
  /** Calls the listener when the file's description or more of its content arrives. */
  onFileChanged?(fileId: string, listener: () => void): Stop

  setContactsWriter?(writer: ContactsWriter | null): void
  applyRemoteContacts?(contacts: ContactRecord[], source: ContactSource): Promise<void>
  setFoldersWriter?(writer: FoldersWriter | null): void
  applyRemoteFolders?(folders: FolderRecord[], source: FolderSource): Promise<void>

  /** Returns the pools that may be published into the storage chat. */
  pools?(storageChat: string): Promise<PoolRecord[]>
  adoptPools?(pools: PoolRecord[]): Promise<void>
  setPoolsWriter?(writer: (() => void) | null): void

  adoptHotKeys?(entries: HotKeyEntry[]): Promise<void>
  onOwnedPacks?(packs: Map<string, number>): void
}
