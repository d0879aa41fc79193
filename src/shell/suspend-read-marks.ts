import { onScopeDispose, watch } from 'vue'
import { chatState } from '@/chat/chat-state'

/**
 * Stops messages from being marked as seen or read while `isCovering` returns true. Lasts until the
 * current effect scope is disposed. `name` is used for logging.
 */
export function suspendReadMarksWhile(name: string, isCovering: () => boolean): void {
  const { chatViewLanes } = chatState()
  const claim = chatViewLanes.claimOverlay(name)
  watch(isCovering, (on) => chatViewLanes.setOverlay(claim, on), { immediate: true, flush: 'sync' })
  onScopeDispose(() => chatViewLanes.setOverlay(claim, false))
}
