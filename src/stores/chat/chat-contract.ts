import type { ContractClient } from '@/client/contract/types'
import { lazyClient } from '@/client/lazy-client'
import { localCapabilities } from '@/client/local/capabilities'
import { nodeFacade } from '@/client/node/current-node'
import { chatStorePorts } from './ports'

/** Loaded lazily: messaging is most of the app's code, and no screen should wait for it. */
const pageClient = lazyClient(
  async () => (await chatStorePorts.get().loadEngine()).createPageClient(),
  localCapabilities,
)

/**
 * Returns the messaging client used by all screens: the local node's if there is one, else the
 * page's.
 */
export const chatContract = (): ContractClient => nodeFacade() ?? pageClient
