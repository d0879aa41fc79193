import { computed } from 'vue'
import { nodeFacade } from '@/client/node/current-node'
import { lazyComponent } from '@/shell/lazy-component'
import { callOverview } from '@/stores/calls'

const load = () => import('./call-screens')

export const CallOverlay = lazyComponent(async () => (await load()).CallOverlay)
export const CallPanelHost = lazyComponent(async () => (await load()).CallPanelHost)
export const CallStage = lazyComponent(async () => (await load()).CallStage)

/** Whether there has been a call since the page loaded. A node's calls are found by the screens. */
export const hasHadCalls = computed<boolean>((before) => {
  if (before || nodeFacade()) return true
  const { active, incoming, reconnecting } = callOverview()
  return Boolean(active ?? incoming[0] ?? reconnecting)
})
