import type { NodeClient, StopWatch } from '../contract/types'
import type { NodeGate } from './session/gate'

/** Direct access to the node's vault for the settings screens, outside the client contract. */
export interface NodeVault {
  command(name: string, params: object): Promise<NodeVaultResult>
  observe(view: 'vault' | 'access', onState: (state: unknown) => void): StopWatch
}

export type NodeVaultResult =
  | { ok: true; result: unknown }
  | { ok: false; code: string; retryAfterMs?: number }

let client: NodeClient | null = null
let vault: NodeVault | null = null
let gate: NodeGate | null = null

/** Returns the client of the local node that serves this page, or null. */
export const nodeFacade = (): NodeClient | null => client
export const nodeVault = (): NodeVault | null => vault
/** How far the page has got with its local node. Null without one. */
export const currentNodeGate = (): NodeGate | null => gate

/** Stores the node found at start-up. Pass null to clear it. */
export function setCurrentNode(
  foundClient: NodeClient | null,
  foundVault: NodeVault | null,
  foundGate: NodeGate | null = null,
): void {
  client = foundClient
  vault = foundVault
  gate = foundGate
}
