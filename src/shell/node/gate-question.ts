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

export function gateQuestion(state: NodeGateState): GateQuestion {
  const { kind } = state
  const hasPassword = kind !== 'sealed' || state.methods.includes('password')
  const hasPin = (kind === 'locked' || kind === 'unknown-client') && state.pin && !state.pinClosed
  // The hint of a locked node asks for the PIN.
  const hinted = kind === 'locked' && !hasPin ? 'sealed' : kind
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
