import type { ContractClient } from '@/client/contract/types'
import { lateClient } from '@/client/late'
import { localAbilities } from '@/client/local/abilities'
import { nodeFacade } from '@/client/node/current'

/** Messaging is most of the app's code: no screen waits for it. */
const pageClient = lateClient(
  async () => (await import('./engine')).createPageClient(),
  localAbilities,
)

/** How all screens reach messaging. */
export const chatContract = (): ContractClient => nodeFacade() ?? pageClient
