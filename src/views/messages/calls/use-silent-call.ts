import { createGlobalState, refDebounced } from '@vueuse/core'
import { computed, type Ref, shallowRef, watch } from 'vue'
import { EMPTY_CALL_MS } from '@/calls/service/call-timing'
import {
  type CallRecord,
  callWasConnected,
  didOfSpot,
  RING_EXPIRY_MS,
} from '@/protocol/events/calls'
import { calls } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'

/**
 * Whether this device has been online for long enough to have received a heartbeat of each running
 * call. Without a connection, a call may be over that was running when it was lost.
 */
const useHasListened = createGlobalState(() => {
  const store = useChatStore()
  const hasListened = shallowRef(false)
  watch(
    () => store.isConnected,
    (isConnected, _, onCleanup) => {
      if (!isConnected) return
      const timer = setTimeout(() => (hasListened.value = true), EMPTY_CALL_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return hasListened
})

/** The longest time that the last device in a call needs to log the end. */
const END_DELAY_MS = 2000

/** Whether so many people have said that they left the call that at most one can still be in it. */
function isDesertedCall({ spots = [], leftSpots = [] }: CallRecord): boolean {
  const present = spots.filter((spot) => !leftSpots.includes(spot))
  return leftSpots.length > 0 && new Set(present.map(didOfSpot)).size < 2
}

/**
 * Returns whether a call without a logged end seems to be over, because this device receives no
 * heartbeats of it: all members may have closed the app. The result is delayed, because after
 * somebody hangs up, it takes a moment until a heartbeat or the end of the call arrives.
 */
export function useSilentCall(
  getChatId: () => string,
  getCall: () => CallRecord,
  now: Readonly<Ref<Date>>,
): Readonly<Ref<boolean>> {
  const hasListened = useHasListened()
  const isUnheard = () => {
    const call = getCall()
    const { phase, cid, actions } = calls().viewFor(getChatId())
    // Without a call service, this device receives no heartbeats at all, which says nothing.
    if (phase === 'idle') return actions.canCall && cid !== call.cid
    // A local node does not say which call it is. Then assume that it is this one.
    return phase === 'reconnecting' || (cid ?? call.cid) !== call.cid
  }
  const isSilent = computed(() => {
    const call = getCall()
    if (call.durationSec !== undefined) return false
    // The card of a new call can appear before its first heartbeat. And when the others leave a
    // call that the user has declined, no notification says so.
    const isNew = now.value.getTime() - call.startedAt < RING_EXPIRY_MS && !callWasConnected(call)
    return !isNew && isUnheard()
  })
  // If at most one person can still be in the call, there is no need to wait until this device has
  // been online for long enough.
  const isDeserted = computed(() => {
    const call = getCall()
    return call.durationSec === undefined && isDesertedCall(call) && isUnheard()
  })
  const wasSilent = refDebounced(isSilent, EMPTY_CALL_MS)
  const wasDeserted = refDebounced(isDeserted, END_DELAY_MS)
  return computed(
    () =>
      (hasListened.value && isSilent.value && wasSilent.value) ||
      (isDeserted.value && wasDeserted.value),
  )
}
