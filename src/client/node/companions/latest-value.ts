import type { StopWatch } from '../../contract/types'

/**
 * Reads the latest value of a watch, which starts with the first read. Reads that come before the
 * first value wait for it.
 */
export function latestValue<Value>(watch: (onValue: (value: Value) => void) => StopWatch) {
  let latest: Promise<Value> | undefined
  return (): Promise<Value> =>
    (latest ??= new Promise((resolve) => {
      watch((value) => {
        latest = Promise.resolve(value)
        resolve(value)
      })
    }))
}
