import {
  Dexie,
  liveQuery as libraryQuery,
  RangeSet,
  rangesOverlap,
  type ObservabilitySet,
  type Table,
} from 'dexie'
import { waitWithin } from '@/base/wait-within'

/** How long a live query run waits for the previous run to finish. */
export const LIVE_QUERY_RUN_WAIT_MS = 10_000

/** Errors that mean the database is closing, not that the query is at fault. */
const SILENT_QUERY_ERRORS: readonly unknown[] = ['DatabaseClosedError', 'AbortError']

export interface LiveObserver<T> {
  next?: (result: T) => void
  /** Called when the query throws. It runs again when data from its last successful run changes. */
  error?: (error: unknown) => void
  /** Called instead of `error` when the query failed because the database is closing. */
  silent?: (error: unknown) => void
}

export interface LiveQuery<T> {
  subscribe(observer: LiveObserver<T> | ((result: T) => void)): { unsubscribe: () => void }
}

export interface LiveQueryOptions {
  /** How long a run waits for the previous run to finish. */
  lateLimitMs?: number
  /** Returns the least time between the end of one read and the start of the next. */
  gapMs?: (() => number) | undefined
  /** Registers a callback that ends the gap early, and returns a function that removes it. */
  onHurry?: ((hurry: () => void) => () => void) | undefined
}

/**
 * Runs a query now and again after every commit, in any tab, that affects what it read. An older
 * result is never delivered after a newer one.
 */
export const liveQuery = <T>(
  query: () => T | Promise<T>,
  { lateLimitMs = LIVE_QUERY_RUN_WAIT_MS, gapMs = () => 0, onHurry }: LiveQueryOptions = {},
): LiveQuery<T> => ({
  subscribe(observer) {
    const subscription = new LiveSubscription(
      query,
      typeof observer === 'function' ? { next: observer } : observer,
      lateLimitMs,
      gapMs,
    )
    subscription.start()
    const stopHurry = onHurry?.(subscription.hurry)
    return {
      unsubscribe() {
        stopHurry?.()
        subscription.stop()
      },
    }
  },
})

/**
 * Makes the live query that calls this run again if one of these rows changes, as if it had read them. Call
 * it for rows that the query has kept from an earlier run.
 */
export function dependOnRows({ db, name }: Table<unknown, string>, keys: string[]): void {
  const reads = readsOfZone()
  if (!reads) return
  Dexie.extendObservabilitySet(reads, {
    [`idb://${db.name}/${name}/`]: new RangeSet().addKeys(keys),
  })
}

/** Key ranges by table and index, describing what a run read or a commit changed. */
type Ranges = ObservabilitySet

/** Returns the set in which the library records what the running live query reads. */
const readsOfZone = (): Ranges | undefined =>
  (Dexie.Promise as unknown as { PSD: { subscr?: Ranges } }).PSD.subscr

/**
 * Repeats a query. Each read gets a promise zone of the library, which records there what it reads. The
 * library could also tell when to run again, but for that it merges the changes of all commits into one set
 * for each query, which takes ever longer while history arrives.
 */
class LiveSubscription<T> {
  private closed = false
  private newest = 0
  private delivered = 0
  private lastReadAt = -Infinity
  private isHurried = false
  /** Ends the gaps in progress. */
  private readonly gapEnds = new Set<() => void>()
  /** Whether the newest run has yet to start reading, so that it will see all commits until then. */
  private isWaiting = false
  /** The run in progress and its start time (ms). */
  private current: { since: number; done: Promise<void> } | undefined
  /** The last successful run and the ranges it read. */
  private good: { run: number; reads: Ranges } | undefined
  /** For each run in progress, the commits that have happened since it started reading. */
  private readonly collected = new Set<Ranges[]>()
  /** Set between runs: what the last run read. */
  private idle: Ranges | undefined
  private readonly deliveries: (() => void)[] = []

  constructor(
    private readonly query: () => T | Promise<T>,
    private readonly observer: LiveObserver<T>,
    private readonly lateLimitMs: number,
    private readonly gapMs: () => number,
  ) {}

  start(): void {
    Dexie.on('storagemutated', this.collect)
    this.runAgain()
  }

  stop(): void {
    this.closed = true
    Dexie.on.storagemutated.unsubscribe(this.collect)
  }

  /** Skips the gap before the next read, or ends the one in progress. */
  readonly hurry = (): void => {
    this.isHurried = !this.gapEnds.size
    for (const end of this.gapEnds) end()
  }

  private readonly collect = (changes: Ranges): void => {
    for (const commits of this.collected) commits.push(changes)
    const reads = this.idle ?? this.good?.reads
    if (!this.isWaiting && reads && overlap(changes, reads)) this.runAgain()
  }

  private runAgain(): void {
    this.idle = undefined
    this.isWaiting = true
    void this.run(++this.newest)
  }

  private async run(run: number): Promise<void> {
    await this.runBefore()
    await this.gap()
    if (this.closed || run !== this.newest) return
    const current = { since: Date.now(), done: this.read(run) }
    this.current = current
    await current.done
    if (this.current === current) this.current = undefined
  }

  private async runBefore(): Promise<void> {
    if (!this.current) return
    const { since, done } = this.current
    const left = Math.max(0, since + this.lateLimitMs - Date.now())
    await waitWithin(done, left, 'the previous run').catch(() => {
      if (this.closed) return
      console.warn(
        `[liveQuery] прогон не кончился за ${this.lateLimitMs} мс, следующий его не ждёт`,
      )
    })
  }

  /** Waits out the rest of the gap. */
  private async gap(): Promise<void> {
    const left = this.isHurried ? 0 : this.lastReadAt + this.gapMs() - performance.now()
    this.isHurried = false
    if (left <= 0) return
    await new Promise<void>((resolve) => {
      const end = () => {
        clearTimeout(timer)
        this.gapEnds.delete(end)
        resolve()
      }
      const timer = setTimeout(end, left)
      this.gapEnds.add(end)
    })
  }

  /**
   * Starts the query in a zone of its own. The query must be the first thing that happens there: a wait
   * before it can lose the zone, and a query whose reads are unknown would never run again.
   */
  private read(run: number): Promise<void> {
    return new Promise((resolve) => {
      const zone = libraryQuery(async () => {
        const reads = readsOfZone()
        // The library starts to collect commits right after this call.
        queueMicrotask(() => zone.unsubscribe())
        this.isWaiting = false
        if (!reads) {
          console.error('[liveQuery] The library does not tell what a run reads')
          this.observer.error?.(new Error('[liveQuery] No read set'))
        } else if (!this.closed) await this.readTracked(run, reads)
        resolve()
      }).subscribe({})
    })
  }

  /** Runs the query, and again if a concurrent commit has changed what it read. */
  private async readTracked(run: number, reads: Ranges): Promise<void> {
    const commits: Ranges[] = []
    this.collected.add(commits)
    try {
      const result = await this.query()
      if (run >= (this.good?.run ?? 0)) this.good = { run, reads }
      this.deliver(run, () => this.observer.next?.(result))
    } catch (error) {
      this.failed(run, reads, error)
    }
    this.collected.delete(commits)
    this.lastReadAt = performance.now()
    if (this.closed || run !== this.newest) return
    if (commits.some((changes) => overlap(changes, reads))) this.runAgain()
    else this.idle = reads
  }

  private failed(run: number, reads: Ranges, error: unknown): void {
    if (this.good && this.good.reads !== reads) Dexie.extendObservabilitySet(reads, this.good.reads)
    const silent = SILENT_QUERY_ERRORS.includes((error as Error | undefined)?.name)
    this.deliver(run, () => this.observer[silent ? 'silent' : 'error']?.(error))
  }

  private deliver(run: number, call: () => void): void {
    this.deliveries.push(() => {
      if (this.closed || run < this.delivered) return
      this.delivered = run
      call()
    })
    queueMacrotask(() => this.deliveries.shift()!())
  }
}

const overlap = (changes: Ranges, reads: Ranges): boolean =>
  Boolean(changes.all || reads.all) ||
  Object.keys(changes).some((part) => reads[part] && rangesOverlap(reads[part], changes[part]!))

function queueMacrotask(task: () => void): void {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => {
    port1.close()
    task()
  }
  port2.postMessage(null)
}
