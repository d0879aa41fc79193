// Wires the messaging engine. The engine is most of the app's code, so this module is only ever
// loaded with `import()`. Importing it fills the ports that need the engine.

import { getLockhold } from '@/account/lockhold/lockhold-service'
import { omitNullish } from '@/base/values'
import { mayDeleteAny } from '@/chat/membership/may-delete-any'
import { type CallsPort, chatPorts } from '@/chat/ports'
import { sharedChatService } from '@/chat/shared-chat-service'
import { presenceMode } from '@/chat/signals/presence-mode'
import { logError } from '@/base/errors'
import { createCallsPort } from '@/calls/service/calls-port'
import { callService } from '@/calls/service/page-service'
import type { ContractClient } from '@/client/contract/types'
import { lazyClient } from '@/client/lazy-client'
import { blockedSource } from '@/client/local/backends/account'
import { callsSource } from '@/client/local/backends/calls'
import { engineSources, pageIdentitySource } from '@/client/local/backends/sources'
import { localCapabilities } from '@/client/local/capabilities'
import { LocalViews } from '@/client/local/local-views'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { chooseChunkStore } from '@/files/chunks/choose-chunk-store'
import { publishFileCapabilities } from '@/files/vault/sinks'
import { nodeFacade } from '@/client/node/current-node'
import { filePorts } from '@/files/ports'
import { keyPorts } from '@/keys/ports'
import { knockInbox } from '@/knocks/inbox/knock-inbox'
import { createKnocksPort } from '@/knocks/knocks-port'
import { relayPorts } from '@/relay/ports'
import { loadMessaging } from '@/shell/missing-code'
import { initStickerPackService } from '@/stickers/current-service'
import { db } from '@/storage/database'
import { currentPageJournal } from '@/storage/journal/journal'
import { storagePorts } from '@/storage/ports'
import { createChatEngine } from '@/stores/chat/create-chat-engine'
import { pageAccount } from './account-wiring'
import { wireIdentities } from './identity-wiring'

export { keeperEngine } from './keeper-wiring'

/**
 * `startCalls` builds its dependencies from the chat service, so the services must be up before it
 * runs.
 */
async function loadCalls(): Promise<CallsPort> {
  await sharedChatService.whenServicesUp()
  return (await import('./call-wiring')).startCalls()
}

chatPorts.fill({
  knocks: createKnocksPort(sharedChatService, knockInbox),
  // A local node runs the calls itself.
  calls: nodeFacade() ? null : createCallsPort(loadCalls),
})

keyPorts.fill({
  // The resolver is looked up on each call, not when the port is filled.
  keysAt: (chatId, did, ts) => sharedChatService.verifier.resolver.keysAt(chatId, did, ts),
  lockhold: getLockhold,
})

storagePorts.fill({
  mayDeleteAny: (chat, did, at) => mayDeleteAny(db, chat, did, at),
  fileChunks: chooseChunkStore,
  effects: {
    ...storagePorts.get().effects,
    // As long as there is no preloader, this does nothing and still returns true.
    mediaPreloader() {
      sharedChatService.mediaPreloader?.onSettingsChanged()
      return true
    },
  },
})

// Both are functions, so the answer is the one that holds at the time of asking, even if the file
// service appears later.
filePorts.fill({
  hasNode: () => nodeFacade() !== null,
  fileService: () => sharedChatService.fileService,
})

// Without this, the cache could go on serving a file whose blobs were deleted.
sharedChatService.fileServiceReady.onReady((files) =>
  files.onBlobsDeleted((fileId) => getMediaBlobCache().invalidate(fileId)),
)

sharedChatService.stickersReady.onReady(initStickerPackService)

relayPorts.fill({
  presence: sharedChatService.state.presence,
  // Worked out anew on each call, from the chat ports as they are filled by then.
  presenceMode: () => presenceMode(chatPorts.get()),
})

wireIdentities()

publishFileCapabilities()

export const createSpaceSource = () => sharedChatService.spaceViewReady.when()

/**
 * Both are called without the service as their `this`, and must not depend on it.
 */
export const { whenFileService, whenMediaPreloader } = sharedChatService

export const seats = sharedChatService.seatAnnouncer()

export const pageEngine = createChatEngine(sharedChatService)

/**
 * Used both for loading ahead and for the first command. Whichever comes first, `import()` gives
 * both the same module, so its top-level code runs once.
 */
const loadCommands = () => loadMessaging(() => import('./command-wiring'))

// Without them, the first command would fail if the web server could no longer be reached.
sharedChatService
  .whenServicesUp()
  .then(loadCommands)
  .then(({ loadAhead }) => loadAhead())
  .catch(logError('[Client] Commands did not load:'))

// Themes and ringtones each have a chain of their own, so that a failure in one is logged and does
// not stop the other.
sharedChatService
  .whenServicesUp()
  .then(() => import('./theme-wiring'))
  .then(({ startThemeSync }) => startThemeSync())
  .catch(logError('[ThemeSync] Not started:'))

sharedChatService
  .whenServicesUp()
  .then(() => import('./ringtone-wiring'))
  .then(({ startRingtones }) => startRingtones())
  .catch(logError('[Ringtones] Not started:'))

/** Creates the client that serves the screens from the engine running in this page. */
export function createPageClient(): ContractClient {
  // The views and the commands get the same sources, so that both work on the same state. The
  // `journal` key is absent, not undefined, if the page has no journal.
  const sources = {
    ...engineSources(sharedChatService, pageIdentitySource),
    ...omitNullish({ journal: currentPageJournal() }),
    blocked: blockedSource(sharedChatService, pageAccount),
    calls: callsSource(callService),
  }
  const views = new LocalViews(sources)
  // `watch` must come after the spread, so that it replaces any `watch` of the lazy client. Views
  // are then served by `LocalViews` at once, while a command first waits for the command module to
  // load.
  return {
    ...lazyClient(
      async () => (await loadCommands()).createCommandClient(sources),
      localCapabilities,
    ),
    watch: (...asked) => views.watch(...asked),
  }
}
