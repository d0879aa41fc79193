import { definePorts } from '@/base/ports'
import type { PersonalStateHooks } from '@/collections/personal/hooks'

type Hook<Name extends keyof PersonalStateHooks> = NonNullable<PersonalStateHooks[Name]> | null

/**
 * Hooks that sync folders and the avatar's picture between the account's devices. While a hook is
 * null, its data is not synced.
 */
export interface AccountPorts {
  applyRemoteFolders: Hook<'applyRemoteFolders'>
  announceAvatarImageFile: Hook<'announceAvatarImageFile'>
  applyRemoteAvatarImage: Hook<'applyRemoteAvatarImage'>
}

export const accountPorts = definePorts<AccountPorts>('account', {
  applyRemoteFolders: null,
  announceAvatarImageFile: null,
  applyRemoteAvatarImage: null,
})
