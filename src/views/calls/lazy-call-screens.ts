import { computed } from 'vue'
import { lazyComponent } from '@/shell/lazy-component'
import { calls } from '@/stores/calls'

const load = () => import('./call-screens')

export const CallOverlay = lazyComponent(async () => (await load()).CallOverlay)
export const CallPanelHost = lazyComponent(async () => (await load()).CallPanelHost)
export const CallStage = lazyComponent(async () => (await load()).CallStage)

/**
 * Whether the call screens are needed: since the first call, or from the start if only they can tell why
 * a call has failed.
 */
export const needsCallScreens = computed<boolean>((before) => {
  if (before || calls().canFailLater) return true
  const { active, incoming, reconnecting } = calls().overview()
  return Boolean(active ?? incoming[0] ?? reconnecting)
})
