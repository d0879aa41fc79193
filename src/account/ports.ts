import { definePorts } from '@/base/ports'
import type { PersonalStateHooks } from '@/collections/personal/hooks'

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

/**
 * Hooks that sync folders, pictures and themes between the account's devices. While a hook is
 * null, its data is not synced.
 */
export interface AccountPorts {
  applyRemoteFolders: Hook<'applyRemoteFolders'>
  announceAvatarImageFile: Hook<'announceAvatarImageFile'>
  applyRemoteAvatarImage: Hook<'applyRemoteAvatarImage'>
  themes: AccountThemes | null
  /** Takes over the ringtones that the account's devices have chosen. */
  refreshRingtones: (() => Promise<void>) | null
}

export const accountPorts = definePorts<AccountPorts>('account', {
  applyRemoteFolders: null,
  announceAvatarImageFile: null,
  applyRemoteAvatarImage: null,
  themes: null,
  refreshRingtones: null,
})
