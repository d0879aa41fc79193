import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import { sleep } from '@/base/sleep'

// After a release, the server no longer has the code of the build that an open page came from.
// When loading such code fails, the page reloads once and returns to the screen that was asked for.

const STALE_CHUNK_RELOAD_KEY = 'kiv-stale-chunk-reload'
const STALE_CHUNK_ROUTE_KEY = 'kiv-stale-chunk-route'
const STALE_CHUNK_WINDOW_MS = 60_000
const SERVER_PROBE_TIMEOUT_MS = 3000
const SERVER_PROBE_PAUSE_MS = 2000

export interface StaleChunkContext {
  now: () => number
  /** Null if the browser refuses session storage. */
  storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> | null
}

export interface StaleChunkReloadDeps extends StaleChunkContext {
  isOnline: () => boolean
  isServerReachable: () => Promise<boolean>
  reload: () => unknown
  /** Whether the user has pressed anything since the page was loaded. */
  hasUserActed: () => boolean
}

// ── The failed load ──

const staleMessages = new Set<string>()
const failures = new Listeners('[staleChunkReload] A listener failed:')
const ignoredErrors = new WeakSet<Error>()

/** Whether the text contains the error message of a load that failed because of a new release. */
export const isStaleChunkMessage = (text: string): boolean =>
  [...staleMessages].some((message) => text.includes(message))

/** Calls the listener when code did not load and the page will not reload because of it. */
export const onCodeMissing = (listener: () => void): (() => void) => failures.add(listener)

/**
 * Loads code that nobody has asked for yet. Throws if that fails, but the page neither reloads nor
 * says so.
 */
export async function loadAhead(...loads: (() => Promise<unknown>)[]): Promise<void> {
  const loading = loads.map(async (load) => {
    try {
      await load()
    } catch (error) {
      if (error instanceof Error) ignoredErrors.add(error)
      throw error
    }
  })
  await Promise.all(loading)
}

/** Reloads the page when code of an older build is missing. Call it before anything is imported. */
export function installStaleChunkReload(): void {
  let hasActed = false
  const noteAction = (): void => void (hasActed = true)
  addEventListener('pointerdown', noteAction, { capture: true, once: true })
  addEventListener('keydown', noteAction, { capture: true, once: true })
  const deps: StaleChunkReloadDeps = {
    ...pageContext(),
    isOnline: () => navigator.onLine,
    isServerReachable,
    reload: () => location.reload(),
    hasUserActed: () => hasActed,
  }
  // The event must not be cancelled: the failed import would then resolve to undefined.
  addEventListener('vite:preloadError', ({ payload }) => {
    void handleMissingChunk(payload, deps).catch(logError('[staleChunkReload]'))
  })
}

export async function handleMissingChunk(error: Error, deps: StaleChunkReloadDeps): Promise<void> {
  const { isOnline, isServerReachable, reload, hasUserActed, now, storage } = deps
  const hasJustReloaded = now() - readStamp(storage) < STALE_CHUNK_WINDOW_MS
  if (isOnline() && !hasJustReloaded && error.message) staleMessages.add(error.message)

  const wasOnline = isOnline()
  await sleep() // The import rejects only after this event, and its caller may then ignore the error.
  if (ignoredErrors.has(error)) return
  if (!wasOnline) return failures.emit()
  if (hasJustReloaded) {
    // One missing chunk can fail several imports while the page starts. If the first of them removed
    // the stamp, the second would reload again, for ever.
    if (hasUserActed()) attempt(() => storage?.removeItem(STALE_CHUNK_RELOAD_KEY))
    return failures.emit()
  }
  if (!(await isServerReachable())) return failures.emit()
  const isStamped = attempt(() => {
    storage?.setItem(STALE_CHUNK_RELOAD_KEY, String(now()))
    return storage !== null
  })
  // Without a stamp, a page that fails while it starts would reload for ever.
  if (!isStamped && !hasUserActed()) return failures.emit()
  reload()
}

const readStamp = (storage: StaleChunkContext['storage']): number =>
  Number(attempt(() => storage?.getItem(STALE_CHUNK_RELOAD_KEY))) || 0

export async function isServerReachable(): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(SERVER_PROBE_TIMEOUT_MS)
    return (await fetch('/', { method: 'HEAD', cache: 'no-store', signal })).ok
  } catch {
    return false
  }
}

let reaching: Promise<void> | undefined

/** However many wait, only one of them asks the server. */
export const untilServerReachable = (): Promise<void> =>
  (reaching ??= askUntilReachable().finally(() => (reaching = undefined)))

async function askUntilReachable(): Promise<void> {
  while (!navigator.onLine || !(await isServerReachable())) await sleep(SERVER_PROBE_PAUSE_MS)
}

// ── The screen to return to ──

const LOAD_ERRORS =
  /dynamically imported module|Importing a module script failed|Unable to preload CSS/i

/** Whether a navigation failed because the screen's code or style did not load. */
export const isChunkLoadError = (error: unknown): boolean =>
  error instanceof Error && LOAD_ERRORS.test(error.message)

/** Remembers the screen that failed to load for the page load that follows. */
export function saveStaleChunkRoute(
  path: string,
  { now, storage }: StaleChunkContext = pageContext(),
): void {
  if (path)
    attempt(() => storage?.setItem(STALE_CHUNK_ROUTE_KEY, JSON.stringify({ path, at: now() })))
}

/** Returns the remembered screen once, if it is at most a minute old. */
export function takeStaleChunkRoute(
  { now, storage }: StaleChunkContext = pageContext(),
): string | undefined {
  const saved = attempt(() => {
    const text = storage?.getItem(STALE_CHUNK_ROUTE_KEY)
    storage?.removeItem(STALE_CHUNK_ROUTE_KEY)
    return JSON.parse(text ?? 'null') as unknown
  })
  const { path, at } = Object(saved) as Record<string, unknown>
  if (typeof path !== 'string' || !path || typeof at !== 'number' || !at) return undefined
  return now() - at <= STALE_CHUNK_WINDOW_MS ? path : undefined
}

const pageContext = (): StaleChunkContext => ({
  now: Date.now,
  storage: attempt(() => sessionStorage) ?? null,
})

/** Returns undefined if storage is refused, full or damaged. */
function attempt<Result>(use: () => Result): Result | undefined {
  try {
    return use()
  } catch {
    return undefined
  }
}
