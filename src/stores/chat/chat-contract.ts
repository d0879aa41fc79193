import type { ContractClient } from '@/client/contract/types'
import { chatStorePorts } from './ports'

/** Returns the messaging client used by all screens. */
export const chatContract = (): ContractClient => chatStorePorts.get().contract
