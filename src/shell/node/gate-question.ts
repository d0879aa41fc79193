import { useLocalStorage } from '@vueuse/core'
import { passwordTooShort } from '@/client/node/lock-password'
import type { NodeGateAnswer, NodeGateState } from '@/client/node/session/gate'

/** What the user can do about a closed gate. */
export interface GateQuestion {
  hint: string
  hasPin: boolean
  hasPassword: boolean
  /** Whether the user may connect again, or erase the node. */
  canStartOver: boolean
}

const PROMPTS: readonly NodeGateState['kind'][] = [
  'sealed',
  'locked',
  'unknown-client',
  'node-changed',
  'needs-password',
]

/** An empty node gets no prompt: its password is chosen together with the first identity. */
export const isPrompting = ({ kind }: NodeGateState): boolean => PROMPTS.includes(kind)

/**
 * Whether the user has locked the node, in this tab or another. Otherwise it has locked itself after
 * inactivity.
 */
export const isLockedByUser = useLocalStorage('kiv.node.lockedByUser', false, {
  writeDefaults: false,
})

export function gateQuestion(state: NodeGateState): GateQuestion {
  const { kind } = state
  const hasPassword = kind !== 'sealed' || state.methods.includes('password')
  const hasPin = (kind === 'locked' || kind === 'unknown-client') && state.pin && !state.pinClosed
  // The hints of a locked node ask for the PIN.
  const lockedHint = isLockedByUser.value ? 'locked_now' : 'locked'
  const hinted = kind === 'locked' ? (hasPin ? lockedHint : 'sealed') : kind
  return {
    hint: hasPassword ? `node_gate.hint.${hinted}` : 'node_gate.hint.sealed_no_methods',
    hasPin,
    hasPassword,
    canStartOver: kind === 'sealed' || kind === 'locked',
  }
}

/** Returns the answer to supply, or undefined while what was typed cannot be right. */
export function gateAnswer(
  { kind }: NodeGateState,
  typed: { pin: string } | { password: string },
): NodeGateAnswer | undefined {
  if ('pin' in typed) return /^[0-9]{4}$/.test(typed.pin) ? { kind: 'pin', ...typed } : undefined
  const { password } = typed
  if (kind === 'needs-password')
    return passwordTooShort(password) ? undefined : { kind: 'set-password', password }
  return password ? { kind: 'password', password } : undefined
}
