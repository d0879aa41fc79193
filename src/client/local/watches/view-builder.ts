import { logError } from '@/base/errors'
import type { StopWatch, ViewName } from '../../contract/types'
import type { ChangeSource } from '../deps'
import { deliverOnChange } from './view-watcher'

/** Schedules the asynchronous recomputation of a view's value. */
export interface ViewBuilder {
  /** Requests a rebuild. Call it on every change. */
  start: () => void
  /** Stops for good; no value is delivered afterwards. */
  stop: () => void
}

type Build<Value> = () => Value | Promise<Value>

export const logViewFailure = (view: ViewName, error: unknown): void =>
  logError(`[LocalClient] Вид ${view} не пересчитался:`)(error)

/** Runs builds concurrently, and drops a result if a newer build has already delivered. */
export function createParallelViewBuilder<Value>(
  view: ViewName,
  build: Build<Value>,
  deliver: (value: Value) => void,
): ViewBuilder {
  let started = 0
  let delivered = 0
  const run = async (): Promise<void> => {
    const number = ++started
    try {
      const value = await build()
      if (number < delivered) return
      delivered = number
      deliver(value)
    } catch (error) {
      if (delivered !== Infinity) logViewFailure(view, error)
    }
  }
  return {
    start: () => void run(),
    stop: () => {
      delivered = Infinity
    },
  }
}

/** The longest time for which newer changes may keep a result from being delivered. */
const LONGEST_SILENCE_MS = 1000

/**
 * Runs one build at a time. If something changes during a build, it builds again and skips the
 * stale result: the change may already be on screen, and the stale value would briefly undo it.
 */
export function createSerialViewBuilder<Value>(
  view: ViewName,
  build: Build<Value>,
  deliver: (value: Value) => void,
): ViewBuilder {
  let state: 'idle' | 'running' | 'again' | 'stopped' = 'idle'
  // A getter stops TypeScript from narrowing `state`, which changes while a build is awaited.
  const stateNow = () => state

  const run = async (): Promise<void> => {
    let silentSince = Date.now()
    do {
      state = 'running'
      try {
        const value = await build()
        if (stateNow() === 'again' && Date.now() - silentSince < LONGEST_SILENCE_MS) continue
        silentSince = Date.now()
        if (stateNow() !== 'stopped') deliver(value)
      } catch (error) {
        if (stateNow() !== 'stopped') logViewFailure(view, error)
      }
    } while (stateNow() === 'again')
    if (stateNow() === 'running') state = 'idle'
  }
  return {
    start: () => {
      if (state === 'idle') void run()
      else if (state === 'running') state = 'again'
    },
    stop: () => {
      state = 'stopped'
    },
  }
}

/**
 * Builds immediately, then batches all changes within `gapMs` into one build. The gap starts only
 * after the previous build has finished. A build returns undefined if nothing changed.
 */
export function createBatchedViewBuilder<Value>(
  view: ViewName,
  gapMs: number,
  build: Build<Value | undefined>,
  deliver: (value: Value) => void,
): ViewBuilder {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isBuilding = false
  let isDue = false
  let isLive = true

  const run = async (): Promise<void> => {
    timer = undefined
    isDue = false
    isBuilding = true
    try {
      const value = await build()
      if (isLive && value !== undefined) deliver(value)
    } catch (error) {
      if (isLive) logViewFailure(view, error)
    }
    isBuilding = false
    if (isDue) start()
  }
  const start = () => {
    isDue = true
    if (isLive && !isBuilding) timer ??= setTimeout(() => void run(), gapMs)
  }
  void run()
  return {
    start,
    stop: () => {
      isLive = false
      clearTimeout(timer)
    },
  }
}

/** Builds immediately, and again whenever the source changes. */
export function rebuildOnChange(builds: ViewBuilder, source: ChangeSource): StopWatch {
  const stop = deliverOnChange(source, builds.start)
  return () => {
    stop()
    builds.stop()
  }
}
