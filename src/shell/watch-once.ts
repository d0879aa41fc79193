import { watch } from 'vue'

/**
 * Calls back with the first non-nullish value, immediately if there already is one. Returns a stop
 * function.
 */
export function watchOnce<Value>(
  read: () => Value | null | undefined,
  callback: (value: Value) => void,
): () => void {
  const stop = watch(
    read,
    (value) => {
      if (value === null || value === undefined) return
      // Deferred, because `stop` is not assigned yet during the immediate first run.
      queueMicrotask(() => stop())
      callback(value)
    },
    { immediate: true },
  )
  return stop
}
