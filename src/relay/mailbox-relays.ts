import { nowMicroseconds } from '@/protocol/time'
import type { PoolConfig } from '@/storage/schema'

// The devices of an account meet at the relay of its mailbox, which is that of another pool. When the
// user deletes that pool or changes its address, one device moves the mailbox, and the others can learn
// of it only where they still are. So a mailbox that has moved also stays at its former relays for a
// time, and what is sent to it goes to all of them.

/** How long a device may be off and still find the others at the former relay. */
const FORMER_RELAYS_MICROS = 90 * 86_400_000_000
const MAX_FORMER_RELAYS = 3
/** How soon a user corrects an address that was wrong. */
const CORRECTION_MICROS = 3_600_000_000

/** Where a mailbox is. If two devices have moved it, the later one decides. */
export type MailboxAddress = Pick<PoolConfig, 'serverUrl' | 'formerUrls' | 'movedAt'>

/**
 * Returns the address that a mailbox has after it has moved to another relay. `isReached` tells whether
 * the relay that it leaves can be reached now.
 */
export function movedAddress(
  { serverUrl: left, formerUrls = [], movedAt = 0 }: MailboxAddress,
  serverUrl: string,
  { isReached = true, at = Math.max(nowMicroseconds(), movedAt + 1) } = {},
): MailboxAddress {
  // Nobody waits at a wrong address, and it may be that of a stranger's relay.
  const isCorrection = !isReached && at - movedAt < CORRECTION_MICROS
  const known = isCorrection ? formerUrls : [left, ...formerUrls]
  const former = new Set(known.filter((url) => url && url !== serverUrl))
  return { serverUrl, formerUrls: [...former].slice(0, MAX_FORMER_RELAYS), movedAt: at }
}

/**
 * Returns the relays that serve one of the pools. Only a mailbox has several. It never leaves a relay
 * that another pool still uses, because two devices may know the same relay by different addresses.
 */
export function relaysOf(
  { serverUrl, formerUrls = [], movedAt = 0 }: MailboxAddress,
  pools: readonly PoolConfig[],
): string[] {
  const isRecent = nowMicroseconds() - movedAt < FORMER_RELAYS_MICROS
  const isUsed = (url: string) => pools.some((pool) => pool.serverUrl === url)
  return [serverUrl, ...formerUrls.filter((url) => isRecent || isUsed(url))].filter(Boolean)
}
