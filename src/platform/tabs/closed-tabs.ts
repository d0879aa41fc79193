// A tab that is closed or crashes leaves work undone. To tell when that happens, each tab holds a lock for as long
// as it lives, and the others wait for that lock.

import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import { randomUuid } from '@/base/uuid'
import { createTabChannel } from './tab-channel'
import { acquireTabLock } from './tab-locks'

/** By then, what the tab was just sending has arrived or is lost, and the others see all that it has stored. */
const LAST_WRITES_MS = 2000
const LOCK_PREFIX = 'kiv.tab.'

/** Through this channel, each tab tells the others the name of its lock. */
const locks = createTabChannel<string>('kiv.tabs', '[ClosedTabs] Tab not followed:')
const listeners = new Listeners('[ClosedTabs] A listener failed:')
/** The names of the locks of this tab and of those that it follows. */
const known = new Set<string>()

/** Calls the listener soon after another tab has gone. Returns a function that removes it. */
export function onTabClosed(listener: () => void): () => void {
  if (!known.size) followTabs().catch(logError('[ClosedTabs] Tabs not followed:'))
  return listeners.add(listener)
}

async function followTabs(): Promise<void> {
  const own = LOCK_PREFIX + randomUuid()
  known.add(own)
  locks.subscribe((name) => void follow(name))
  await acquireTabLock(own)
  locks.announce(own)
  const { held = [] } = (await globalThis.navigator?.locks?.query()) ?? {}
  for (const { name } of held) if (name?.startsWith(LOCK_PREFIX)) void follow(name)
}

async function follow(name: string): Promise<void> {
  if (known.has(name)) return
  known.add(name)
  const release = await acquireTabLock(name)
  release()
  known.delete(name)
  setTimeout(() => listeners.emit(), LAST_WRITES_MS)
}
