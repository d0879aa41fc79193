// Named locks shared by the tabs of one browser profile. The browser releases a tab's locks when
// the tab closes. Without the Web Locks API (Node, insecure contexts) they span this process only.

import { abortable } from '@/base/abortable'

export type ReleaseLock = () => void

const webLocks = (): LockManager | undefined => globalThis.navigator?.locks

/** Waits for the lock. Rejects with the signal's reason if it aborts first. */
export async function acquireTabLock(name: string, signal?: AbortSignal): Promise<ReleaseLock> {
  const locks = webLocks()
  // Without `ifAvailable`, a request is always granted in the end.
  if (locks) return (await requestWebLock(locks, name, signal ? { signal } : {}))!
  for (;;) {
    signal?.throwIfAborted()
    const released = heldInProcess.get(name)
    if (!released) return holdInProcess(name)
    await abortable(released, signal)
  }
}

/** Takes the lock if it is free, and returns undefined otherwise. */
export async function tryTabLock(name: string): Promise<ReleaseLock | undefined> {
  const locks = webLocks()
  if (locks) return requestWebLock(locks, name, { ifAvailable: true })
  return heldInProcess.has(name) ? undefined : holdInProcess(name)
}

const requestWebLock = (locks: LockManager, name: string, options: LockOptions) =>
  new Promise<ReleaseLock | undefined>((resolve, reject) => {
    locks
      .request(name, options, (lock) =>
        lock ? new Promise<void>((release) => resolve(release)) : resolve(undefined),
      )
      .catch(reject)
  })

/** For each held lock, a promise that resolves when it is released. */
const heldInProcess = new Map<string, Promise<void>>()

function holdInProcess(name: string): ReleaseLock {
  let release!: ReleaseLock
  const released = new Promise<void>((resolve) => (release = resolve))
  heldInProcess.set(name, released)
  return () => {
    if (heldInProcess.get(name) === released) heldInProcess.delete(name)
    release()
  }
}
