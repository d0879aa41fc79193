import { useNow } from '@vueuse/core'
import { computed, type ComputedRef } from 'vue'

/** Formats the time since `startedAt` as minutes and seconds, such as "75:04". */
export function callDuration(startedAt: number | undefined, now: number): string {
  if (!startedAt) return ''
  const seconds = Math.max(0, Math.round((now - startedAt) / 1000))
  const pad = (value: number) => String(value).padStart(2, '0')
  return `${pad(Math.floor(seconds / 60))}:${pad(seconds % 60)}`
}

/** Returns the duration of a call, refreshed once a second. */
export function useCallDuration(startedAt: () => number | undefined): ComputedRef<string> {
  const now = useNow({ interval: 1000 })
  return computed(() => callDuration(startedAt(), now.value.getTime()))
}
