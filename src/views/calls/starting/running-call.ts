import type { CallView } from '@/calls/service/types'
import { calls } from '@/stores/calls'

/** Returns the call that the user is in, here or in another tab of this browser. */
export function runningCall(): CallView | undefined {
  const { active, inOtherTab } = calls().overview()
  return active ?? inOtherTab
}
