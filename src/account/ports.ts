import { definePorts } from '@/base/ports'
import type { StorageTarget } from '@/collections/personal/record-store'
import type { AvatarRow } from '@/storage/schema'

/** The themes on this device, and those that the account's devices have shared. */
export interface AccountThemes {
  /** Returns the id of the applied theme, or null for the default one. */
  appliedId(): string | null
  /** Returns false if the theme is not installed. */
  applyById(id: string): Promise<boolean>
  /** Installs the themes of the sync chat that are missing here, and returns their number. */
  pullFromSyncChat(): Promise<number>
}

/** The identity that a local node holds, in place of those in the page's database. */
export interface NodeIdentity {
  /** Keeps the identity in `current-user.ts` up to date, for as long as the page lives. */
  follow(localUserId: string): void
  /** Creates it. An empty node first needs the lock password that the user has chosen. */
  create(name: string, language?: string, lockPassword?: string): Promise<AvatarRow>
}

/**
 * The calls that sync pictures and themes between the account's devices. While one is null, its data is
 * not synced.
 */
export interface AccountPorts {
  /** Sends an identity's picture (base64) into the storage chat, and returns its file id. */
  announceAvatarImageFile:
    | ((target: StorageTarget, picture: string) => Promise<string | undefined>)
    | null
  /** Resolves to false if the file cannot be read yet. An empty id removes the picture. `ts` is in µs. */
  applyRemoteAvatarImage:
    | ((fileId: string, ts: number, target: StorageTarget) => Promise<boolean>)
    | null
  /** Calls the listener when the file's description or more of its content arrives. */
  onFileChanged: ((fileId: string, listener: () => void) => () => void) | null
  themes: AccountThemes | null
  /** Takes over the ringtones that the account's devices have chosen. */
  refreshRingtones: (() => Promise<void>) | null
  /** Null without a local node. */
  nodeIdentity: NodeIdentity | null
  /** Adds the galleries of pictures, which a local node does not keep, to its account files. */
  addGalleries: ((file: string) => Promise<string>) | null
}

export const accountPorts = definePorts<AccountPorts>('account', {
  announceAvatarImageFile: null,
  applyRemoteAvatarImage: null,
  onFileChanged: null,
  themes: null,
  refreshRingtones: null,
  nodeIdentity: null,
  addGalleries: null,
})
