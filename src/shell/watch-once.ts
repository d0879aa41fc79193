import { watch } from 'vue'

/** Calls back with the first value that is there, at once when there is one. Gives the end of the wait. */
export function watchOnce<Value>(
  read: () => Value | null | undefined,
  callback: (value: Value) => void,
): () => void {
  const stop = watch(
    read,
    (value) => {
      if (value === null || value === undefined) return
      // Within its first run the watch cannot be stopped yet.
      queueMicrotask(() => stop())
      callback(value)
    },
    { immediate: true },
  )
  return stop
}
