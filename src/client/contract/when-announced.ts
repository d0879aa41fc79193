import type { ContractClient } from './types'

/** Resolves once it is known what the client supports. A local node says so when it is unlocked. */
export const whenAnnounced = (client: Pick<ContractClient, 'onAnnounced'>): Promise<void> =>
  new Promise((resolve) => void client.onAnnounced(resolve))
