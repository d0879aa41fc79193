import type { ContractClient } from '../../client/contract/types'

/** The page's way to messaging. */
export function chatContract(): ContractClient {
  throw new Error('[Chat] The client is not there yet')
}
