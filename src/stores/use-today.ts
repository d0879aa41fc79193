import { useEventListener } from '@vueuse/core'
import { onScopeDispose, type ShallowRef, shallowRef } from 'vue'
import { clockOffsets, relayTimeNow } from '@/storage/messages/relay-clock'

/** The device may sleep past midnight, or its clock or time zone may be changed. */
const LONGEST_WAIT_MS = 60_000

/**
 * Returns the present date by the relays' clocks, as the times of messages are. It stays the same object
 * until midnight, so that nothing renders again earlier.
 */
export function useToday(): Readonly<ShallowRef<Date>> {
  const today = shallowRef(relayTime())
  let day = today.value.toDateString()
  let timer: ReturnType<typeof setTimeout>
  function follow(): void {
    const now = relayTime()
    if (now.toDateString() !== day) today.value = now
    day = now.toDateString()
    const midnight = new Date(now).setHours(24, 0, 0, 0)
    clearTimeout(timer)
    timer = setTimeout(follow, Math.min(midnight - now.getTime(), LONGEST_WAIT_MS))
  }
  follow()
  const stop = clockOffsets.onCorrected(follow)
  // The timer stands still while the device sleeps.
  useEventListener(() => globalThis.document, 'visibilitychange', follow)
  onScopeDispose(() => {
    stop()
    clearTimeout(timer)
  })
  return today
}

const relayTime = (): Date => new Date(relayTimeNow())
