import type { PresenceMode } from '@/relay/ports'
import { settingOrDefault } from '@/storage/settings/registry'
import type { ChatPorts } from '../ports'

/**
 * Returns whether others may see the user online. A device that was just added hides them until it has
 * read the account's settings, which may say so.
 */
export function presenceMode({
  identity,
  account,
}: Pick<ChatPorts, 'identity' | 'account'>): PresenceMode {
  const settings = identity.settings()
  if (!settings?.['presenceMode'] && account?.awaitsSettings()) return 'hidden'
  return settingOrDefault(settings, 'presenceMode')
}
