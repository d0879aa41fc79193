// Wires the page to the local node that serves it. Loaded only if there is one.

import { accountPorts } from '@/account/ports'
import { chatState } from '@/chat/chat-state'
import { nodeFacade } from '@/client/node/current-node'
import { createNodeIdentity } from '@/client/node/companions/node-identity'
import { nodeGate } from '@/client/node/session/gate'
import { RefusedError } from '@/locales/refusal-words'
import { db } from '@/storage/database'
import { createNodeEngine } from '@/stores/chat/create-node-engine'
import { chatStorePorts } from '@/stores/chat/ports'

const unsupported = async (): Promise<never> => {
  throw new RefusedError({ code: 'unsupported' })
}

/** Fills the ports that work differently behind a node. Call it before anything reads identities. */
export function wireNode(): void {
  const client = nodeFacade()
  if (!client) return
  accountPorts.fill({ nodeIdentity: createNodeIdentity({ client, gate: nodeGate, db }) })
  const engine = {
    pageEngine: createNodeEngine({ contract: client, state: chatState() }),
    keeperEngine: { requestBuddyFromLobby: unsupported, inviteBuddyToChat: unsupported },
    createPageClient: () => client,
  }
  chatStorePorts.fill({ loadEngine: async () => engine })
}
