import { acquireTabLock } from './tab-locks'

/** Does the work in one tab at a time. Rejects with the signal's reason if it aborts before the lock is free. */
export async function withTabLock<Result>(
  name: string,
  work: () => Promise<Result>,
  signal?: AbortSignal,
): Promise<Result> {
  const release = await acquireTabLock(name, signal)
  try {
    return await work()
  } finally {
    release()
  }
}
