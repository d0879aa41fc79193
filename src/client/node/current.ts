import type { NodeClient, StopWatch } from '../contract/types'

/** The settings' own way to the node's vault, beside the contract. */
export interface NodeVault {
  command(name: string, params: object): Promise<NodeVaultAnswer>
  observe(view: 'vault' | 'access', onState: (state: unknown) => void): StopWatch
}

export type NodeVaultAnswer =
  | { ok: true; result: unknown }
  | { ok: false; code: string; retryAfterMs?: number }

let client: NodeClient | null = null
let vault: NodeVault | null = null

/** The local node that serves this page, or null. */
export const nodeFacade = (): NodeClient | null => client
export const nodeVault = (): NodeVault | null => vault

/** Takes the node that the start-up found, or null to forget it. */
export function holdNode(foundClient: NodeClient | null, foundVault: NodeVault | null): void {
  client = foundClient
  vault = foundVault
}
