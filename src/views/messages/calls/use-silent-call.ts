import { createGlobalState, refDebounced } from '@vueuse/core'
import { computed, type Ref, shallowRef, watch } from 'vue'
import { EMPTY_CALL_MS, PARTICIPANT_EXPIRY_MS } from '@/calls/service/call-timing'
import { type CallRecord, RING_EXPIRY_MS } from '@/protocol/events/calls'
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
  const isSilent = computed(() => {
    const call = getCall()
    if (call.durationSec !== undefined || !hasListened.value) return false
    // The card of a new call can be there before the call is heard. And one that the user has declined
    // falls silent without a notice.
    if (now.value.getTime() - call.startedAt < RING_EXPIRY_MS) return false
    const { phase, cid, actions } = calls().viewFor(getChatId())
    // Without a call service, nobody could be heard.
    if (phase === 'idle') return actions.canCall && cid !== call.cid
    // A local node does not tell which call it is.
    return phase === 'reconnecting' || (cid ?? call.cid) !== call.cid
  })
  const wasSilent = refDebounced(isSilent, EMPTY_CALL_MS)
  return computed(() => isSilent.value && wasSilent.value)
}
