import { computed } from 'vue'
import { lazyComponent } from '@/shell/lazy-component'
import { calls } from '@/stores/calls'

const load = () => import('./call-screens')

export const CallOverlay = lazyComponent(async () => (await load()).CallOverlay)
export const CallPanelHost = lazyComponent(async () => (await load()).CallPanelHost)
export const CallStage = lazyComponent(async () => (await load()).CallStage)

/** Whether there has been a call since the page loaded. */
export const hasHadCalls = computed<boolean>((before) => {
  if (before) return true
  const { active, incoming, reconnecting } = calls().overview()
  return Boolean(active ?? incoming[0] ?? reconnecting)
})
