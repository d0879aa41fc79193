import { NEWEST_VERSION } from '../schema'

/** Dexie multiplies its version numbers by ten for IndexedDB. */
const VERSION_FACTOR = 10

const EVENTS = ['success', 'error', 'blocked', 'upgradeneeded'] as const

/** The subset of `IDBOpenDBRequest` that Dexie uses. */
type OpenRequest = Pick<IDBOpenDBRequest, 'result' | 'transaction'> & {
  [Type in (typeof EVENTS)[number] as `on${Type}`]?: (event: unknown) => void
}

/**
 * Stands in for `indexedDB` when Dexie opens the database. If the database has an older version,
 * the upgrade steps are loaded and run first, and the open request waits for them.
 */
export class UpgradingIdbFactory {
  /** False after an intentional close. An open request that completes later is closed again. */
  shouldBeOpen = true

  open(name: string, version?: number): OpenRequest {
    let request: IDBOpenDBRequest
    const opening: OpenRequest = {
      get result() {
        return request.result
      },
      get transaction() {
        return request.transaction
      },
    }
    const start = () => {
      request = indexedDB.open(name, version)
      for (const type of EVENTS) request.addEventListener(type, handleEvent)
    }
    const handleEvent = (event: Event) => {
      if (!this.shouldBeOpen) return undo(request)
      const type = event.type as (typeof EVENTS)[number]
      const from = (event as IDBVersionChangeEvent).oldVersion / VERSION_FACTOR
      if (type !== 'upgradeneeded' || from === 0 || from >= NEWEST_VERSION)
        return opening[`on${type}`]?.(event)
      for (const each of EVENTS) request.removeEventListener(each, handleEvent)
      request.addEventListener('error', (aborted) => {
        aborted.preventDefault()
        upgrade(name, from).then(start, (error: unknown) =>
          opening.onerror?.({ target: { error } }),
        )
      })
      request.transaction!.abort()
    }
    start()
    return opening
  }

  databases = () => indexedDB.databases()
  deleteDatabase = (name: string) => indexedDB.deleteDatabase(name)
}

async function upgrade(name: string, from: number): Promise<void> {
  const { upgradeOldDatabase } = await import('../upgrade/upgrade')
  await upgradeOldDatabase(name, from)
}

function undo(request: IDBOpenDBRequest): void {
  if (request.transaction) request.transaction.abort()
  else if (request.readyState === 'done' && !request.error) request.result.close()
}
