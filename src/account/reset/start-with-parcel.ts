import type { ReleaseLock } from '@/platform/tabs/tab-locks'

export interface ReimportPorts {
  /** Looks for a waiting account file. `mine` tells whether this tab left it. */
  peek(): Promise<{ mine: boolean } | undefined>
  read(): Promise<string | undefined>
  discard(): Promise<void>
  lockHeldElsewhere(): Promise<boolean>
  /** Shows that another tab is at work. The page reloads when that tab is done. */
  waitElsewhere(): void
  /** Asks whether to continue a replacement that was cut off. */
  orphan(): Promise<'cancel' | 'continue'>
  holdLock(): Promise<ReleaseLock>
  announceBegin(): void
  announceEnd(): void
  /** Shows or hides the notice that the account is being imported. */
  importing(on: boolean): void
  /** Asks for the file's password. Returns undefined if the user cancels. */
  askPassword(file: string): Promise<string | undefined>
  /** Imports the file and tells the user how that went. */
  importNow(file: string, password: string): Promise<void>
}

/** Imports the account file that was left before the device was erased, if there is one. */
export async function startWithParcel(
  ports: ReimportPorts,
): Promise<'none' | 'waiting' | 'cancelled' | 'imported'> {
  const parcel = await ports.peek()
  if (!parcel) {
    ports.importing(false)
    return 'none'
  }
  if (!parcel.mine) {
    if (await ports.lockHeldElsewhere()) {
      ports.waitElsewhere()
      return 'waiting'
    }
    if ((await ports.orphan()) === 'cancel') {
      await ports.discard()
      ports.announceEnd()
      return 'cancelled'
    }
  }

  ports.importing(true)
  const releaseLock = await ports.holdLock()
  ports.announceBegin()
  try {
    const file = await ports.read()
    if (file === undefined) return 'none'
    const password = await ports.askPassword(file)
    if (password) await ports.importNow(file, password)
    await ports.discard()
    return password ? 'imported' : 'cancelled'
  } finally {
    ports.importing(false)
    ports.announceEnd()
    releaseLock()
  }
}
