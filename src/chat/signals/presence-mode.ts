import type { PresenceMode } from '@/relay/ports'
import { settingOrDefault } from '@/storage/settings/registry'
import type { ChatPorts } from '../ports'

/**
 * Returns whether others may see the user online. A device that was just added hides them until it has
 * read the account's settings, which may say so. Those from a backup can be out of date.
 */
export function presenceMode({
  identity,
  account,
}: Pick<ChatPorts, 'identity' | 'account'>): PresenceMode {
  const mode = settingOrDefault(identity.settings(), 'presenceMode')
  return mode === 'full' && account?.awaitsSettings() ? 'hidden' : mode
}
