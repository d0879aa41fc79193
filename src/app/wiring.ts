/*
 * Connects the lower layers to the page by filling their ports with functions and objects that
 * they do not import themselves. `fillPorts` does this in one synchronous pass, with
 * `fillStoragePorts` and `fillChatPorts` handling the two largest groups. Most entries are
 * functions that read the current identity, call or recording when they are called, so filling
 * them early does not freeze that state. Entries that need heavy code import it dynamically on
 * use, which keeps the messaging engine out of the first load.
 */
import { currentIdentity, localUser, onIdentitySwitched } from '@/account/current-user'
import { adoptSettings } from '@/account/device-owner'
import { profilePorts } from '@/account/identity/profile-ports'
import { setPlayerDuringCall } from '@/calls/player-during-call'
import { setKeySharingAsker } from '@/keys/epochs/sharing-consent'
import { chatPorts } from '@/chat/ports'
import { lazyClient } from '@/client/lazy-client'
import { localCapabilities } from '@/client/local/capabilities'
import { nodeFacade } from '@/client/node/current-node'
import { publishSettingsChange } from '@/collections/personal/shared-settings'
import { keyPorts } from '@/keys/ports'
import { detectLocale, i18n, loadLocale, translate } from '@/locales'
import { syncAnimationSettings } from '@/media/pictures/animation-settings'
import { mediaPorts } from '@/media/ports'
import { platformPorts } from '@/platform/ports'
import { relayPorts } from '@/relay/ports'
import { setSearchFacade } from '@/search/contract'
import { db } from '@/storage/database'
import { cacheUntilTablesChange } from '@/storage/db/watch-table'
import { storagePorts } from '@/storage/ports'
import { calls, callStorePorts } from '@/stores/calls'
import { pageCalls } from '@/stores/calls/page-calls'
import { useChatStore } from '@/stores/chat'
import { chatContract } from '@/stores/chat/chat-contract'
import { chatStorePorts } from '@/stores/chat/ports'
import { fileStorePorts } from '@/stores/files/ports'
import { folderSyncStorePorts } from '@/stores/folder-sync/ports'
import { visibleChats } from '@/stores/panes'
import { spaceStorePorts } from '@/stores/space'
import { loadAfterOutage } from '@/shell/lazy-component'
import { loadMessaging } from '@/shell/missing-code'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { onChatRecheck } from '@/shell/navigation'
import { forgetNotices, joinOtherTabs, showNotice } from '@/shell/notices/other-tabs'
import { noteChatOpeningStep } from '@/shell/opening/opening-trace'
import { NAME_MAX_CHARS, shortLabel } from '@/text/short-label'
import { currentRecording } from '@/views/messages/composer/record/current-recording'
import { usePersonName } from '@/views/people/person-name'

/**
 * Fills the ports for the first load. It runs before anything else starts, and must not import the
 * messaging engine: ports that need the engine are filled in `engine-wiring.ts`.
 */
export function fillPorts(): void {
  platformPorts.fill({ text: translate })
  keyPorts.fill({ database: () => db, cacheUntilTablesChange })
  fillStoragePorts()
  relayPorts.fill({ node: hasNode })
  fillChatPorts()
  // The ports below import the same module separately, but a module is evaluated once, so they all
  // reach one engine.
  const loadEngine = () => loadMessaging(() => import('./engine-wiring'))
  // The client is created by the loader passed here, after the engine has loaded. Until then this
  // page has only the local capabilities and the loader.
  chatStorePorts.fill({
    contract: lazyClient(async () => (await loadEngine()).createPageClient(), localCapabilities),
    loadEngine,
    storedChat: (chatId) => db.chats.get(chatId),
    noteOpeningStep: noteChatOpeningStep,
    onChatRecheck,
  })
  callStorePorts.fill({ calls: pageCalls })
  folderSyncStorePorts.fill({
    loadChats: async () => (await import('@/stores/folder-sync/page-chats')).loadPageChats(),
  })
  fileStorePorts.fill({
    whenFileService: async () => (await import('./engine-wiring')).whenFileService(),
    whenMediaPreloader: async () => (await import('./engine-wiring')).whenMediaPreloader(),
  })
  spaceStorePorts.fill({
    loadSource: async () => (await import('./engine-wiring')).createSpaceSource(),
  })
  profilePorts.fill({ loadAnnouncer: async () => (await import('./engine-wiring')).seats })
  mediaPorts.fill({
    isCallBusy,
    // Without a recording the optional chain gives undefined, which is not 'running', so the
    // answer is false.
    isRecording: () => currentRecording.value?.state.phase === 'running',
    personName: (...person) => usePersonName().personName(...person),
  })
  setSearchFacade(chatContract)
  // Resolves to whether the user agreed to share keys. The purpose selects the message text, so
  // each purpose needs a translation under `key_sharing.ask`. A chat without a row in the store is
  // shown with an empty subtitle.
  setKeySharingAsker(async (purpose, chatId) => {
    const { role } = await confirmDialog.present({
      title: translate('key_sharing.ask.title'),
      subtitle: shortLabel(useChatStore().rowOf(chatId)?.title ?? '', NAME_MAX_CHARS),
      message: translate(`key_sharing.ask.${purpose}`),
      buttons: [
        { text: translate('common.cancel'), role: 'cancel' },
        { text: translate('key_sharing.ask.confirm'), role: 'confirm' },
      ],
      // History bots are invited into a new chat while the screen is still moving there.
      outlivesScreen: purpose === 'buddy-link',
    })
    // Any role other than 'confirm' counts as a refusal.
    return role === 'confirm'
  })
}

/** Calls that others merely hold in some chat do not count. */
function isCallBusy(): boolean {
  // For example, no active call and one incoming call with `joinable` true gives false, while an
  // incoming call with `joinable` false gives true. An active call gives true whatever is
  // incoming.
  const { active, incoming } = calls().overview()
  return active !== null || incoming.some(({ joinable }) => !joinable)
}

/**
 * Both mailbox ports go through this loader, so the mailbox code is fetched only when one of them
 * is first used.
 */
const loadMailbox = () => loadAfterOutage(() => import('@/account/mailbox-pool'))
/**
 * Asked anew on each call, because the ports receive the function and not its result.
 */
const hasNode = (): boolean => nodeFacade() !== null

/**
 * Supplies storage with texts, the local user and the effects of settings. An effect applies one
 * changed setting to the page and returns its outcome: the synchronous ones return true, and the
 * theme returns a promise.
 */
function fillStoragePorts(): void {
  storagePorts.fill({
    locale: detectLocale,
    // English decides whether a key exists: a key that it lacks gives null, even if another
    // language has it.
    text: (key) => (i18n.global.te(key, 'en') ? translate(key) : null),
    account: { localUser, adoptSettings },
    settingsSync: { publishSettingsChange },
    effects: {
      // Ignores the single value and passes on all the settings.
      animations(_value, all) {
        syncAnimationSettings(all)
        return true
      },
      playerDuringCall(mode) {
        // Anything but 'duck', including an unknown value, becomes 'pause'.
        setPlayerDuringCall(mode === 'duck' ? 'duck' : 'pause')
        return true
      },
      locale(code) {
        // The setting counts as applied at once; the translations load in the background.
        loadLocale(String(code)).catch((error: unknown) =>
          console.warn('[Locales] The texts of the account did not load:', error),
        )
        return true
      },
      // Imported on use, so the theme code is not loaded with this module. A failed import rejects
      // the returned promise.
      theme: async (key) => (await import('@/themes/chosen-theme')).applyChosenTheme(String(key)),
    },
  })
}

function fillChatPorts(): void {
  chatPorts.fill({
    identity: {
      current: currentIdentity,
      onChanged: onIdentitySwitched,
      // Gives null, not undefined, when there is no local user or the user has no settings.
      settings: () => localUser()?.settings ?? null,
    },
    nickname: (_, id) => useChatStore().contactNickname(id),
    mailbox: {
      ensureMailboxPool: async () => (await loadMailbox()).ensureMailboxPool(),
      mailboxKey: async () => (await loadMailbox()).mailboxPublicKey(),
    },
    screens: {
      text: (key, values) => i18n.global.t(key, values ?? {}),
      // Reads the list at the time of the call, so the caller gets the chats that are visible
      // then.
      chatsOnScreen: () => visibleChats.list,
      noteChatOpeningStep,
    },
    showNotice,
    forgetNotices,
    otherTabs: joinOtherTabs(),
    node: hasNode,
    loadCode: loadAfterOutage,
  })
}
