import type { ChatPorts } from '../ports'

type SharingSetting = 'shareReadReceipts' | 'shareReadPosition' | 'shareActivityIndicators'

/**
 * Whether the user lets others see such signals. Undefined on a device that was just added, until it
 * has read the account's settings, which may forbid them. Those from a backup can be out of date.
 */
export function isShared(
  { identity, account }: Pick<ChatPorts, 'identity' | 'account'>,
  setting: SharingSetting,
): boolean | undefined {
  if (identity.settings()?.[setting] === false) return false
  return account?.awaitsSettings() ? undefined : true
}
