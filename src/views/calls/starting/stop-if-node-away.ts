import { currentNodeGate } from '@/client/node/current-node'
import { translate } from '@/locales'
import { showOutcome } from '@/shell/dialogs/toast'

/**
 * Tells the user and returns true while the local node is away. The call would begin by itself once the node is
 * back, when the user may have left.
 */
export function stopIfNodeAway(): boolean {
  if (currentNodeGate()?.state().kind !== 'connecting') return false
  showOutcome('warning', translate('node_gate.refusal.not_connected'))
  return true
}
