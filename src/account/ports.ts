import { definePorts } from '@/base/ports'
import type { PersonalStateHooks } from '@/collections/personal/hooks'
import type { AvatarRow } from '@/storage/schema'

type Hook<Name extends keyof PersonalStateHooks> = NonNullable<PersonalStateHooks[Name]> | null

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
 * Hooks that sync pictures and themes between the account's devices. While a hook is
 * null, its data is not synced.
 */
export interface AccountPorts {
  announceAvatarImageFile: Hook<'announceAvatarImageFile'>
  applyRemoteAvatarImage: Hook<'applyRemoteAvatarImage'>
  themes: AccountThemes | null
  /** Takes over the ringtones that the account's devices have chosen. */
  refreshRingtones: (() => Promise<void>) | null
  /** Null without a local node. */
  nodeIdentity: NodeIdentity | null
}

export const accountPorts = definePorts<AccountPorts>('account', {
  announceAvatarImageFile: null,
  applyRemoteAvatarImage: null,
  themes: null,
  refreshRingtones: null,
  nodeIdentity: null,
})
