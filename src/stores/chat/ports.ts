import { definePorts, REQUIRED } from '@/base/ports'
import type { ContractClient } from '@/client/contract/types'
import type { KeeperEngine } from '@/knocks/keepers/keeper-engine'
import type { ChatRow } from '@/storage/schema'
import type { ChatEngine } from './types'

/** The calls that the chat store makes to higher layers. */
export interface ChatStorePorts {
  /** The messaging client used by all screens. It runs in this page or in a local node. */
  contract: ContractClient
  /** Downloads the page's messaging engine on the first call, and resolves once it is wired. */
  loadEngine(): Promise<{ pageEngine: ChatEngine; keeperEngine: KeeperEngine }>
  /** Reads a chat from this page's database. Null behind a local node, where only the list knows it. */
  storedChat: ((chatId: string) => Promise<ChatRow | undefined>) | null
  /** Records how far the opening of a chat has got. */
  noteOpeningStep: ((chatId: string, step: 'store' | 'done') => void) | null
  /** Subscribes to navigations into the chat that is already open, whose timeline may be stale. */
  onChatRecheck: ((listener: (chatId: string) => void) => () => void) | null
}

export const chatStorePorts = definePorts<ChatStorePorts>('chat store', {
  contract: REQUIRED,
  loadEngine: REQUIRED,
  storedChat: null,
  noteOpeningStep: null,
  onChatRecheck: null,
})
