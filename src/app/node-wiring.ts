// Wires the page to the local node that serves it. Loaded only if there is one.

import { localUser } from '@/account/current-user'
import { accountPorts } from '@/account/ports'
import { chatState } from '@/chat/chat-state'
import { nodeFacade, nodeVault } from '@/client/node/current-node'
import { createNodeIdentity } from '@/client/node/companions/node-identity'
import { nodeSpaceSource } from '@/client/node/node-space-source'
import { nodeGate } from '@/client/node/session/gate'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { RefusedError } from '@/locales/refusal-words'
import { loadStartPage } from '@/shell/account/load-start-page'
import { resetElsewhere } from '@/shell/account/reset-elsewhere'
import { db } from '@/storage/database'
import { settingOrDefault } from '@/storage/settings/registry'
import { callStorePorts } from '@/stores/calls'
import { endCallsUnderLock } from '@/stores/calls/end-calls-under-lock'
import { createNodeCalls } from '@/stores/calls/node-calls'
import { createNodeEngine } from '@/stores/chat/create-node-engine'
import { chatStorePorts } from '@/stores/chat/ports'
import { spaceStorePorts } from '@/stores/space'
import { wireNodeFiles } from './node-file-wiring'

/** Starts the page again, because it still shows the chats. A replacement does that by itself. */
function onErased(): void {
  if (resetElsewhere.value === 'none') loadStartPage()
}

const unsupported = async (): Promise<never> => {
  throw new RefusedError({ code: 'unsupported' })
}

/** Fills the ports that work differently behind a node. Call it before anything reads identities. */
export function wireNode(): void {
  const client = nodeFacade()
  const vault = nodeVault()
  if (!client || !vault) return
  accountPorts.fill({
    nodeIdentity: createNodeIdentity({ client, gate: nodeGate, db, onErased }),
    addGalleries: async (file) =>
      (await import('@/account/file/avatar-gallery')).attachAvatarGallery(file),
  })
  setKeySharingPolicy(() => settingOrDefault(localUser()?.settings, 'askBeforeKeySharing'))
  const calls = createNodeCalls(client)
  callStorePorts.fill({ calls })
  endCallsUnderLock({ calls, gate: nodeGate, vault })
  const engine = {
    pageEngine: createNodeEngine({ contract: client, state: chatState(), calls }),
    keeperEngine: { requestBuddyFromLobby: unsupported, inviteBuddyToChat: unsupported },
  }
  chatStorePorts.fill({ contract: client, loadEngine: async () => engine, storedChat: null })
  spaceStorePorts.fill({ loadSource: async (budget) => nodeSpaceSource(client, budget) })
  wireNodeFiles(client)
}
