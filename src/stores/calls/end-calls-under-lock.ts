import type { NodeVault } from '@/client/node/current-node'
import type { NodeGate } from '@/client/node/session/gate'
import type { NodeCalls } from './node-calls'

interface EndCallsDeps {
  calls: Pick<NodeCalls, 'hideAll'>
  gate: Pick<NodeGate, 'onChange'>
  vault: Pick<NodeVault, 'command'>
}

/**
 * Hangs up and stops the ringing when the node has locked itself, or another page has locked it. Nothing on the
 * lock screen shows the user that the others still hear them, and a locked node does not tell when a caller
 * gives up.
 */
export function endCallsUnderLock({ calls, gate, vault }: EndCallsDeps): void {
  /** The chats whose calls are still to be left, because the link to the node broke at that moment. */
  const unleft = new Set<string>()

  gate.onChange(({ kind }) => {
    if (kind === 'connecting') return
    // An open node shows its calls again, and the user may have begun a new one in another tab.
    if (kind !== 'locked' && kind !== 'sealed') return unleft.clear()
    for (const chat of [...unleft, ...calls.hideAll()]) void leave(chat)
  })

  /** Goes through the vault, because the client contract refuses all commands while the node is locked. */
  async function leave(chat: string): Promise<void> {
    unleft.delete(chat)
    const answer = await vault.command('call.leave', { chat })
    if (answer.ok) return
    if (answer.code === 'not_connected') unleft.add(chat)
    else console.warn('[Calls] The locked node has not hung up:', answer.code)
  }
}
