import { NEWEST_VERSION } from '../schema'

/** The library stores its versions times ten. */
const VERSION_FACTOR = 10

const EVENTS = ['success', 'error', 'blocked', 'upgradeneeded'] as const

/** As much of a request to open a store as the library uses. */
type Opening = Pick<IDBOpenDBRequest, 'result' | 'transaction'> & {
  [Type in (typeof EVENTS)[number] as `on${Type}`]?: (event: unknown) => void
}

/**
 * The browser's stores, as the library opens them. One that an older version left goes through its
 * upgrade steps first; all that waits for the opening waits for them too.
 */
export class StoreFactory {
  /** False once the database was closed: a store that opens late closes again. */
  wanted = true

  open(name: string, version?: number): Opening {
    let request: IDBOpenDBRequest
    const opening: Opening = {
      get result() {
        return request.result
      },
      get transaction() {
        return request.transaction
      },
    }
    const start = () => {
      request = indexedDB.open(name, version)
      for (const type of EVENTS) request.addEventListener(type, hear)
    }
    const hear = (event: Event) => {
      if (!this.wanted) return undo(request)
      const type = event.type as (typeof EVENTS)[number]
      const from = (event as IDBVersionChangeEvent).oldVersion / VERSION_FACTOR
      if (type !== 'upgradeneeded' || from === 0 || from >= NEWEST_VERSION)
        return opening[`on${type}`]?.(event)
      for (const each of EVENTS) request.removeEventListener(each, hear)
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
