import { definePorts } from '@/base/ports'
import type { PersonalStateHooks } from '@/collections/personal/hooks'

type Hook<Name extends keyof PersonalStateHooks> = NonNullable<PersonalStateHooks[Name]> | null

/** The owners of state that travels between the account's devices. If null, that state does not. */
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
