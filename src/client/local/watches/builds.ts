import type { StopWatch, ViewName } from '../../contract/types'
import type { Changing } from '../deps'
import { follow } from './start'

/** Makes the values of a view that take a while. */
export interface Builds {
  /** To be called at each change. */
  start: () => void
  /** No value comes afterwards. */
  stop: () => void
}

type Build<Value> = () => Value | Promise<Value>

export const logFailure = (view: ViewName, error: unknown): void =>
  console.error(`[LocalClient] Вид ${view} не пересчитался:`, error)

/** Builds run side by side. One that a newer one has overtaken is dropped. */
export function parallelBuilds<Value>(
  view: ViewName,
  build: Build<Value>,
  deliver: (value: Value) => void,
): Builds {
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
      if (delivered !== Infinity) logFailure(view, error)
    }
  }
  return {
    start: () => void run(),
    stop: () => {
      delivered = Infinity
    },
  }
}

/** So long, newer changes may hold back a value. */
const LONGEST_SILENCE_MS = 1000

/**
 * One build at a time. Changes meanwhile are followed by one more, and its value is the one that
 * counts: what changed may be on screen already, and would be taken back for a moment.
 */
export function serialBuilds<Value>(
  view: ViewName,
  build: Build<Value>,
  deliver: (value: Value) => void,
): Builds {
  let state: 'idle' | 'running' | 'again' | 'stopped' = 'idle'
  // Read through a function: it changes while a build is awaited.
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
        if (stateNow() !== 'stopped') logFailure(view, error)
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
 * Builds now, and after changes: one build for all that come within the gap. The next one waits for
 * as long after the delivery. A build without a value has nothing new.
 */
export function gatheredBuilds<Value>(
  view: ViewName,
  gapMs: number,
  build: Build<Value | undefined>,
  deliver: (value: Value) => void,
): Builds {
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
      if (isLive) logFailure(view, error)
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

/** Builds now, and again after each change. */
export function followWith(builds: Builds, source: Changing): StopWatch {
  const stop = follow(source, builds.start)
  return () => {
    stop()
    builds.stop()
  }
}
