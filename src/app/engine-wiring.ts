// Wires the messaging engine. The engine is most of the app's code, so this module is only ever
// loaded with `import()`. Importing it fills the ports that need the engine.

import { getLockhold } from '@/account/lockhold/lockhold-service'
import { omitNullish } from '@/base/values'
import { getSignatureVerifier, mayDeleteAny } from '@/chat/membership/membership-sources'
import { chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { chooseSpaceSource } from '@/client/choose-space-source'
import type { ContractClient } from '@/client/contract/types'
import { accountCommands, blockedSource } from '@/client/local/backends/account'
import { accountExport } from '@/client/local/backends/account-export'
import { chatCommands } from '@/client/local/backends/chats'
import { collectionCommands } from '@/client/local/backends/collections'
import { fileCommands } from '@/client/local/backends/files'
import { membershipCommands } from '@/client/local/backends/membership'
import { messageCommands } from '@/client/local/backends/messages'
import { poolBackends } from '@/client/local/backends/pools'
import { engineSources, pageIdentitySource } from '@/client/local/backends/sources'
import { LocalClient } from '@/client/local/local-client'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { chooseChunkStore } from '@/files/chunks/choose-chunk-store'
import { probeCanInstall, probeCanOpen, probeCanReveal } from '@/files/vault/sinks'
import { nodeFacade } from '@/client/node/current-node'
import { filePorts } from '@/files/ports'
import { keyPorts } from '@/keys/ports'
import { knockInbox } from '@/knocks/inbox/knock-inbox'
import { createKnocksPort } from '@/knocks/knocks-port'
import {
  setCanInstallPackages,
  setCanOpenFilesOutward,
  setCanRevealFiles,
} from '@/platform/file-capabilities'
import { relayPorts } from '@/relay/ports'
import { messageSearchSource } from '@/search/contract'
import { messageSearchEngine } from '@/search/engine'
import { db } from '@/storage/database'
import { currentPageJournal } from '@/storage/journal/journal'
import { storagePorts } from '@/storage/ports'
import { settingOrDefault } from '@/storage/settings/defaults'
import { createChatEngine } from '@/stores/chat/create-chat-engine'
import { pageAccount } from './account-wiring'
import { wireIdentities } from './identity-wiring'
import { buddySource } from './keeper-wiring'

export { keeperEngine } from './keeper-wiring'

chatPorts.fill({ knocks: createKnocksPort(sharedChatService, knockInbox) })

keyPorts.fill({
  keysAt: (chatId, did, ts) => getSignatureVerifier(db).resolver.keysAt(chatId, did, ts),
  lockhold: getLockhold,
})

storagePorts.fill({
  mayDeleteAny: (chat, did, at) => mayDeleteAny(db, chat, did, at),
  fileChunks: chooseChunkStore,
  effects: {
    ...storagePorts.get().effects,
    mediaPreloader() {
      sharedChatService.mediaPreloader?.onSettingsChanged()
      return true
    },
  },
})

filePorts.fill({
  hasNode: () => nodeFacade() !== null,
  fileService: () => sharedChatService.fileService,
})

sharedChatService.fileServiceReady.onReady((files) =>
  files.onBlobsDeleted((fileId) => getMediaBlobCache().invalidate(fileId)),
)

relayPorts.fill({
  presence: sharedChatService.state.presence,
  presenceMode: () => settingOrDefault(chatPorts.get().identity.settings(), 'presenceMode'),
})

wireIdentities()

setCanOpenFilesOutward(probeCanOpen())
setCanRevealFiles(probeCanReveal())
setCanInstallPackages(probeCanInstall())

export const createSpaceSource = (budget: () => number | null) =>
  chooseSpaceSource(sharedChatService, budget)

export const { whenFileService, whenMediaPreloader } = sharedChatService

export const seats = sharedChatService.seatAnnouncer()

export const pageEngine = createChatEngine(sharedChatService)

/** Creates the client that serves the screens from the engine running in this page. */
export const createPageClient = (): ContractClient =>
  new LocalClient({
    ...engineSources(sharedChatService, pageIdentitySource),
    ...omitNullish({ journal: currentPageJournal() }),
    search: messageSearchSource(messageSearchEngine),
    blocked: blockedSource(sharedChatService, pageAccount),
    buddy: buddySource,
    account: {
      async import(file, password) {
        const { importAccountLocally } = await import('@/client/local/backends/account-import')
        const engine = { chats: sharedChatService, account: pageAccount }
        return importAccountLocally(engine, file, password)
      },
    },
    commands: {
      ...accountCommands(sharedChatService, pageAccount),
      ...accountExport(sharedChatService),
      ...poolBackends({ db, router: sharedChatService.wsAdapter.getPoolRouter() }),
      ...chatCommands(sharedChatService),
      ...membershipCommands(sharedChatService),
      ...messageCommands(sharedChatService),
      ...fileCommands(sharedChatService),
      ...collectionCommands(sharedChatService),
    },
  })
