import { onScopeDispose, watch } from 'vue'
import { chatState } from '@/chat/state'

/**
 * While `isCovering` holds, what the timelines underneath show counts neither as seen nor as read.
 * Ends with the scope that asked. `name` is for the log.
 */
export function coverTimelines(name: string, isCovering: () => boolean): void {
  const { chatViewLanes } = chatState()
  const claim = chatViewLanes.claimOverlay(name)
  watch(isCovering, (on) => chatViewLanes.setOverlay(claim, on), { immediate: true, flush: 'sync' })
  onScopeDispose(() => chatViewLanes.setOverlay(claim, false))
}
