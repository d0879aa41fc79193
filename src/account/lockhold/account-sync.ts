// The key-vault extension also keeps a copy of the account: its pools, the keys of its chats, its
// settings and folders. Another site can then open the account with the extension alone.

import { SingleFlight } from '@/base/single-flight'
import { getColdKeySource } from '@/keys/identity/key-source'
import { LOCKHOLD_SYNC, startupHealth } from '@/platform/startup-health'
import { relayPorts } from '@/relay/ports'
import { lockholdPorts } from './lockhold-ports'
import { type LockholdIdentityAdapter, getLockhold } from './lockhold-service'
import { type LockholdPullDeps, type LockholdPullResult, pullAccount } from './pull-account'
import { pushAccount } from './push-account'

class LockholdNotConnectedError extends Error {
  override readonly name = 'LockholdNotConnectedError'

  constructor() {
    super('Расширение не подключено к этому сайту: нечего переносить')
  }
}

export const pullAccountFromLockhold = (deps = lockholdPorts.get()): Promise<LockholdPullResult> =>
  pullAccount(deps, requireLockhold())

/** Throws `LockholdPartialPushError` if the keys of some chats were left out. */
export const pushAccountToLockhold = (deps = lockholdPorts.get()): Promise<void> =>
  pushAccount(deps, requireLockhold())

const running = new SingleFlight<LockholdPullDeps['db'], LockholdPullResult>()

/**
 * Takes over what the extension holds, then gives it what this device holds. Throws
 * `ForeignLockholdError` if the extension holds another identity or an older hot key.
 */
export const syncAccountWithLockhold = (deps = lockholdPorts.get()): Promise<LockholdPullResult> =>
  running.share(deps.db, 'sync', async () => {
    const pulled = await pullAccountFromLockhold(deps)
    startupHealth.clear(LOCKHOLD_SYNC)
    await pushAccountToLockhold(deps)
    return pulled
  })

/**
 * Syncs if the extension holds the keys and is ready. Never rejects: the security page shows why a
 * sync failed.
 */
export async function syncIfConnected(
  deps = lockholdPorts.get(),
): Promise<LockholdPullResult | undefined> {
  const lockhold = getLockhold()
  if (!lockhold || relayPorts.get().node?.() || getColdKeySource() !== 'lockhold') return undefined
  try {
    const { connected, unlocked, hasProfile } = await lockhold.status()
    if (connected && unlocked && hasProfile) return await syncAccountWithLockhold(deps)
  } catch (error) {
    console.error('[LockholdSync] перенос аккаунта при старте не прошёл:', error)
    startupHealth.note(LOCKHOLD_SYNC, error)
  }
  return undefined
}

function requireLockhold(): LockholdIdentityAdapter {
  const lockhold = getLockhold()
  if (lockhold) return lockhold
  throw new LockholdNotConnectedError()
}
