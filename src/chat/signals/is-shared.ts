import type { ChatPorts } from '../ports'

type SharingSetting = 'shareReadReceipts' | 'shareReadPosition' | 'shareActivityIndicators'

/**
 * Whether the user lets others see such signals. Undefined on a device that was just added, until it
 * has read the account's settings, which may forbid them.
 */
export function isShared(
  { identity, account }: Pick<ChatPorts, 'identity' | 'account'>,
  setting: SharingSetting,
): boolean | undefined {
  const value = identity.settings()?.[setting]
  if (value === undefined && account?.awaitsSettings()) return undefined
  return value !== false
}
