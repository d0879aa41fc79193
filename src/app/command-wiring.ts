// Wires the client's commands to the messaging engine. Screens can be read without this module, so it
// is loaded after them, with `import()`.

import { knownSyncChat } from '@/account/sync-chat'
import { callService } from '@/calls/service/page-service'
import { sharedChatService } from '@/chat/shared-chat-service'
import type { ContractClient } from '@/client/contract/types'
import { commandBackends } from '@/client/local/backends/command-backends'
import type { LocalClientDeps } from '@/client/local/local-client-deps'
import { LocalClient } from '@/client/local/local-client'
import { messageSearchSource } from '@/search/contract'
import { messageSearchEngine } from '@/search/engine'
import { oncePerRelease } from '@/shell/once-per-release'
import { db } from '@/storage/database'
import { useBuddyBotStore } from '@/stores/buddy-bots'
import { pageAccount } from './account-wiring'

/** Creates the client that runs commands in this page. `sources` are those of the views. */
export const createCommandClient = (sources: LocalClientDeps): ContractClient =>
  new LocalClient({
    ...sources,
    search: messageSearchSource(messageSearchEngine),
    buddy: {
      // Goes through the store, so that the screens see the steps of every request.
      async request() {
        await useBuddyBotStore().requestBuddyFromLobby()
        return (await knownSyncChat()) ?? ''
      },
    },
    account: {
      async import(file, password) {
        const { importAccountLocally } = await import('@/client/local/backends/account-import')
        const engine = { chats: sharedChatService, account: pageAccount }
        return importAccountLocally(engine, file, password)
      },
    },
    commands: commandBackends({
      chats: sharedChatService,
      account: pageAccount,
      calls: callService,
      db,
    }),
  })

/**
 * Loads code that is otherwise loaded on first use. Without this, the first request for a direct chat or the
 * first update of the contacts would fail if the web server could no longer be reached.
 */
export const loadAhead = (): Promise<void> =>
  oncePerRelease('kiv.commands-loaded', () =>
    Promise.all([
      import('@/client/local/backends/account-import'),
      import('@/contacts/common-chats'),
      import('@/contacts/repair-book'),
      import('@/keys/identity/hot-key-rotation'),
      import('@/knocks/accept-knock'),
      import('@/knocks/decline-knock'),
      import('@/knocks/direct/knock-direct-in-window'),
      import('@/knocks/keepers/invite-keeper'),
      import('@/knocks/pow/solve-knock-pow'),
    ]),
  )
