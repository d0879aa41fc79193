import { createGlobalState, refDebounced } from '@vueuse/core'
import { computed, type Ref, shallowRef, watch } from 'vue'
import { EMPTY_CALL_MS, PARTICIPANT_EXPIRY_MS } from '@/calls/service/call-timing'
import { type CallRecord, didOfSpot, RING_EXPIRY_MS } from '@/protocol/events/calls'
import { calls } from '@/stores/calls'
import { useChatStore } from '@/stores/chat'

/** Whether we have been online for long enough to have heard of all calls that are running. */
const useHasListened = createGlobalState(() => {
  const store = useChatStore()
  const hasListened = shallowRef(false)
  watch(
    () => store.isConnected,
    (isConnected, _, onCleanup) => {
      hasListened.value = false
      if (!isConnected) return
      const timer = setTimeout(() => (hasListened.value = true), PARTICIPANT_EXPIRY_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return hasListened
})

/** How long the last device in a call takes at most to log the end. */
const END_DELAY_MS = 2000

/** Whether so many people have said that they left the call that at most one can still be in it. */
function isDesertedCall({ spots = [], leftSpots = [] }: CallRecord): boolean {
  const present = spots.filter((spot) => !leftSpots.includes(spot))
  return leftSpots.length > 0 && new Set(present.map(didOfSpot)).size < 2
}

/**
 * Tells whether nobody is heard in a call whose end is not known: all who were in it may have closed the
 * app. The delay covers the moments between hanging up and the news that others go on, or that it is over.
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
    // Without a call service, nobody could be heard.
    if (phase === 'idle') return actions.canCall && cid !== call.cid
    // A local node does not tell which call it is.
    return phase === 'reconnecting' || (cid ?? call.cid) !== call.cid
  }
  const isSilent = computed(() => {
    const call = getCall()
    if (call.durationSec !== undefined || !hasListened.value) return false
    // The card of a new call can be there before the call is heard. And one that the user has declined
    // falls silent without a notice.
    return now.value.getTime() - call.startedAt >= RING_EXPIRY_MS && isUnheard()
  })
  // Whoever was cut off need not listen for those who hung up meanwhile, nor whoever hung up without a line.
  const isDeserted = computed(() => {
    const call = getCall()
    return call.durationSec === undefined && isDesertedCall(call) && isUnheard()
  })
  const wasSilent = refDebounced(isSilent, EMPTY_CALL_MS)
  const wasDeserted = refDebounced(isDeserted, END_DELAY_MS)
  return computed(
    () => (isSilent.value && wasSilent.value) || (isDeserted.value && wasDeserted.value),
  )
}
